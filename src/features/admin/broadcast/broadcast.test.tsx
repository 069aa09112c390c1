/*
 * Runs the broadcast hook against a stub server and real sealing, with two recipients and a
 * signed-in administrator. The stub records what it is sent and can be told to fail, so a test
 * sets `failure`, sends, and compares the hook's state with the stored chats. One test covers a
 * lost answer and the repeat, then a second broadcast into an open chat; the other covers a list
 * of recipients that has changed.
 */
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { newChat, newFriend } from '@/chat/personal/conversation/conversation.fixture';
import { addDialog, idleHub } from '@/chat/personal/messenger/messenger.fixture';
import { type Identity, makeIdentity } from '@/core/crypto/identity';
import { signedInDevice } from '@/core/crypto/profile/device.fixture';
import { readLocalHistory } from '@/core/storage/history/history-envelope';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import type { ChatMessage } from '@/model/messages/message-records';
import { ServerRequestError } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import { keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';
import { type PreparedBroadcast, readAnnouncement } from './announcement';
import { useBroadcast } from './use-broadcast';

// Vitest lifts this above the imports, which matters because the availability flag is computed
// once when its module loads. With the real switch on, preparing would throw.
vi.mock('@/net/api/fence/secure-switches', () => ({
  SECURE_MESSAGING_REQUIRED: false,
  SECURE_BROADCASTS_DISABLED: false,
}));
afterEach(cleanup);

let own: Identity;
const people = [makeIdentity(randomBytes), makeIdentity(randomBytes)];
const sent: PreparedBroadcast[] = [];
let failure: Error | undefined;

const client = {
  adminBroadcastPreview: async (filter: object) => ({
    recipients: people.map(({ publicKey }, index) => ({ login: `user-${index}`, publicKey })),
    filter,
    version: 7,
  }),
  async adminBroadcastSend(prepared: PreparedBroadcast) {
    // A copy is kept, so later changes to the hook's object cannot make two sends look equal.
    sent.push(structuredClone(prepared));
    // Thrown after recording, as when the server got the message but its answer was lost.
    if (failure) throw failure;
    return { recipients: 2 };
  },
  contactCodes: async () => ({ items: [] }),
} as unknown as ServerClient;

beforeEach(async () => {
  own = await signedInDevice();
  sent.length = 0;
  failure = undefined;
});

/**
 * Leaves the hook with a checked draft, ready to send. The blanks around the text are there to be
 * trimmed: the recipients read 'Hello all'.
 */
async function written() {
  const { result } = renderHook(() => useBroadcast(client));
  act(() => result.current.edit({ ...result.current.draft, text: ' Hello all ' }));
  await act(() => result.current.check());
  return result;
}

/**
 * Reads the history from storage, not from a messenger, so it shows what was really written; no
 * entry counts as an empty chat.
 */
const chatOf = async ({ publicKey }: Identity) => {
  const key = `roda.history.v1:${own.publicKey}:${publicKey}:vps-relay`;
  const stored = await socialLetterStorage.get(key);
  return stored === null ? [] : (readLocalHistory(key, stored, own) as ChatMessage[]);
};

test('a message to many is sealed for each of them, and sent again as it was when an answer is lost', async () => {
  const broadcast = await written();
  failure = new Error('Сервер недоступен.');
  await act(() => broadcast.current.send());
  expect([broadcast.current.isPrepared, broadcast.current.failure?.text]).toEqual([true, 'Сервер недоступен.']);
  // Nothing enters the administrator's own chats until the server has accepted the broadcast.
  expect(await chatOf(people[0]!)).toEqual([]);

  failure = undefined;
  await act(() => broadcast.current.send());
  // Sealing draws on random bytes, so equal content shows that the first letters were sent again
  // and not made anew.
  expect(sent[1]).toEqual(sent[0]);
  expect([broadcast.current.isPrepared, broadcast.current.draft.text]).toEqual([false, '']);
  for (const [index, person] of people.entries()) {
    const { id = '', ...box } = sent[0]!.deliveries[index]!;
    const item = { ...box, id, sender: own.publicKey, time: 5 };
    expect(readAnnouncement(item, person)).toMatchObject({ text: 'Hello all', read: false });
    // With two people, `1 - index` is the other one: 0 gives 1 and 1 gives 0. A letter must not
    // open for them.
    expect(() => readAnnouncement(item, people[1 - index]!)).toThrow();
    expect(await chatOf(person)).toMatchObject([{ id, from: 'me', text: 'Hello all', status: 'queued' }]);
  }
  const keys = await keyValueStore.getAllKeys();
  expect(keys.filter(key => key.includes(':admin-pending:'))).toEqual([]);

  // Another one follows it in the same chats, also in one that is open.
  const hub = idleHub();
  await hub.start();
  const { chat, shown } = await newChat({ ...newFriend(), key: people[0]!.publicKey });
  await chat.load();
  addDialog(hub, 'a', { conversation: chat, initialized: true });
  const next = await written();
  await act(() => next.current.send());
  expect(await chatOf(people[0]!)).toHaveLength(2);
  // The open chat catches up on its own after the send, so its two messages are waited for and not
  // expected at once.
  await vi.waitFor(() => expect(shown.messages).toHaveLength(2));
  hub.close();
});

test('when others are concerned by now, they are looked at anew', async () => {
  const broadcast = await written();
  // Unlike a lost answer, a 409 discards both the sealed letters and the preview, so the
  // recipients must be checked again before another send.
  failure = new ServerRequestError('Список изменился.', 409);
  await act(() => broadcast.current.send());
  expect([broadcast.current.isPrepared, broadcast.current.preview]).toEqual([false, undefined]);
  expect(broadcast.current.failure?.text).toBe('Список изменился.');
});
