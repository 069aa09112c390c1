/*
 * Tests the recovery network against a server whose replies each test sets by path. It covers what
 * a scan picks out of the queues, which replies are refused, which encoding a file part must have,
 * and which calls end before a request leaves. Client and server share one signed-in profile, so
 * checks that compare an id with the owner use its real key.
 */
import { expect, test } from 'vitest';
import { ServerClient } from '@/net/api/client/server-client';
import { replies } from '@/net/test-server/faulty-server';
import { signedInClient } from '@/net/test-server/signed-in-client';
import type { LegacyArchiveSource } from '@/secure/protocol/journals/legacy-archive-records';
import { createLegacyRecoveryNetwork } from './network';

const given = signedInClient();
const network = createLegacyRecoveryNetwork({
  currentOwner: async () => given.owner,
  async client(owner) {
    const client = new ServerClient(given.server.url, 'c'.repeat(64), 'vps-relay');
    client.bindOutboundOwner(owner);
    return client;
  },
  pairEpoch: () => undefined,
});

/**
 * Must match the text that `demand` throws. A profile mismatch has a text of its own, so this
 * constant also tells the two kinds of refusal apart.
 */
const FAILURE = 'Неверный источник переноса. Исходные данные не подтверждены и не удалены.';
const id = 'a'.repeat(32);
const peer = 'b'.repeat(64);
const message = { kind: 'message', sender: peer, id };
const nonce = 'c'.repeat(48);
const ofPeer: LegacyArchiveSource = { kind: 'peer', peer, id };
const ofStory: LegacyArchiveSource = { kind: 'story', author: peer, id };

/** The server answers each path with what `bodies` has for it, else with nothing to read. */
function answer(bodies: { readonly [path: string]: object }): void {
  // The query is cut off before the lookup, so `/api/stories?owner=…` finds the body of
  // `/api/stories`. The fallback carries both `items` and `peers`, and therefore reads as an empty
  // list wherever the network looks.
  given.server.answer((response, request) => {
    const [path] = request.path.split('?');
    replies(bodies[path!] ?? { items: [], peers: [] })(response, request);
  });
}

test('messages are found in their queues, and secure statuses aren’t', async () => {
  const { owner } = given;
  const ofGroup = { groupId: id, recipient: owner, recipientEpoch: id, sender: peer, id };
  // Each queue holds something to keep or to pass over: the inbox entry of kind `signal` is
  // skipped, the live group inbox falls back to an empty list, and the story with protocol 3 is
  // left out.
  answer({
    '/api/inbox': { items: [{ ...message, kind: 'signal' }, message] },
    '/api/groups/history/inbox': { items: [ofGroup] },
    '/api/stories/index': { peers: [{ owner: peer }] },
    '/api/stories': { items: [{ id }, { id, protocol: 3 }] },
  });
  // The order counts too: the personal inbox comes first, then the live group queue, then the
  // archive.
  expect(await network.scan(owner)).toEqual([
    { scope: { kind: 'peer', peer }, lane: 'live', raw: message },
    { scope: { kind: 'group', groupId: id, epoch: id }, lane: 'archive', raw: ofGroup },
  ]);
  expect(await network.stories(owner)).toEqual([{ author: peer, raw: { id } }]);
});

test.each<[string, object]>([
  ['/api/inbox', { items: [{ ...message, sender: 'own' }] }],
  ['/api/groups/inbox', { items: [{ groupId: id, recipient: peer, recipientEpoch: id, sender: peer, id }] }],
  ['/api/groups/inbox', { items: Array(101).fill({}) }],
  ['/api/stories/index', { peers: [{ owner: peer }, { owner: peer }] }],
])('%s with something strange is refused whole (%#)', async (path, body) => {
  answer({ [path]: JSON.parse(JSON.stringify(body).replace('own', given.owner)) });
  const read = path.startsWith('/api/stories') ? network.stories : network.scan;
  await expect(read(given.owner)).rejects.toThrow(FAILURE);
});

// A peer's part is hex and a story's is base64, so `AA==` passes for the story and fails for the
// peer. The other refusals come from one extra field and from a nonce of 47 digits instead of 48.
test.each<[LegacyArchiveSource, object, boolean]>([
  [ofPeer, { nonce, ciphertext: 'ab' }, true],
  [ofStory, { nonce, ciphertext: 'AA==' }, true],
  [ofPeer, { nonce, ciphertext: 'AA==' }, false],
  [ofPeer, { nonce, ciphertext: 'ab', more: 1 }, false],
  [ofPeer, { nonce: nonce.slice(1), ciphertext: 'ab' }, false],
])('a part is what its source sends (%#)', async (source, body, isSound) => {
  given.server.answer(replies(body));
  const part = network.part(given.owner, source, 0);
  if (isSound) expect(await part).toEqual(body);
  else await expect(part).rejects.toThrow(FAILURE);
});

test('nothing is asked for another profile, beyond the last part, or to acknowledge a status', async () => {
  await expect(network.scan(peer)).rejects.toThrow('Профиль изменился. Перенос остановлен.');
  // Parts are numbered 0 to 79, so 80 is the first index beyond the range.
  await expect(network.part(given.owner, ofPeer, 80)).rejects.toThrow(FAILURE);
  await expect(network.part(given.owner, ofPeer, 0, AbortSignal.abort())).rejects.toThrow(FAILURE);
  await expect(network.ack(given.owner, { ...ofPeer, peer: given.owner })).rejects.toThrow(FAILURE);
  // Acknowledging a story resolves without a request, so the list of requests must still be empty
  // after it. Only the peer's acknowledgement further down reaches the server.
  await network.ack(given.owner, ofStory);
  expect(given.server.requests).toEqual([]);
  await network.ack(given.owner, ofPeer);
  expect(given.sent()).toEqual({ items: [{ sender: peer, id }] });
});
