import { afterEach, expect, test, vi } from 'vitest';
import type { DeviceContent } from '@/core/crypto/profile/device.fixture';
import { type Group, memberEpoch } from '@/model/messages/groups/group-record';
import type { GroupMessage } from '@/model/messages/message-records';
import { REACTIONS } from '@/model/messages/reactions';
import { createSeededRandom } from '@/model/messages/seeded-random.fixture';
import { type GroupPhone, groupOfPhones, personOf, startFriends, startGroupPhone } from './phones.fixture';

afterEach(() => vi.unstubAllGlobals());

// What can't be done now is done later, or the user is told.
const failed = () => {};
const pause = (milliseconds: number) => new Promise(resolve => setTimeout(resolve, milliseconds));
const keyOf = ({ author, id }: GroupMessage) => `${author}:${id}`;

/** A message as everybody who has it must see it. */
function seen(message: GroupMessage) {
  const { text, voice, deleted, senderEpoch, groupReactions = {} } = message;
  const reactions = Object.entries(groupReactions)
    .filter(([, { emoji }]) => emoji)
    .map(([key, { emoji }]) => key + emoji);
  return deleted ? { deleted } : { text, recording: voice?.duration, senderEpoch, reactions: reactions.sort() };
}

/**
 * Three people write, speak, react and delete in a group, take each other out of it and let each other in again, while phones
 * are killed at any write and stay off for a while, replies get lost, and the server goes and comes. In the end they agree on
 * who is there, and those on what was said while they were. Of a time that is over nothing is left on a phone.
 */
async function playDay(seed: number, steps: number): Promise<void> {
  const { below, pick } = createSeededRandom(seed);
  const { server, phones } = await startFriends();
  const id = await groupOfPhones(phones);
  /** What somebody has deleted for themselves, by the place of their phone. */
  const lacking = phones.map(() => new Set<string>());
  let isLossy = true;
  const send = globalThis.fetch;
  vi.stubGlobal('fetch', async (...request: Parameters<typeof fetch>) => {
    const reply = await send(...request);
    if (isLossy && Math.random() < 0.05) throw new TypeError('The reply got lost.');
    return reply;
  });

  const groupOn = ({ groups }: GroupPhone): Group | undefined =>
    groups.groups.find(group => group.id === id && group.state === 'active');
  /** What is on the phones that are off now. */
  const off = new Map<number, DeviceContent>();
  const switchOn = async (place: number) => {
    isLossy = false;
    phones[place] = await startGroupPhone(phones[place]!.name, server, off.get(place));
    isLossy = true;
    off.delete(place);
  };

  /** One administrator takes somebody out, or asks somebody in. */
  const changeMembers = async (place: number): Promise<unknown> => {
    const { groups, key } = phones[place]!;
    const group = groupOn(phones[place]!);
    const other = phones[(place + 1 + below(2)) % 3]!;
    if (!group) return phones[place]!.decide(id);
    if (group.members.find(({ publicKey }) => publicKey === key)?.role !== 'admin') {
      return group.members.length > 2 ? groups.leave(id) : undefined;
    }
    if (memberEpoch(group, other.key) === undefined) return groups.add(id, [personOf(other)]);
    return below(2) ? groups.role(id, other.key, 'admin') : groups.remove(id, other.key);
  };
  const act = async (place: number, step: number): Promise<unknown> => {
    const chat = phones[place]!.groups.conversations.get(id);
    const dice = below(100);
    if (!chat || dice < 6) return changeMembers(place);
    const messages = chat.messages.filter(({ deleted }) => !deleted);
    const message = messages.length ? pick(messages) : undefined;
    const sent = messages.filter(({ from }) => from === 'me');
    const own = sent.length ? pick(sent) : undefined;
    if (!message || !own || dice < 60) return chat.sendText(`${phones[place]!.name} ${step}`);
    if (dice < 68) return chat.sendVoice({ mime: 'audio/ogg', duration: 1000 + step, bytes: 3, base64: 'AAAA' });
    if (dice < 80) return chat.react(message, pick(REACTIONS)!);
    if (dice < 86) return chat.markRead(messages.map(known => known.id));
    if (dice < 94) return chat.deleteMessages([own], 'all');
    lacking[place]!.add(keyOf(message));
    return chat.deleteMessages([message]);
  };

  for (let step = 0; step < steps; step++) {
    const place = below(3);
    const dice = below(100);
    if (off.has(place)) {
      if (dice < 40) await switchOn(place);
    } else if (dice < 86) act(place, step).catch(failed);
    else if (dice < 95) {
      act(place, step).catch(failed);
      off.set(place, dice < 89 ? phones[place]!.kill() : await phones[place]!.killAfter(below(12)));
    } else {
      await server.close();
      await vi.waitFor(() => server.start());
    }
    await pause(below(40));
  }

  for (const place of off.keys()) await switchOn(place);
  isLossy = false;
  await vi.waitFor(async () => {
    for (const phone of phones) await phone.refresh();
    const present = phones.filter(groupOn);
    expect(present.length).toBeGreaterThan(0);
    const lists = present.map(phone =>
      groupOn(phone)!.members.map(({ publicKey, epoch, role }) => [publicKey, epoch, role]),
    );
    for (const list of lists) expect(list).toEqual(lists[0]);
    expect(lists[0]!.map(([key]) => key).sort()).toEqual(present.map(({ key }) => key).sort());

    const chats = present.map(phone => {
      const chat = phone.groups.conversations.get(id)!;
      return { phone, messages: new Map(chat.messages.map(message => [keyOf(message), message])) };
    });
    for (const one of chats) {
      for (const [key, message] of one.messages) {
        // One that was written for others than those who are there now stays with its author, who is asked to send it anew.
        if (lacking[phones.indexOf(one.phone)]!.has(key) || message.retryBlocked) continue;
        if (message.from === 'me' && !message.deleted) expect(message).not.toMatchObject({ status: 'pending' });
        for (const other of chats) {
          const known = other.messages.get(key);
          if (lacking[phones.indexOf(other.phone)]!.has(key)) continue;
          const { joinedAt } = groupOn(one.phone)!.members.find(({ publicKey }) => publicKey === other.phone.key)!;
          const isMeant = message.remote !== undefined && message.remote.createdAt > joinedAt;
          if (isMeant && !message.deleted) expect(known, message.text).toBeDefined();
          if (known) expect(seen(known)).toEqual(seen(message));
        }
      }
    }
  });

  for (const phone of phones) {
    const group = groupOn(phone);
    const present = group && memberEpoch(group, phone.key);
    const { disk, blobs } = phone.kill();
    // An empty record stays in place of a history, for whoever still had a change of it in hand.
    const isEmpty = (key: string, text: string) => key.startsWith('roda.group-history.v1:') && text.length < 1000;
    const left = [...disk, ...blobs].filter(([key, text]) => text !== null && !isEmpty(key, text));
    const ofGroup = left.map(([key]) => key).filter(key => key.includes(`${phone.key}:${id}:`));
    expect(ofGroup.filter(key => !present || !key.includes(present))).toEqual([]);
  }
}

// SEEDS=2,3,4 plays other days.
for (const seed of process.env.SEEDS?.split(',').map(Number) ?? [1]) {
  test(`after a stormy day (${seed}) all agree on the group`, () => playDay(seed, 100));
}
