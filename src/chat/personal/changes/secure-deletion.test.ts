/*
 * Tests that a deletion for both sides goes through `sendSecureChat` and not as an ordinary packet
 * when the chat is secure. The mocks below make the chat count as secure and collect in
 * `relay.sent` what would leave.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { text } from '../conversation/conversation.fixture';
import { newServer, startChat } from './peer-server.fixture';

/**
 * Hoisted, because `vi.mock` factories run before the module's ordinary constants exist.
 */
const relay = vi.hoisted(() => ({ sent: [] as unknown[] }));
vi.mock('@/secure/protocol/chat/active-rule', async importOriginal => ({
  ...(await importOriginal<object>()),
  checkSecureChat: async () => true,
}));
vi.mock('@/secure/protocol/chat/sending', async importOriginal => ({
  ...(await importOriginal<object>()),
  // `push` returns the new length, so the comparison is true and the sending counts as done.
  sendSecureChat: async (...[, , id, message]: unknown[]) => relay.sent.push({ id, message }) > 0,
}));

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
});

test('in a secure chat a deletion for both leaves by the secure road, also after a restart', async () => {
  const server = newServer();
  const { chat } = await startChat(server);
  await chat.serial(() => chat.commit([text(1, { status: 'delivered' })]));
  // Without a server the deletion has to outlast `close()`, and the next chat finds it on the same
  // device.
  delete chat.server;
  await chat.deleteMessages([text(1)], 'all');
  chat.close();

  const { chat: next, received } = await startChat(server);
  await next.deletions.flushMessageDeletions();
  const deletion = { data: { messageDeletion: { v: 1, ids: [text(1).id] } } };
  // The array must match in length too, so the deletion left just once.
  expect(relay.sent).toMatchObject([{ message: deletion }]);
  expect(received()).toEqual([]);
});
