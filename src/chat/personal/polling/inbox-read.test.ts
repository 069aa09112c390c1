/*
 * Lets `giveWayToCalls` read a stubbed inbox that holds one signal, and watches whether the long
 * read that began meanwhile is ended.
 */
import { expect, test, vi } from 'vitest';
import { idOf, keyOf } from '@/basics/numbered-ids.fixture';
import type { Messenger } from '../messenger/messenger';
import { InboxPace } from './inbox-pace';
import { giveWayToCalls } from './inbox-read';
import { KnownEnvelopes } from './known-envelopes';

test.each([
  ['gives way to a call whose offer the one before has just brought', false],
  ['goes on when the only signal that waits had come earlier', true],
])('a long read of the inbox %s', async (_name, hasComeBefore) => {
  const [inboxPace, knownEnvelopes] = [new InboxPace(), new KnownEnvelopes()];
  const signal = { sender: keyOf(1), id: idOf(1), kind: 'signal', nonce: '0'.repeat(48), ciphertext: '' } as const;
  if (hasComeBefore) knownEnvelopes.noteOffer([signal], false);
  inboxPace.endLongRead = () => {};
  const endNext = vi.fn();
  const inbox = async () => {
    // The reply is noted before it is returned, so by then `offered` holds the signal in both
    // cases. Only the set from before the request tells a new signal from an old one.
    knownEnvelopes.noteOffer([signal], false);
    inboxPace.endLongRead = endNext;
    return [signal];
  };
  await giveWayToCalls({ api: { inbox }, inboxPace, knownEnvelopes } as unknown as Messenger);
  expect(endNext).toHaveBeenCalledTimes(hasComeBefore ? 0 : 1);
});
