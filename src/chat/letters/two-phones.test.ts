/*
 * Lets two phones talk to a restartable server and checks that both agree after a letter was
 * opened, recalled or removed. Folder, server and phones are set up once and shared, so the tests
 * depend on their order and find the letters of earlier ones. A phone that was killed is replaced
 * in `anna` or `boris` by one that starts from what was left, and later steps use that one. After
 * a restart `settled` has to come before further letters.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { quickenTime } from '@/net/test-server/quick-time';
import { openDatabase } from '../../../server/ground/database';
import { connectPhones, restartableServer } from '../personal/phones.fixture';
import { type LetterPhone, photos, startLetterPhone } from './letter-phones.fixture';
import { supportRef } from './letter-refs';

let folder: string;
let server: Awaited<ReturnType<typeof restartableServer>>;
let anna: LetterPhone;
let boris: LetterPhone;

beforeAll(async () => {
  // A letter for two opens at a moment, and what happens right before needs its time on a busy machine, too.
  quickenTime(1);
  folder = await mkdtemp(join(tmpdir(), 'rivu-'));
  server = await restartableServer(folder);
  anna = await startLetterPhone('Anna', server);
  boris = await startLetterPhone('Boris', server);
  await connectPhones(anna, boris);
});

afterAll(async () => {
  for (const phone of [anna, boris]) phone.kill();
  await server.close();
  await rm(folder, { recursive: true });
  vi.unstubAllGlobals();
});

const pause = (milliseconds: number) => new Promise(resolve => setTimeout(resolve, milliseconds));
/**
 * After a restart the phones need time to reach the server again; the dialog is asked for once
 * both are online.
 */
const settled = async () => {
  await vi.waitFor(() => expect([anna.state().online, boris.state().online]).toEqual([true, true]));
  await anna.dialog(boris);
};

test('a letter for two opens on both phones at the moment that the server has fixed, unless one has left right before', async () => {
  await settled();
  await anna.write(boris, 'A ring', 'together');
  const letters = [await anna.find('A ring'), await boris.find('A ring')];
  await vi.waitFor(() => expect(anna.state().state.sessions).toMatchObject([{ delivered: true }]));
  // A function, since `boris` is another phone after the restart below.
  const phones = () => [anna, boris];
  // Reads the first letter of each phone, which is 'A ring' as long as this test runs first.
  const opened = () => phones().map(phone => phone.letters()[0]?.openedAt);
  const wait = async () => {
    const leave = phones().map((phone, place) => phone.waitAt(letters[place]!));
    const openings = () => phones().map(phone => phone.state().state.sessions[0]?.openAt);
    // The first has to be a number and the second the same: [900, 900] passes, [900, undefined]
    // and two undefined ones don't.
    await vi.waitFor(() => expect(openings()).toEqual([expect.any(Number), openings()[0]]));
    return { leave, openAt: openings()[0]! };
  };
  const first = await wait();
  await pause(first.openAt - Date.now() - 150);
  first.leave[1]!();
  // Boris left about 150 ms before the moment, so this pause ends well over a second after it.
  // Neither phone may have opened the letter by then.
  await pause(1500);
  expect(opened()).toEqual([undefined, undefined]);
  // Anna leaves as well, so that the second attempt begins with nobody waiting.
  first.leave[0]!();

  const { openAt } = await wait();
  await pause(openAt - Date.now() - 10);
  // Boris is killed some 10 ms before the moment, while Anna goes on and opens the letter at
  // exactly `openAt`.
  const killed = boris.killAfter(0);
  await vi.waitFor(() => expect(opened()[0]).toBe(openAt), { interval: 5 });
  const left = await killed;
  // The server restarts too, so Boris has to arrive at the same moment from what was stored, not
  // from what was in memory.
  await server.close();
  await server.start();
  boris = await startLetterPhone('Boris', server, left);
  await vi.waitFor(() => expect(opened()).toEqual([openAt, openAt]));
});

