/*
 * Plays a random day of letters between two phones and a server, then checks both phones against
 * notes taken on the way. The seed drives who acts, what is done and what breaks, though a choice
 * also depends on which letters a phone holds at that moment. Actions run on while phones are
 * killed and the server restarts, so they can be cut off anywhere. Notes of recalls and removals
 * are made before the request, because an interrupted one may still take effect later. At the end
 * the comparison is repeated until no letter is odd.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { mailboxOpened, type SocialLetter } from '@/model/letters/social-letter';
import { createSeededRandom } from '@/model/messages/seeded-random.fixture';
import { quickenTime } from '@/net/test-server/quick-time';
import { connectPhones, restartableServer } from '../personal/phones.fixture';
import { startLetterPhone } from './letter-phones.fixture';
import { supportRef } from './letter-refs';

beforeEach(() => quickenTime(4));
afterEach(() => void vi.unstubAllGlobals());

const pause = (milliseconds: number) => new Promise(resolve => setTimeout(resolve, milliseconds));
// What can't be done now is done later, or the user is told.
const failed = () => {};

/**
 * Two people write letters, open them alone or together, take them back and delete them, while phones are killed at any write
 * and the server goes and comes. In the end each letter is where it belongs.
 */
async function playDay(seed: number, steps: number): Promise<void> {
  const { below, pick } = createSeededRandom(seed);
  const folder = await mkdtemp(join(tmpdir(), 'rivu-'));
  const server = await restartableServer(folder);
  const phones = [await startLetterPhone('Anna', server), await startLetterPhone('Boris', server)];
  await connectPhones(phones[0]!, phones[1]!);
  await phones[0]!.dialog(phones[1]!);
  await phones[1]!.dialog(phones[0]!);

  // Titles carry the step number, so they are unique within a day and serve to find the same
  // letter on both phones. `author` is a place in `phones`; the recipient is at `1 - author`.
  const written: { title: string; author: number; mode: SocialLetter['mode'] }[] = [];
  /** Letters whose author wanted to have them back, and those that a side has removed for itself. */
  const recalled = new Map<string, 'recall' | 'recall-delete'>();
  const removed = [new Set<string>(), new Set<string>()];

  // Without `writes` the phone dies at once. Its successor starts from what was left and takes the
  // same place, so actions must look up `phones[place]` when they begin.
  const restart = async (place: number, writes?: number) => {
    const phone = phones[place]!;
    const left = writes === undefined ? phone.kill() : await phone.killAfter(writes);
    phones[place] = await startLetterPhone(phone.name, server, left);
  };
  const write = async (place: number, step: number) => {
    const mode = below(2) ? 'support' : 'together';
    const title = `${step} by ${phones[place]!.name}`;
    await phones[place]!.write(phones[1 - place]!, title, mode);
    // Noted after the write has succeeded: a letter whose writing was cut off is not demanded at
    // the end.
    written.push({ title, author: place, mode });
  };
  const remove = async (place: number, letter: SocialLetter) => {
    const phone = phones[place]!;
    const { title, from } = letter;
    // A received, opened or declined letter can just be removed for this side; an own unopened one
    // is recalled instead.
    if (from === 'peer' || mailboxOpened(letter) || letter.declinedAt) {
      removed[place]!.add(title);
      return phone.remove(letter, letter.mode === 'together' && below(2) ? 'legacy' : 'hide');
    }
    const mode = below(2) ? 'recall' : 'recall-delete';
    // 'recall-delete' sticks, in whichever order the two were asked for, since a draft is demanded
    // after a plain 'recall' alone.
    if (recalled.get(title) !== 'recall-delete') recalled.set(title, mode);
    return phone.remove(letter, mode);
  };
  const open = async (place: number, letter: SocialLetter) => {
    const phone = phones[place]!;
    if (letter.mode === 'support') {
      if (letter.from === 'peer') await phone.hub.api!.supportOpen(supportRef(letter, phone.key));
      return;
    }
    const other = phones[1 - place]!;
    // Both have to wait at their own copy, so nothing happens while the other phone lacks the
    // letter.
    const same = other.letters().find(({ title }) => title === letter.title);
    if (!same) return;
    const leave = [phone.waitAt(letter), other.waitAt(same)];
    await pause(below(2) ? 4000 : 2900);
    for (const each of leave) each();
  };
  const act = async (place: number, step: number): Promise<unknown> => {
    const letters = phones[place]!.letters();
    const letter = letters.length ? pick(letters) : undefined;
    const dice = below(100);
    // With letters at hand, 0 to 44 writes, 45 to 74 removes and 75 to 99 opens. Without any, the
    // phone writes.
    if (!letter || dice < 45) return write(place, step);
    return dice < 75 ? remove(place, letter) : open(place, letter);
  };

  for (let step = 0; step < steps; step++) {
    const place = below(2);
    const dice = below(100);
    // Not awaited, so that the breakdown below strikes in the middle of the action.
    act(place, step).catch(failed);
    if (dice >= 92) {
      await server.close();
      await pause(below(200));
      await vi.waitFor(() => server.start());
    } else if (dice >= 80) await restart(place, dice < 84 ? undefined : below(10));
    // Of the throws, 80 to 83 kill the acting phone at once, 84 to 91 after 0 to 9 more writes,
    // and from 92 on the server restarts.
    await pause(below(150));
  }

  // Whoever still waits at a letter leaves it.
  await pause(4500);
  for (const phone of phones) phone.look();
  await vi.waitFor(async () => {
    const odd: string[] = [];
    for (const { title, author, mode } of written) {
      const [own, received] = [author, 1 - author].map(place =>
        phones[place]!.letters().find(letter => letter.title === title),
      );
      const [isOwnRemoved, isReceivedRemoved] = [removed[author]!.has(title), removed[1 - author]!.has(title)];
      const drafts = (await phones[author]!.drafts(mode).list()).filter(({ draft }) => draft.title === title);
      // A recall that failed is no fault: the own letter is then still there, and drafts are
      // checked when it is gone.
      const faults = {
        lost: !own && !recalled.has(title) && !isOwnRemoved,
        'still on its way': own && own.status !== 'delivered' && own.declinedAt === undefined,
        'never there': own && !received && !isReceivedRemoved,
        'there though it was recalled': !own && received && !isOwnRemoved,
        'open on one side': own && received && mailboxOpened(own) !== mailboxOpened(received),
        'opened at two moments': own && received && mode === 'together' && own.openedAt !== received.openedAt,
        'not among the drafts': !own && recalled.get(title) === 'recall' && !isOwnRemoved && drafts.length !== 1,
      };
      for (const [fault, isSo] of Object.entries(faults)) if (isSo) odd.push(`${title}: ${fault}`);
    }
    expect(odd).toEqual([]);
  });
  for (const phone of phones) phone.kill();
  await server.close();
  await rm(folder, { recursive: true });
}

// SEEDS=2,3,4 plays other days.
for (const seed of process.env.SEEDS?.split(',').map(Number) ?? [1]) {
  test(`after a stormy day (${seed}) each letter is where it belongs`, () => playDay(seed, 40));
}
