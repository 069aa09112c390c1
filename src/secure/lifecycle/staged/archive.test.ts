/*
 * Exercises the staged archive on in-memory storage: order and single delivery across
 * interruptions, refusal of conflicting items, limits for each room, races with acknowledgement,
 * clearing, and a caller that has ended. Some tests decrypt the index, alter it and write it back
 * to reach states that would take many calls or an older row shape. What waits is then read
 * through the archive itself.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { idOf } from '@/basics/numbered-ids.fixture';
import { encodeMediaBase64, encodeUtf8 } from '@/core/crypto/codecs';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import { device, emptyDeviceBeforeEach, switchedOffAfter } from '@/core/storage/media/media-device.fixture';
import type { SecureRelayEntry } from '@/native/secure-engine/records';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { randomBytes } from '@/platform/random';
import { createSecureStagedArchive } from './archive';
import type { StagedArchiveIndex } from './records';

emptyDeviceBeforeEach();

const archive = createSecureStagedArchive({
  ledger: socialLetterStorage,
  blobs: attachmentBlobs,
  identity: getIdentity,
  random: randomBytes,
});

const room = 'a'.repeat(64);
const peer = 'b'.repeat(64);
let owner = '';
beforeEach(() => {
  owner = device.identity.publicKey;
});

/**
 * One number gives both the queue id and the message id, so equal numbers mean the same item and
 * the same token.
 */
function message(number: number, { type = 'text', account = peer, conversation = room } = {}): SecureRelayEntry {
  const payload = encodeMediaBase64(encodeUtf8(JSON.stringify({ type, number })));
  const sender = { account, device: idOf(1), signatureKey: peer };
  return { queueId: idOf(number), id: idOf(number), message: { conversation, sender, payload, epoch: 1 } };
}

const indexKey = () => `roda.secure-staged.v3:${owner}:index`;

/**
 * Reads past the archive's own parser, so that a test can change rows directly.
 */
function readIndex(): StagedArchiveIndex {
  return decryptLocal(keyValueStore.entries.get(indexKey())!, device.identity) as StagedArchiveIndex;
}

function writeIndex(index: StagedArchiveIndex): void {
  keyValueStore.entries.set(indexKey(), encryptLocal(index, device.identity, randomBytes));
}

const waiting = async (of = room) => (await archive.pending(owner, of)).map(item => item.token);

test('messages and news of own ones come out once, in their order, however often the app is killed', async () => {
  const taken: unknown[] = [];
  const run = async () => {
    await archive.save(owner, message(1));
    await archive.save(owner, message(2, { account: owner }));
    await archive.published(owner, room, idOf(2), 7);
    for (const { token, ...item } of await archive.pending(owner, room)) {
      // An item is noted before it is acknowledged, so an interruption between the two brings it
      // out again; the comparison keeps such a repeat from counting twice.
      if (!taken.some(known => JSON.stringify(known) === JSON.stringify(item))) taken.push(item);
      await archive.acknowledge(owner, token);
    }
  };
  // The loop has no body: the count rises by one until a run gets to its end. `taken` lives
  // outside `run` and so collects over all the tries.
  for (let landed = 0; !(await switchedOffAfter(landed, run)); landed++);
  expect(taken).toEqual([
    { kind: 'message', entry: message(1) },
    { kind: 'message', entry: message(2, { account: owner }) },
    { kind: 'published', id: idOf(2), seq: 7 },
  ]);
  // Staging the same things once more must bring nothing out, because their receipts remain.
  await run();
  expect(await waiting()).toEqual([]);
  expect([...device.blobs.values()].filter(text => text !== null)).toEqual([]);
});

test('a message that is staged again says that it was published, and never another thing', async () => {
  await archive.save(owner, message(1));
  await archive.save(owner, { ...message(1), published: true });
  expect(await archive.pending(owner, room)).toMatchObject([{ entry: { published: true } }]);
  // Another message under the first one's queue id gets the same token but a different digest,
  // which the archive refuses.
  const other = { ...message(2), queueId: idOf(1) };
  await expect(archive.save(owner, other)).rejects.toThrow('Повреждён архив');
});

