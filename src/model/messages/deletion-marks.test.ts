import { expect, test } from 'vitest';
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

const id = (seed: number) => seed.toString(16).padStart(32, '0');
const key = (seed: number) => seed.toString(16).padStart(64, '0');
const identity = makeIdentity(randomBytes);
const path = 'roda.history.v1:a:b:vps-relay';
const refs: HistoryRef[] = [
  { id: id(1), from: 'me' },
  { id: id(1), from: 'peer' },
];
const envelope = { nonce: 'a'.repeat(48), ciphertext: 'a'.repeat(32) };
const command = { v: 1, id: id(1), from: 'me', packetId: id(2), envelope };

async function marked(more: readonly HistoryRef[] = []) {
  const store = createMemoryStore();
  await saveHistoryDeletions(store, path, identity, [...refs, ...more], randomBytes);
  return store;
}

test('marks come back, all or those asked for, once for each message', async () => {
  const store = await marked();
  store.entries.set(`${path}:delete-all:me:${id(1)}`, encryptLocal(command, identity, randomBytes));
  store.entries.set(`${path}:delete-all:me:${id(3)}`, encryptLocal({ ...command, id: id(3) }, identity, randomBytes));
  store.entries.set('another', 'text');
  const all = await loadHistoryDeletions(store, path, identity);
  expect(all).toEqual([...refs, { id: id(3), from: 'me' }]);
  const asked: HistoryRef[] = [
    { id: id(3), from: 'me' },
    { id: id(4), from: 'me' },
  ];
  expect(await loadHistoryDeletions(store, path, identity, asked)).toEqual([{ id: id(3), from: 'me' }]);
});

test('a chat with thousands of deleted messages still opens', async () => {
  const many = Array.from({ length: 2500 }, (_, seed): HistoryRef => ({ id: id(seed + 10), from: 'peer' }));
  expect(await loadHistoryDeletions(await marked(many), path, identity)).toHaveLength(2502);
});

test('a mark that was moved, damaged or lost fails the load', async () => {
  const store = await marked();
  const mark = store.entries.get(`${path}:deleted:me:${id(1)}`)!;
  // What was read before is not taken for what is there now.
  await loadHistoryDeletions(store, path, identity);
  store.entries.set(`${path}:deleted:peer:${id(1)}`, mark);
  await expect(loadHistoryDeletions(store, path, identity)).rejects.toThrow(
    'Метка удаления повреждена; история не изменена.',
  );
  const moved = createMemoryStore(new Map([[`${path}:deleted:me:${id(5)}`, mark]]));
  await expect(loadHistoryDeletions(moved, path, identity)).rejects.toThrow(
    'Метка удаления повреждена; история не изменена.',
  );
  const empty = createMemoryStore(new Map([[`${path}:deleted:me:${id(1)}`, '']]));
  await expect(loadHistoryDeletions(empty, path, identity)).rejects.toThrow('Не удалось прочитать метку удаления.');
});

test('marks that come while a load pauses fail it', async () => {
  const store = await marked();
  const load = loadHistoryDeletions(store, path, identity, async () => {
    await saveHistoryDeletions(store, path, identity, [{ id: id(8), from: 'me' }], randomBytes);
  });
  await expect(load).rejects.toThrow('История изменилась. Откройте переписку снова. Данные сохранены.');
  expect(await loadHistoryDeletions(store, path, identity, async () => {})).toHaveLength(3);
});

test('nothing is written when one withdrawal is unsound', async () => {
  const store = createMemoryStore();
  const save = (withdrawal: object) =>
    saveHistoryDeletions(store, path, identity, [refs[1]!, { id: id(2), from: 'me' }], randomBytes, [
      withdrawal as never,
    ]);
  await expect(save({ v: 1, id: id(1) })).rejects.toThrow('Неверный список удаления сообщений.');
  await expect(save({ v: 1, id: id(2), room: key(1) })).rejects.toThrow('Повреждена команда отмены отправки.');
  expect(store.entries.size).toBe(0);
  await save({ v: 1, id: id(2) });
  expect([...store.entries.keys()][0]).toBe(`${path}:withdraw:${id(2)}`);
});

test('a withdrawal names the secure room of a message that waits', () => {
  const waiting: ChatMessage = { id: id(1), from: 'me', text: '', status: 'sent', time: 1 };
  const secureCheckpoint = { room: key(1), device: id(2), epoch: 1, policyDigest: key(3) };
  expect(pendingMessageWithdrawal({ ...waiting, secureCheckpoint })).toEqual({
    v: 1,
    id: id(1),
    room: key(1),
    device: id(2),
  });
  expect(pendingMessageWithdrawal(waiting)).toEqual({ v: 1, id: id(1) });
  // Its preview was seen while the file was still leaving.
  expect(pendingMessageWithdrawal({ ...waiting, readAt: 7, status: 'pending' })).toEqual({ v: 1, id: id(1) });
  expect(pendingMessageWithdrawal({ ...waiting, status: 'delivered' })).toBeUndefined();
  expect(pendingMessageWithdrawal({ ...waiting, from: 'peer' })).toBeUndefined();
});

test('a request to delete names 1 to 100 different messages', () => {
  const ids = Array.from({ length: 101 }, (_, seed) => id(seed));
  expect(parseMessageDeletion({ v: 1, ids: ids.slice(1) }).ids).toHaveLength(100);
  for (const value of [
    { v: 1, ids },
    { v: 1, ids: [] },
    { v: 1, ids: [id(1), id(1)] },
    { v: 1, ids: [id(1)], more: 1 },
  ]) {
    expect(() => parseMessageDeletion(value)).toThrow('Неверное удаление сообщений.');
  }
});

test('a command carries one packet that deletes just its message', () => {
  const securePacket = {
    v: 1,
    id: id(2),
    from: key(1),
    to: key(2),
    mode: 'vps-relay',
    time: 1,
    type: 'receipt',
    data: { messageId: id(2), messageDeletion: { v: 1, ids: [id(1)] } },
  };
  const secure = { ...command, envelope: undefined, securePacket };
  for (const sound of [command, secure]) expect(parsePersonalDeletionCommand(sound, id(1))).toBe(sound);
  const other = { ...securePacket, data: { messageId: id(2), messageDeletion: { v: 1, ids: [id(3)] } } };
  for (const unsound of [
    { ...command, securePacket },
    { ...command, envelope: undefined },
    { ...command, packetId: id(1) },
    { ...command, sent: false },
    { ...command, envelope: { ...envelope, ciphertext: 'a'.repeat(33) } },
    { ...secure, securePacket: other },
  ]) {
    expect(() => parsePersonalDeletionCommand(unsound, id(1))).toThrow(
      'Команда удаления повреждена; история не изменена.',
    );
  }
});
