import { beforeEach, expect, test } from 'vitest';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import { writeLocalHistory } from '@/core/storage/history/history-envelope';
import { setPairState } from '@/core/storage/history/pair-state';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { saveHistoryDeletions } from '@/model/messages/deletion-marks';
import { personalHistoryKeys } from '@/model/messages/local/chat-loaders';
import type { ChatMessage } from '@/model/messages/message-records';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { randomBytes } from '@/platform/random';
import { secureChatEndpoint } from '@/secure/protocol/chat/endpoints';
import { idOf, newChat, newFriend, text } from './conversation.fixture';

const CLOSED = 'Диалог закрыт.';

beforeEach(async () => {
  resetDevice();
  keyValueStore.beforeWrite = undefined;
  await nativeProfile.initialize();
});

const numbers = (messages: readonly ChatMessage[]) => messages.map(({ id }) => Number.parseInt(id, 16));

test('a chat shows what is stored, with the messages of older connections, and nothing that was deleted', async () => {
  const friend = newFriend();
  const identity = await getIdentity();
  const [offline, direct, relay] = personalHistoryKeys(identity.publicKey, friend.key);
  const store = (key: string, ...messages: ChatMessage[]) =>
    socialLetterStorage.change(key, () => writeLocalHistory(key, messages, identity, randomBytes));
  await store(offline, text(1), text(2, { text: 'Old copy' }), text(3, { deleted: true }));
  await store(direct, text(4));
  await store(relay, text(2), text(3), text(5), text(6, { deleted: true }));
  await saveHistoryDeletions(keyValueStore, relay, identity, [{ id: idOf(5), from: 'me' }], randomBytes);

  const { chat, shown } = await newChat(friend);
  await chat.load();
  expect(numbers(shown.messages)).toEqual([1, 2, 4]);
  expect(shown.messages[1]!.text).toBe('Text 2');
  // A copy of the deleted message that comes later changes nothing.
  await chat.serial(() => chat.commit([text(6), text(7)]));
  expect(numbers(shown.messages)).toEqual([1, 2, 4, 7]);
  chat.close();

  let writes = 0;
  keyValueStore.beforeWrite = () => {
    writes++;
  };
  const again = await newChat(friend);
  await again.chat.load();
  expect(again.shown.messages).toEqual(shown.messages);
  expect(writes).toBe(0);
});

test('what could not be stored is not shown, and the next change finds everything as it was', async () => {
  const { chat, shown } = await newChat();
  await chat.load();
  await chat.serial(() => chat.commit([text(1)]));
  keyValueStore.beforeWrite = () => {
    throw new Error('The disk is full');
  };
  const failed = chat.serial(() => chat.commit([text(2)]));
  const next = chat.serial(() => {
    keyValueStore.beforeWrite = undefined;
    return chat.commit([text(3)]);
  });
  await expect(failed).rejects.toThrow('The disk is full');
  await next;
  expect(numbers(shown.messages)).toEqual([1, 3]);
});

test('a chat that closes in the middle stores nothing half, shows nothing more and lets nobody in', async () => {
  const { chat, friend, shown, identity } = await newChat();
  await chat.load();
  const signal = chat.historySignal();
  const running = chat.serial(() => chat.commit([text(1)]));
  const waiting = chat.serial(() => chat.commit([text(2)]));
  const results = Promise.allSettled([running, waiting]);
  await Promise.resolve();
  expect(secureChatEndpoint(identity.publicKey, chat.secureTarget)).toBeDefined();
  await chat.closeAndWait();
  expect(signal.aborted).toBe(true);
  expect(secureChatEndpoint(identity.publicKey, chat.secureTarget)).toBeUndefined();
  for (const result of await results) expect(result).toMatchObject({ reason: { message: CLOSED } });
  expect(shown.messages).toEqual([]);
  expect(() => chat.reserveOutgoing('text')).toThrow(CLOSED);
  await expect(chat.load()).rejects.toThrow(CLOSED);

  const again = await newChat(friend);
  await again.chat.load();
  expect(again.shown.messages).toEqual([]);
});

test('a chat ends with its profile and with its pairing', async () => {
  const { chat, friend, identity } = await newChat();
  await chat.load();
  const { historyKey } = identity;
  identity.historyKey = 'f'.repeat(64);
  await expect(chat.serial(() => chat.commit([text(1)]))).rejects.toThrow('Профиль изменился.');
  identity.historyKey = historyKey;
  await setPairState(identity.publicKey, friend.key, { epoch: idOf(1), active: true, cleaned: true });
  await expect(chat.serial(() => chat.commit([text(1)]))).rejects.toThrow('Контакт удалён.');
  expect(await socialLetterStorage.get(chat.historyKey)).toBeNull();
});

const secure = { secureRoom: 'a'.repeat(64), secureSender: 'b'.repeat(32) };
const failure = {
  id: idOf(1),
  room: secure.secureRoom,
  device: secure.secureSender,
  queueId: idOf(9),
  reason: 'closed',
} as const;

test.each<[string, Partial<ChatMessage>, 'published' | typeof failure, Partial<ChatMessage> | string]>([
  [
    'taken by the relay',
    { status: 'pending', securePending: true },
    'published',
    { status: 'queued', securePending: false },
  ],
  [
    'taken after it was delivered',
    { status: 'delivered', securePending: true },
    'published',
    { status: 'delivered', securePending: false },
  ],
  ['given up', { status: 'pending', securePending: true }, failure, { status: 'pending', secureFailure: 'closed' }],
  [
    'taken after it was given up',
    { status: 'pending', secureFailure: 'closed' },
    'published',
    'Противоречивое подтверждение доставки. Сообщение сохранено.',
  ],
  [
    'given up after it was taken',
    { status: 'queued' },
    failure,
    'Доставленное сообщение нельзя пометить неотправленным.',
  ],
  [
    'given up by another device',
    { status: 'pending' },
    { ...failure, device: 'c'.repeat(32) as never },
    'Источник неотправленного сообщения изменился.',
  ],
])('a secure message that was %s', async (_name, before, event, after) => {
  const { chat, identity } = await newChat();
  await chat.load();
  await chat.serial(() => chat.commit([text(1, { ...secure, ...before })]));
  const stored = chat.messages;
  const endpoint = secureChatEndpoint(identity.publicKey, chat.secureTarget)!;
  const told = event === 'published' ? endpoint.published!(idOf(1), 1, () => {}) : endpoint.failed!(event, () => {});
  if (typeof after === 'string') {
    await expect(told).rejects.toThrow(after);
    expect(chat.messages).toBe(stored);
  } else {
    await told;
    expect(chat.messages[0]).toMatchObject(after);
  }
});
