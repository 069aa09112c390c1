/*
 * Checks what envelopes, acknowledgements and presence reports put on the wire, and when they must
 * send nothing. Replies are scripted on the shared server, and `given.sent()` gives back the body
 * of a request, the latest by default. The acknowledgement tests turn on the moment at which a
 * check fails: before the request leaves, or after its reply.
 */
import { expect, test, vi } from 'vitest';
import { isAbortError } from '@/basics/abort';
import { replies } from '@/net/test-server/faulty-server';
import { signedInClient, signInSomebodyNew } from '@/net/test-server/signed-in-client';
import type { EnvelopeOptions } from './envelopes';

const given = signedInClient();
const peer = 'a'.repeat(64);
const id = 'b'.repeat(32);
const box = { nonce: '1', ciphertext: '2' };
const item = { sender: peer, id };

// Each row pairs options with the fields they add. `notify` travels only when false, so the second
// row expects none, and `callLog` is split into a flag and a session.
test.each<[EnvelopeOptions | undefined, object]>([
  [undefined, { contentType: 'text' }],
  [
    { notify: true, wake: 'message' },
    { contentType: 'text', wake: 'message' },
  ],
  [
    { notify: false, contentType: 'voice' },
    { contentType: 'voice', notify: false },
  ],
  [{ callLog: { session: 's' } }, { contentType: 'text', callLog: true, callSession: 's' }],
])('an envelope says no more than it must: %j', async (options, said) => {
  await given.client.send(peer, id, 'message', box, options);
  expect(given.sent()).toEqual({ recipient: peer, id, kind: 'message', ...box, ...said });
});

test('an inbox holds a hundred letters at most', async () => {
  // The two answers are used in turn: 100 items pass, 101 exceed the limit and throw.
  given.server.answer(replies({ items: Array(100).fill(item) }), replies({ items: Array(101).fill(item) }));
  expect(await given.client.inbox()).toHaveLength(100);
  await expect(given.client.inbox()).rejects.toThrow('Неверный ответ сервера.');
});

// In order: too few, too many, an extra key, upper-case hex, an id that is no string. The 101
// equal items would shrink to one, but the count is checked before duplicates are merged.
test.each([
  [[]],
  [Array(101).fill(item)],
  [[{ ...item, time: 1 }]],
  [[{ ...item, sender: peer.toUpperCase() }]],
  [[{ ...item, id: 5 }]],
])('no acknowledgement leaves with a wrong item (%#)', async items => {
  await expect(given.client.ackBatch(items)).rejects.toThrow('Неверное подтверждение.');
  expect(given.server.requests).toEqual([]);
});

test('an acknowledgement counts only for the profile that it was made for', async () => {
  const changed = 'Профиль изменился. Откройте диалог заново.';
  // True until the server has a request, so the checks before sending pass and the one after the
  // reply fails. The call rejects although the acknowledgement did leave.
  const stillCurrent = vi.fn(() => given.server.requests.length === 0);
  await expect(given.client.ackBatch([item], stillCurrent)).rejects.toThrow(changed);
  expect(given.server.requests).toHaveLength(1);
  await expect(given.client.ackBatch([item], () => false)).rejects.toThrow(changed);

  // `ackBatch` takes its profile lease only when called, so after this switch it is the owner
  // check that must notice a client of the earlier profile.
  await signInSomebodyNew();
  await expect(given.client.ackBatch([item])).rejects.toThrow(changed);
  expect(given.server.requests).toHaveLength(1);
});

test('a closed client acknowledges nothing', async () => {
  given.client.close();
  // The abort is looked at before the profile, hence an abort error here.
  await expect(given.client.ackBatch([item])).rejects.toSatisfy(isAbortError);
});

test('the list of contacts is sent when it changed, or when the server has forgotten it', async () => {
  const { client, server } = given;
  const one = { publicKey: peer, mode: 'vps-relay', name: 'Ада' } as const;
  const other = { ...one, publicKey: id.repeat(2) };
  const ask = (...contacts: { publicKey: string; mode: 'vps-relay' }[]) =>
    client.presence(contacts, { visible: true, busy: false, instance: id, focus: peer });
  const known = replies({ audienceVersion: 'v1' });
  const peers = [one, other].map(({ publicKey, mode }) => ({ publicKey, mode }));
  server.answer(known);

  await ask(one, other);
  expect(given.sent()).toMatchObject({ paged: true, callProtocol: 2, focus: peer, peers });
  await ask(one, other);
  expect(given.sent()).toMatchObject({ audienceVersion: 'v1' });
  expect(given.sent()).not.toHaveProperty('peers');
  // The same contacts in another order count as a change, so the full list goes out again.
  await ask(other, one);
  // `reverse()` works in place: from here on `peers` itself is in the new order, which the check
  // after the 409 needs.
  expect(given.sent()).toMatchObject({ peers: peers.reverse() });

  // The 409 refuses the short report, and the same call then repeats it with the full list.
  server.answer(replies({}, 409), known);
  await ask(other, one);
  const [short, full] = [given.sent(-2), given.sent()] as { focusSeq: number }[];
  // The repeat keeps its sequence number, being the same report. Foreground reports draw on the
  // same counter, so the next one is exactly one higher.
  expect(full).toMatchObject({ peers, focusSeq: short!.focusSeq });
  await client.socialForeground(id, true);
  expect(given.sent()).toEqual({ instance: id, visible: true, seq: full!.focusSeq + 1 });
});
