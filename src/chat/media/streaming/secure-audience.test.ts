/*
 * Runs `secureAudience` against a mocked session that answers from one mutable object, `relay`.
 * The tests change that object between calls to play a newer epoch, another policy digest, another
 * own device, a failing request or one that never ends. It also counts the checkpoint requests,
 * which shows whether looks were shared.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { isAbortError } from '@/basics/abort';
import { SecureConversationError } from '@/secure/protocol/coordinator/error';
import type { ChatCore } from '../../personal/conversation/chat-core';
import { secureAudience } from './secure-audience';

const [room, phone, tablet] = ['a'.repeat(64), 'b'.repeat(32), 'c'.repeat(32)];
const origin = 'https://rivu.test';
const pinned = { room, device: phone, epoch: 3, policyDigest: 'd'.repeat(64) };

const relay = vi.hoisted(() => ({ room: {}, device: '', looks: 0, look: async () => {} }));
vi.mock('@/secure/protocol/chat/session', () => ({
  secureMessagingSession: async () => ({
    client: { origin: 'https://rivu.test' },
    status: async () => ({ ready: true, device: { device: relay.device }, fences: [{ room: 'a'.repeat(64) }] }),
    coordinator: {
      async checkpoint() {
        relay.looks++;
        await relay.look();
        return relay.room;
      },
    },
  }),
}));

beforeEach(() => {
  const { epoch, policyDigest } = pinned;
  // Changes the object in place, because the mock holds on to this very one.
  Object.assign(relay, { room: { epoch, policyDigest }, device: phone, looks: 0, look: async () => {} });
});

const chat = { identity: { publicKey: '' }, server: { origin }, assertOpen() {} } as unknown as ChatCore;
const { signal } = new AbortController();
/**
 * A new audience for each check: within one audience, the second check would reuse the first good
 * look and miss the change.
 */
const check = () => secureAudience(chat, pinned, phone).assertCurrent(signal);
const CHANGED = 'Изменился состав защищённой беседы.';

test('a video goes on while its members stay, with whatever keys, and no longer', async () => {
  await check();
  relay.room = { ...relay.room, epoch: 9 };
  await check();
  relay.room = { ...relay.room, policyDigest: 'e'.repeat(64) };
  await expect(check()).rejects.toThrow(CHANGED);
  // Back to the pinned digest and epoch, so that the other device alone makes the next check fail.
  relay.room = pinned;
  relay.device = tablet;
  await expect(check()).rejects.toThrow(CHANGED);
  relay.look = () => Promise.reject(new SecureConversationError('SECURE_ROOM_NOT_JOINED'));
  await expect(check()).rejects.toThrow(CHANGED);
});

test('the many looks of a transfer cost the relay one, a failed one counts for nothing, and nobody waits who cancels', async () => {
  const { assertCurrent } = secureAudience(chat, pinned, phone);
  relay.look = () => Promise.reject(new TypeError('Network request failed'));
  await expect(assertCurrent(signal)).rejects.toThrow('Network');
  relay.look = async () => {};
  for (let time = 0; time < 5; time++) await assertCurrent(signal);
  // One failed look, which was dropped, and one good look that served all five calls.
  expect(relay.looks).toBe(2);

  // This look never settles, so the abort alone can end the wait.
  relay.look = () => new Promise(() => {});
  const cancelling = new AbortController();
  const waiting = secureAudience(chat, pinned, phone).assertCurrent(cancelling.signal);
  cancelling.abort();
  await expect(waiting).rejects.toSatisfy(isAbortError);
});