// Whether it had arrived, and whether the server was there when it was recalled.
test.each([
  [true, true],
  [true, false],
  [false, false],
])(
  'a recalled letter lies among the drafts with its photos and nowhere else, wherever the phone was killed (arrived: %s, server: %s)',
  async (hasArrived, isServerThere) => {
    // Each round stops the phone one write later in the recall. Even rounds use 'together', odd
    // ones 'support'.
    for (let writes = 0; writes < 5; writes++) {
      const title = `${hasArrived} ${isServerThere} ${writes}`;
      const mode = writes % 2 ? 'support' : 'together';
      await settled();
      // Closed before the letter is written, it cannot have reached Boris; closed further below,
      // it has reached him but the recall can't get through.
      if (!hasArrived) await server.close();
      await anna.write(boris, title, mode);
      if (hasArrived) await boris.find(title);
      if (hasArrived && !isServerThere) await server.close();

      const letter = await anna.find(title);
      // Armed before the recall starts, so that its writes are counted from the first.
      const killed = anna.killAfter(writes);
      anna.remove(letter, 'recall').catch(() => {});
      const left = await killed;
      if (!isServerThere) await server.start();
      anna = await startLetterPhone('Anna', server, left);
      await settled();
      // If the phone died before the recall was noted, the letter is simply still there and is
      // recalled again. Otherwise the restarted phone has to finish by itself.
      const isStillThere = anna.letters().find(each => each.title === title);
      if (isStillThere) await anna.remove(isStillThere, 'recall');
      await vi.waitFor(() => {
        for (const { letters } of [anna, boris]) expect(letters().filter(each => each.title === title)).toEqual([]);
      });
      // One that was taken back before it had left never leaves.
      if (!hasArrived && !isStillThere) expect(boris.seen).not.toContain(title);

      const drafts = (await anna.drafts(mode).list()).filter(({ draft }) => draft.title === title);
      // An array has to match in length too, so a second draft of the same letter would fail here.
      expect(drafts).toMatchObject([{ draft: { peer: boris.key } }]);
      const payloads = await Promise.all(drafts[0]!.draft.assets.map(asset => anna.drafts(mode).read(asset)));
      expect(payloads).toEqual(photos);
    }
  },
);

test('an opened letter is recalled no more, and whoever removes a letter removes it for themselves', async () => {
  await settled();
  await anna.write(boris, 'Courage', 'support');
  const received = await boris.find('Courage');
  const sent = await anna.find('Courage');
  // Boris opens it at the server directly; Anna's recall then has to fail and leave her letter in
  // place, without a draft.
  await boris.hub.api!.supportOpen(supportRef(received, boris.key));
  await expect(anna.remove(sent, 'recall')).rejects.toThrow('Конверт уже открыт.');
  expect(await anna.find('Courage')).toMatchObject({ recipientOpenedAt: expect.any(Number) });
  expect((await anna.drafts('support').list()).map(({ draft }) => draft.title)).not.toContain('Courage');

  await boris.remove(received, 'hide');
  await anna.write(boris, 'A gift', 'together');
  await boris.remove(await boris.find('A gift'), 'legacy');
  await vi.waitFor(() => {
    const here = boris.letters().map(({ title }) => title);
    expect(here.filter(title => ['Courage', 'A gift'].includes(title))).toEqual([]);
    // Removing a letter for two with 'legacy' declines it: Anna keeps hers, marked with
    // `declinedAt`.
    expect(anna.letters().find(({ title }) => title === 'A gift')?.declinedAt).toBeDefined();
  });
  expect(await anna.find('Courage')).toBeDefined();

  // An older backup brings letters back that the server has forgotten.
  for (const mode of ['support', 'together'] as const) await anna.write(boris, `Forgotten ${mode}`, mode);
  const forgotten = [await boris.find('Forgotten support'), await boris.find('Forgotten together')];
  // The rows are deleted while the server is down, so it comes back without the letters that both
  // phones still hold.
  await server.close();
  const database = openDatabase(folder);
  database.exec('DELETE FROM letters');
  database.close();
  await server.start();
  await settled();
  // Tried again until it goes through; the server no longer knows these letters, yet Boris must be
  // able to remove them.
  for (const letter of forgotten) await vi.waitFor(() => boris.remove(letter, 'hide'));
  await vi.waitFor(() => expect(boris.letters().filter(({ title }) => title?.startsWith('Forgotten'))).toEqual([]));
});
