/*
 * Drives the client's ordinary streamed-video calls against a test server with scripted answers,
 * from the start of a transfer to its status and its end. The tests look at the bodies, headers
 * and paths that arrive, and above all at the number of requests: if it hasn't grown, the client
 * refused a call by itself. Transfers are tied to the contact they began with, so the order of
 * calls within a test matters.
 */
import { expect, test } from 'vitest';
import { setPairState } from '@/core/storage/history/pair-state';
import { provideNativeModule } from '@/native/find-module.memory';
import { replies } from '@/net/test-server/faulty-server';
import { signedInClient } from '@/net/test-server/signed-in-client';
import { MediaV2UpdateRequiredError, ServerRequestError } from '../../client/request-errors';

const given = signedInClient();
const [peer, other] = ['a'.repeat(64), 'b'.repeat(64)];
const id = 'c'.repeat(32);
const epoch = 'd'.repeat(32);
const box = { nonce: '1'.repeat(48), ciphertext: '2'.repeat(32) };
const reservation = { sourceBytes: 5, reservedBytes: 6, maxSegments: 7 };
const segmentBatch = {
  v: 2,
  format: 'rivu-media-v2-segments-v1',
  maxSegments: 8,
  maxBodyBytes: 4_194_304,
  maxSegmentBytes: 1_048_576,
};
const started = { protocol: 2, delivered: false, state: 'open', segmentBatch, uploaded: [] };

test('a video stays with the contact and the pairing that it began with', async () => {
  const { client, server, owner } = given;
  await setPairState(owner, peer, { epoch, active: true, cleaned: true });
  client.pairScope = { peer, epoch };
  // This one answer serves both the start and the recovery below.
  server.answer(replies(started));
  expect(await client.startMediaV2(peer, id, reservation, box)).toEqual(started);
  expect(given.sent()).toEqual({
    protocol: 2,
    recipient: peer,
    id,
    ...reservation,
    mediaKind: 'video',
    ...box,
    pairEpoch: epoch,
  });
  await client.recoverMediaV2(peer, id, reservation, box);
  // A recovery leaves out the epoch that the start has sent, though the client's scope still holds
  // it.
  expect(given.sent()).not.toHaveProperty('pairEpoch');

  // The same transfer under another contact. It's refused locally, so the count stays at two: the
  // start and the recovery.
  await expect(client.cancelMediaV2(other, id)).rejects.toThrow('MEDIA_V2_AUDIENCE_CHANGED');
  expect(server.requests).toHaveLength(2);
  server.answer(replies({ ok: true, uploaded: [3], contiguousSegments: 0, segmentCount: 1 }));
  await client.putMediaV2Segments(peer, id, [{ index: 3, ...box }]);
  expect(server.requests[2]!.headers['content-type']).toBe('application/vnd.rivu.media-v2-segments-v1');
  expect(String(server.requests[2]!.body.subarray(0, 4))).toBe('VSK2');

  // The stored pairing ends while `pairScope` stays as it was, so the refusal must come from
  // storage. The count stays at three, the upload being the last request that left.
  await setPairState(owner, peer, { epoch, active: false, cleaned: true });
  const totals = { actualBytes: 1, actualSegments: 1 };
  await expect(client.finalizeMediaV2(peer, id, totals, box)).rejects.toThrow('Контакт удалён');
  expect(server.requests).toHaveLength(3);
});

test('a contact whose app is too old gets no video', async () => {
  // Both calls get the same 426. The start has to turn it into the error that asks for an update,
  // while for the recovery a `ServerRequestError` is enough.
  given.server.answer(replies({}, 426));
  await expect(given.client.startMediaV2(peer, id, reservation, box)).rejects.toThrow(MediaV2UpdateRequiredError);
  await expect(given.client.recoverMediaV2(peer, id, reservation, box)).rejects.toThrow(ServerRequestError);
});

test('no video leaves in the ordinary way for a secure chat', async () => {
  // `upgradedPeers` holds the contact, which is what marks its chat as secure. The owner is added
  // when the client asks, as the status has to name it.
  const status = { instance: id, revision: 1, ready: true, fences: [], authorities: [], upgradedPeers: [peer] };
  provideNativeModule('RivuSecureMessaging', {
    status: async (owner: string) => JSON.stringify({ owner, ...status }),
  });
  await expect(given.client.startMediaV2(peer, id, reservation, box)).rejects.toThrow('Этот диалог уже защищён');
  // Taken away again, so that the tests after this one don't run with it.
  provideNativeModule('RivuSecureMessaging', null);
  expect(given.server.requests).toEqual([]);
});