test('a room gives 32 at a time, takes 100, and keeps the others free', async () => {
  for (let number = 1; number <= 33; number++) await archive.save(owner, message(number));
  const { rows, ...index } = readIndex();
  // The 67 made-up rows and the 33 real ones fill the room to 100. They are not ready, so
  // `pending` passes over them.
  const others = Array.from({ length: 67 }, (_, at) => ({ ...rows[0]!, token: idOf(at + 1).repeat(2), ready: false }));
  writeIndex({ ...index, totalSeen: 100, rows: [...rows, ...others] });
  const before = new Map(keyValueStore.entries);
  await expect(archive.save(owner, message(101))).rejects.toThrow('заполнен');
  // The refusal must come before anything is written.
  expect(keyValueStore.entries).toEqual(before);
  // The same message for another room is still taken, as the limit counts by room.
  await archive.save(owner, message(101, { conversation: peer }));
  const items = await archive.pending(owner, room);
  // Of the 33 ready messages the oldest 32 come out.
  expect(items.map(item => item.kind === 'message' && item.entry.id)).toEqual(
    Array.from({ length: 32 }, (_, at) => idOf(at + 1)),
  );
});

test('whoever takes a message in while it is staged anew is right', async () => {
  await archive.save(owner, message(1));
  const [token] = await waiting();
  // This stands in for the storing of the payload, which falls between the two index changes of
  // `save`. Acknowledging here settles the row midway, and the second index change has to notice
  // it.
  const keep = vi.spyOn(attachmentBlobs, 'getOrSet').mockImplementationOnce(async (_key, value) => {
    await archive.acknowledge(owner, token!);
    return value;
  });
  await archive.save(owner, message(1));
  keep.mockRestore();
  expect(await waiting()).toEqual([]);
  // A repeated acknowledgement passes thanks to the receipt, while a well-formed token that was
  // never given out fails.
  await archive.acknowledge(owner, token!);
  await expect(archive.acknowledge(owner, peer)).rejects.toThrow('Повреждён архив');
});

test('clearing a chat leaves its letters, and asks before anything goes', async () => {
  await archive.save(owner, message(1));
  await archive.save(owner, message(2, { type: 'social' }));
  await archive.save(owner, message(3, { account: owner }));
  await archive.published(owner, room, idOf(3), 1);
  // No staged message has this id, so the note has to outlive the clearing, unlike the one for
  // message 3.
  await archive.published(owner, room, idOf(4), 2);
  // A row of an earlier version.
  const index = readIndex();
  // Without `preserve` on the message rows, the archive must open each payload to tell a letter
  // from another message.
  const rows = index.rows.map(({ preserve, ...row }) => (row.kind === 'message' ? row : { ...row, preserve }));
  writeIndex({ ...index, rows });

  const refuse = async () => {
    throw new Error('No room');
  };
  await expect(archive.clear(owner, room, refuse)).rejects.toThrow('No room');
  // Three messages and two notes: the refusal has removed nothing.
  expect(await waiting()).toHaveLength(5);

  // The letter stays and is not listed. The note for message 3 goes too, but only messages are
  // reported.
  const removed = [
    { id: idOf(1), sender: peer },
    { id: idOf(3), sender: owner },
  ];
  const heard = vi.fn(async () => {});
  expect(await archive.clear(owner, room, heard)).toEqual(removed);
  expect(heard).toHaveBeenCalledWith(removed);
  expect(await archive.pending(owner, room)).toMatchObject([
    { entry: message(2, { type: 'social' }) },
    { id: idOf(4) },
  ]);
  // The receipt left by clearing keeps the message from being staged again.
  await archive.save(owner, message(1));
  expect(await waiting()).toHaveLength(2);
});

test('work that its caller has ended writes nothing more', async () => {
  const guard = () => {
    throw new Error('The chat was closed');
  };
  await expect(archive.published(owner, room, idOf(1), 1, guard)).rejects.toThrow('The chat was closed');
  // No payload was stored before the guard ended the work.
  expect(device.blobs.size).toBe(0);
});
