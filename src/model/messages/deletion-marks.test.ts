/*
 * Checks how deletion marks are saved and loaded, and which withdrawals, deletion requests and
 * commands are accepted. The storage tests save through saveHistoryDeletions into a memory store,
 * change its `entries` directly and load again. A key there joins the path, the kind of entry, the
 * side and the message id, so a test can damage or move one mark. The last three tests need no
 * store and work on plain records.
 */
import { expect, test } from 'vitest';
import { idOf, keyOf } from '@/basics/numbered-ids.fixture';
import { makeIdentity } from '@/core/crypto/identity';
import { encryptLocal } from '@/core/crypto/local-sealing';
import { createMemoryStore } from '@/platform/key-value-store.memory';
import { randomBytes } from '@/platform/random';
import {
  loadHistoryDeletions,
  parseMessageDeletion,
  parsePersonalDeletionCommand,
  saveHistoryDeletions,
} from './deletion-marks';
import type { ChatMessage, HistoryRef } from './message-records';
import { pendingMessageWithdrawal } from './withdrawals';

const identity = makeIdentity(randomBytes);
const path = 'roda.history.v1:a:b:vps-relay';
/**
 * Both sides use the same id on purpose: a message is told by its side and id together.
 */
const refs: HistoryRef[] = [
  { id: idOf(1), from: 'me' },
  { id: idOf(1), from: 'peer' },
];
const envelope = { nonce: 'a'.repeat(48), ciphertext: 'a'.repeat(32) };
const command = { v: 1, id: idOf(1), from: 'me', packetId: idOf(2), envelope };

async function marked(more: readonly HistoryRef[] = []) {
  const store = createMemoryStore();
  // Every store starts with the two marks of `refs`, which the expected counts below include.
  await saveHistoryDeletions(store, path, identity, [...refs, ...more], randomBytes);
  return store;
}

test('marks come back, all or those asked for, once for each message', async () => {
  const store = await marked();
  // This command names a message that `refs` has marked already, while the next one names message
  // 3, which has no mark. Hence three results and not four.
  store.entries.set(`${path}:delete-all:me:${idOf(1)}`, encryptLocal(command, identity, randomBytes));
  store.entries.set(
    `${path}:delete-all:me:${idOf(3)}`,
    encryptLocal({ ...command, id: idOf(3) }, identity, randomBytes),
  );
  // A key outside the path must not disturb the load.
  store.entries.set('another', 'text');
  const all = await loadHistoryDeletions(store, path, identity);
  expect(all).toEqual([...refs, { id: idOf(3), from: 'me' }]);
  const asked: HistoryRef[] = [
    { id: idOf(3), from: 'me' },
    { id: idOf(4), from: 'me' },
  ];
  // Message 4 has neither mark nor command and is simply left out. Message 1 is marked, but wasn't
  // asked for.
  expect(await loadHistoryDeletions(store, path, identity, asked)).toEqual([{ id: idOf(3), from: 'me' }]);
});

test('a chat with thousands of deleted messages still opens', async () => {
  // Ids start at 10 to stay clear of message 1, so the total is 2 + 2500 = 2502.
  const many = Array.from({ length: 2500 }, (_, seed): HistoryRef => ({ id: idOf(seed + 10), from: 'peer' }));
  expect(await loadHistoryDeletions(await marked(many), path, identity)).toHaveLength(2502);
});

test('marks of messages that are gone already cost nothing', async () => {
  const store = await marked();
  const [gone, other] = refs;
  // This text isn't sealed, so reading it would fail the load. The result shows that the entry is
  // skipped when its message is passed as gone.
  store.entries.set(`${path}:deleted:${gone!.from}:${gone!.id}`, 'never opened');
  expect(await loadHistoryDeletions(store, path, identity, async () => {}, [gone!])).toEqual([other]);
});

test('a mark that was moved, damaged or lost fails the load', async () => {
  const store = await marked();
  const mark = store.entries.get(`${path}:deleted:me:${idOf(1)}`)!;
  // What was read before is not taken for what is there now.
  await loadHistoryDeletions(store, path, identity);
  // The mark of `me` now lies under the key of `peer`. The id is the same, so only the side is
  // wrong.
  store.entries.set(`${path}:deleted:peer:${idOf(1)}`, mark);
  await expect(loadHistoryDeletions(store, path, identity)).rejects.toThrow(
    'Метка удаления повреждена; история не изменена.',
  );
  // Here the side fits, but the mark was made for message 1 and lies under the key of message 5.
  const moved = createMemoryStore(new Map([[`${path}:deleted:me:${idOf(5)}`, mark]]));
  await expect(loadHistoryDeletions(moved, path, identity)).rejects.toThrow(
    'Метка удаления повреждена; история не изменена.',
  );
  const empty = createMemoryStore(new Map([[`${path}:deleted:me:${idOf(1)}`, '']]));
  await expect(loadHistoryDeletions(empty, path, identity)).rejects.toThrow('Не удалось прочитать метку удаления.');
});