test('the client remembers the last 256 transfers', () => {
  const { client } = given;
  const remember = (number: number, peer: string) =>
    client.rememberMediaV2Upload(number.toString(16).padStart(32, '0'), peer);
  for (let number = 1; number <= 256; number++) remember(number, peer);
  // With 256 transfers remembered the first is still there, so another contact can't have it. This
  // failed attempt doesn't renew the entry either: number 257 pushes it out as the oldest, and
  // then the same transfer is free for `other`.
  expect(() => remember(1, other)).toThrow('MEDIA_V2_AUDIENCE_CHANGED');
  remember(257, peer);
  expect(remember(1, other)).toEqual({ peer: other });
});

test('the state of a transfer is read from any segment on', async () => {
  const { client, server } = given;
  const open = { protocol: 2, state: 'open', ready: false, sourceBytes: 1, reservedBytes: 1, maxSegments: 1 };
  const none = { contiguousSegments: 0, segmentCount: 0, wireBytes: 0, available: [], more: false, segmentBatch };
  server.answer(replies({ ...open, ...none }));
  await client.mediaV2Status(peer, id);
  // 4096 is the highest value taken for `after`; 4097 is refused below without a request.
  // `withSizes` shows in the `Accept` header and not in the path.
  await client.mediaV2Status(peer, id, { after: 4096, withSizes: true });
  expect(server.requests.map(({ path }) => path)).toEqual([
    `/api/media-v2/status?sender=${peer}&id=${id}`,
    `/api/media-v2/status?sender=${peer}&id=${id}&after=4096`,
  ]);
  expect(server.requests[1]!.headers.accept).toBe('application/json; rivu-media-v2-segment-sizes=1');
  await expect(client.mediaV2Status(peer, id, { after: 4097 })).rejects.toThrow('Неверная передача видео.');
});

test('one announcement that succeeds is enough', async () => {
  const { client, server } = given;
  const reply = { protocol: 2, segmentBatch, maxSourceBytes: 2_147_483_648, maxStoredBytes: 104_857_600 };
  server.answer(replies({}, 500), replies(reply));
  const first = client.mediaV2Protocol();
  // Calls made while a request is under way share its promise. The failure isn't kept, so the next
  // call asks again, and that success then answers the one after it: two requests in all. A call
  // with its own signal doesn't use the kept reply and makes a third.
  expect(client.mediaV2Protocol()).toBe(first);
  await expect(first).rejects.toThrow(ServerRequestError);
  expect(await client.mediaV2Protocol()).toEqual(reply);
  await client.mediaV2Protocol();
  expect(server.requests).toHaveLength(2);
  await client.mediaV2Protocol(new AbortController().signal);
  expect(server.requests).toHaveLength(3);
});

test('nothing is sent that the server could only refuse', async () => {
  const { client, server } = given;
  const zeros = '0'.repeat(32);
  // An even number of hex digits, so the length alone is at fault.
  const long = { ...box, ciphertext: '2'.repeat(80_002) };
  // Each row has one thing wrong, such as 4097 segments where 4096 is the limit, or an index given
  // twice. The distinct messages show which check refused it.
  for (const [call, failure] of [
    [() => client.startMediaV2(peer, zeros, reservation, box), 'Неверные параметры потоковой передачи видео.'],
    [() => client.startMediaV2(peer, id, reservation, long), 'Неверные защищённые данные видео.'],
    [() => client.recoverMediaV2(peer, id, { ...reservation, maxSegments: 4097 }, box), 'Неверные параметры восст'],
    [() => client.finalizeMediaV2(peer, id, { actualBytes: 0, actualSegments: 1 }, box), 'Неверные итоги'],
    [() => client.acknowledgeMediaV2Header('me', id), 'Неверная передача видео.'],
    [() => client.mediaV2Segments(peer, id, [1, 1]), 'Неверные фрагменты видео.'],
  ] as const) {
    await expect(call()).rejects.toThrow(failure);
  }
  expect(server.requests).toEqual([]);
});
