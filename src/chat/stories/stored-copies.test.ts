/*
 * Checks how ended statuses are cleared from stored histories that no chat has open. The first
 * test cuts the search off at one write after another and expects the next search to finish the
 * work, files and outbox included. The second counts page readings to show that an unchanged
 * history isn't read again. Both move a faked clock instead of waiting.
 */
import { afterEach, expect, test, vi } from 'vitest';
import {
  copyOfDevice,
  device,
  resetDevice,
  signedInDevice,
  withFailingWrite,
} from '@/core/crypto/profile/device.fixture';
import { STATUS_STORY_DURATION_MS } from '@/core/formats/special-content';
import { readLocalHistory, writeLocalHistory } from '@/core/storage/history/history-envelope';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import { personalHistoryKeys } from '@/model/messages/local/chat-loaders';
import type { ChatMessage } from '@/model/messages/message-records';
import { keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';
import type { Messenger } from '../personal/messenger/messenger';
import { StoredCopies } from './stored-copies';

const peer = 'b'.repeat(64);
const HOUR = 3_600_000;
const idOf = (number: number) => `${number}`.padStart(32, '0');
const attachment = { name: 'a', mime: 'image/png', bytes: 1, parts: 1, digest: 'd'.repeat(64), kind: 'image' as const };

/**
 * `endsIn` counts from now: -1 has just ended, `HOUR` is still live, and leaving it out gives a
 * plain message that must survive.
 */
function message(number: number, endsIn?: number): ChatMessage {
  const id = idOf(number);
  const plain: ChatMessage = { id, from: 'me', text: 'Привет', time: number, status: 'delivered' };
  if (endsIn === undefined) return plain;
  const expiresAt = Date.now() + endsIn;
  const statusStory = { id, createdAt: expiresAt - STATUS_STORY_DURATION_MS, expiresAt };
  return { ...plain, attachment, statusStory };
}

afterEach(() => vi.useRealTimers());

test('a status that has ended leaves nothing in a chat that is not open, wherever the search is cut', async () => {
  // Only `Date` is faked; real timers keep running, so storage work that waits on them can't hang.
  vi.useFakeTimers({ toFake: ['Date'] });
  const identity = await signedInDevice();
  const owner = identity.publicKey;
  const [, direct, relay] = personalHistoryKeys(owner, peer);
  const read = async (key: string) =>
    (readLocalHistory(key, (await socialLetterStorage.get(key))!, identity) as ChatMessage[])
      .filter(({ deleted }) => !deleted)
      .map(({ id }) => id);
  for (const [key, messages] of [
    [direct, [message(1), message(2, -1)]],
    [relay, [message(3), message(4, -1), message(5, HOUR)]],
  ] as const) {
    await socialLetterStorage.change(key, () => writeLocalHistory(key, messages, identity, randomBytes));
    for (const { id } of messages) await attachmentBlobs.set(`file:${owner}:${peer}:me:${id}:0`, 'part');
  }
  await keyValueStore.setItem(`${relay}:outbox:${idOf(4)}`, 'sealed');
  const before = copyOfDevice();
  const search = () => new StoredCopies({ dialogs: new Map() } as unknown as Messenger, identity);
  // Ids are padded with zeros, so the last four digits, "0004", pick out the files of message 4.
  // Emptied parts don't count.
  const files = () => [...device.blobs].filter(([key, part]) => part && key.includes(idOf(4).slice(-4))).length;

  // `writes` starts at 1 just to let the first round run; then it is what the cut run returns, and
  // the cut moves on by one write each round.
  for (let landed = 0, writes = 1; landed < writes; landed++) {
    resetDevice(before);
    writes = await withFailingWrite(landed, 'killed', () => search().purge());
    // A new instance, as after a restart: the old one would still be within its one-minute pause.
    const next = search();
    await next.purge();
    expect([await read(direct), await read(relay)]).toEqual([[idOf(1)], [idOf(3), idOf(5)]]);
    expect([await keyValueStore.getItem(`${relay}:outbox:${idOf(4)}`), files()]).toEqual([null, 0]);

    // Message 5 ends now. The same instance must notice this by the expiry it remembered, as the
    // stored text hasn't changed.
    vi.setSystemTime(Date.now() + HOUR);
    await next.purge();
    expect(await read(relay)).toEqual([idOf(3)]);
    // Set back, so that message 5 is live again when the next round restores the device.
    vi.setSystemTime(Date.now() - HOUR);
  }
});

test('histories are read again only after a change', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const identity = await signedInDevice();
  const [, , relay] = personalHistoryKeys(identity.publicKey, peer);
  const store = (messages: ChatMessage[]) =>
    socialLetterStorage.change(relay, () => writeLocalHistory(relay, messages, identity, randomBytes));
  await store([message(1), message(2, HOUR)]);
  const copies = new StoredCopies({ dialogs: new Map() } as unknown as Messenger, identity);
  // `purge` fetches the stored text with `getItem` every time, so `multiGet` is what tells a real
  // reading apart.
  const readings = vi.spyOn(keyValueStore, 'multiGet');
  const later = async () => {
    readings.mockClear();
    // Exactly the pause, which is enough as only less than it is turned away. Four such steps stay
    // far below the hour, so message 2 never ends here.
    vi.setSystemTime(Date.now() + 60_000);
    await copies.purge();
    return readings.mock.calls.length > 0;
  };
  expect(await later()).toBe(true);
  expect(await later()).toBe(false);
  await store([message(1), message(2, HOUR), message(3)]);
  expect(await later()).toBe(true);
  expect(await later()).toBe(false);
});