test('marks that come while a load pauses fail it', async () => {
  const store = await marked();
  // The load awaits this callback midway, and the callback saves a mark for message 8. The load
  // must reject instead of returning a list that lacks it.
  const load = loadHistoryDeletions(store, path, identity, async () => {
    await saveHistoryDeletions(store, path, identity, [{ id: idOf(8), from: 'me' }], randomBytes);
  });
  await expect(load).rejects.toThrow('История изменилась. Откройте переписку снова. Данные сохранены.');
  // The two marks of `refs` and the one for message 8: the failed load has lost nothing.
  expect(await loadHistoryDeletions(store, path, identity, async () => {})).toHaveLength(3);
});

test('nothing is written when one withdrawal is unsound', async () => {
  const store = createMemoryStore();
  const save = (withdrawal: object) =>
    saveHistoryDeletions(store, path, identity, [refs[1]!, { id: idOf(2), from: 'me' }], randomBytes, [
      withdrawal as never,
    ]);
  // Message 1 is deleted here only as one from `peer`, so a withdrawal of an own message 1 matches
  // nothing in the list.
  await expect(save({ v: 1, id: idOf(1) })).rejects.toThrow('Неверный список удаления сообщений.');
  // The id fits this time, but a room is given without its device.
  await expect(save({ v: 1, id: idOf(2), room: keyOf(1) })).rejects.toThrow('Повреждена команда отмены отправки.');
  // Both failures came before the first write, so not even the sound mark for `peer` was stored.
  expect(store.entries.size).toBe(0);
  await save({ v: 1, id: idOf(2) });
  // The entries keep the order of insertion, so the first key shows that the withdrawal is written
  // ahead of the marks.
  expect([...store.entries.keys()][0]).toBe(`${path}:withdraw:${idOf(2)}`);
});

test('a withdrawal names the secure room of a message that waits', () => {
  const waiting: ChatMessage = { id: idOf(1), from: 'me', text: '', status: 'sent', time: 1 };
  const secureCheckpoint = { room: keyOf(1), device: idOf(2), epoch: 1, policyDigest: keyOf(3) };
  // Only the room and the device are taken from the checkpoint; the epoch and the policy digest
  // stay out.
  expect(pendingMessageWithdrawal({ ...waiting, secureCheckpoint })).toEqual({
    v: 1,
    id: idOf(1),
    room: keyOf(1),
    device: idOf(2),
  });
  expect(pendingMessageWithdrawal(waiting)).toEqual({ v: 1, id: idOf(1) });
  // Its preview was seen while the file was still leaving.
  expect(pendingMessageWithdrawal({ ...waiting, readAt: 7, status: 'pending' })).toEqual({ v: 1, id: idOf(1) });
  expect(pendingMessageWithdrawal({ ...waiting, status: 'delivered' })).toBeUndefined();
  expect(pendingMessageWithdrawal({ ...waiting, from: 'peer' })).toBeUndefined();
});

test('a request to delete names 1 to 100 different messages', () => {
  const ids = Array.from({ length: 101 }, (_, seed) => idOf(seed));
  // Leaving out the first of 101 ids gives exactly the 100 allowed; the full list below is one too
  // many.
  expect(parseMessageDeletion({ v: 1, ids: ids.slice(1) }).ids).toHaveLength(100);
  for (const value of [
    { v: 1, ids },
    { v: 1, ids: [] },
    { v: 1, ids: [idOf(1), idOf(1)] },
    { v: 1, ids: [idOf(1)], more: 1 },
  ]) {
    expect(() => parseMessageDeletion(value)).toThrow('Неверное удаление сообщений.');
  }
});

test('a command carries one packet that deletes just its message', () => {
  const securePacket = {
    v: 1,
    id: idOf(2),
    from: keyOf(1),
    to: keyOf(2),
    mode: 'vps-relay',
    time: 1,
    type: 'receipt',
    data: { messageId: idOf(2), messageDeletion: { v: 1, ids: [idOf(1)] } },
  };
  const secure = { ...command, envelope: undefined, securePacket };
  // `toBe` demands the very object that was passed in, not a copy. An envelope that is undefined
  // counts as absent.
  for (const sound of [command, secure]) expect(parsePersonalDeletionCommand(sound, idOf(1))).toBe(sound);
  const other = { ...securePacket, data: { messageId: idOf(2), messageDeletion: { v: 1, ids: [idOf(3)] } } };
  // In turn: both kinds of packet, neither, a packet id equal to that of the message, a `sent` of
  // false, a ciphertext of odd length, and a packet that deletes message 3 instead of 1.
  for (const unsound of [
    { ...command, securePacket },
    { ...command, envelope: undefined },
    { ...command, packetId: idOf(1) },
    { ...command, sent: false },
    { ...command, envelope: { ...envelope, ciphertext: 'a'.repeat(33) } },
    { ...secure, securePacket: other },
  ]) {
    expect(() => parsePersonalDeletionCommand(unsound, idOf(1))).toThrow(
      'Команда удаления повреждена; история не изменена.',
    );
  }
});
