/*
 * Sends videos in sealed segments from anna to boris and checks what each of them gets at every
 * stage. `newVideo` makes the data of one transfer and returns the calls for it, all bound to the
 * same id: start, then uploads in any order, then finalize, with recover and cancel on the side.
 * Boris can fetch segments before the end, and his acknowledgement ends the transfer. Both people
 * are new in each test, so boris has to register for the protocol again wherever a start is to
 * succeed.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { parseMediaV2StartResponse, parseMediaV2Status } from '@/net/api/frames/media-v2-records';
import { decodeMediaV2Segments, encodeMediaV2Segments } from '@/net/api/frames/segment-batch';
import { type RunningServer, startServer } from './start';
import { connect, randomHex, registeredPerson, someBox, type TestPerson } from './testing/test-person';

let server: RunningServer;
let anna: TestPerson;
let boris: TestPerson;
/**
 * Comes from the connection made before each test. A start needs it, and reads it only when it is
 * called.
 */
let pairEpoch: string;
beforeAll(async () => {
  server = await startServer({ development: true, log: () => {} });
});
afterAll(() => server.close());
beforeEach(async () => {
  [anna, boris] = await Promise.all([registeredPerson('anna', server), registeredPerson('boris', server)]);
  pairEpoch = await connect(anna, boris);
});

const register = (person: TestPerson) => person.post('/api/media-v2/protocol', { protocol: 2 });
const segment = (index: number, bytes = 100) => ({ index, ...someBox(bytes) });

function newVideo() {
  const id = randomHex(32);
  const header = someBox();
  const sizes = { sourceBytes: 9000, reservedBytes: 1000, maxSegments: 4 };
  // Without `pairEpoch`, because `recover` sends this body as it is, and only `start` adds the
  // epoch.
  const start = { protocol: 2, recipient: boris.key, id, mediaKind: 'video', ...sizes, ...header };
  const address = `sender=${anna.key}&id=${id}`;
  return {
    id,
    header,
    start: (changes = {}) => anna.post('/api/media-v2/start', { ...start, pairEpoch, ...changes }),
    recover: () => anna.post('/api/media-v2/recover', start),
    // A batch is one binary body, hence `request` with its own content type. The segments stay in
    // the order they are passed in.
    async upload(...segments: ReturnType<typeof segment>[]) {
      const answer = await anna.request('/api/media-v2/segments', {
        method: 'POST',
        headers: { 'Content-Type': 'application/vnd.rivu.media-v2-segments-v1' },
        body: encodeMediaV2Segments(id, segments),
      });
      return { status: answer.status, body: await answer.json() };
    },
    // `actualBytes` is the same whatever the number of segments. What the tests vary is the count,
    // which has to match what has arrived.
    finalize: (actualSegments: number) =>
      anna.post('/api/media-v2/finalize', { protocol: 2, id, actualBytes: 252, actualSegments, ...someBox() }),
    cancel: () => anna.post('/api/media-v2/cancel', { protocol: 2, id }),
    // `after` is put at the end of the query as it is, so it has to bring its own `&`.
    status: (by = boris, after = '') => by.get(`/api/media-v2/status?${address}${after}`),
    // `path` must already contain a `?`, since the address is joined to it with `&`.
    async read(path: string, by = boris) {
      const answer = await by.request(`/api/media-v2/${path}&${address}`);
      return { status: answer.status, bytes: new Uint8Array(await answer.arrayBuffer()) };
    },
  };
}

it('a video is fetched while it is still being sent, and gone once it is taken', async () => {
  const video = newVideo();
  // Refused as long as the recipient hasn't registered for the protocol.
  expect((await video.start()).status).toBe(426);
  await register(boris);
  expect(parseMediaV2StartResponse((await video.start()).body)).toMatchObject({ state: 'open', uploaded: [] });
  expect((await boris.get('/api/inbox')).body.items).toMatchObject([{ id: video.id, ...video.header }]);

  const [first, second, third] = [segment(0), segment(1), segment(2)] as const;
  // `uploaded` follows the order of the batch. Segments 0 and 2 are there, so two are counted, but
  // only one is contiguous from the beginning.
  expect((await video.upload(third, first)).body).toEqual({
    ok: true,
    uploaded: [2, 0],
    contiguousSegments: 1,
    segmentCount: 2,
  });
  expect((await video.finalize(3)).status).toBe(409);
  // Unlike the answer to an upload, this list is sorted.
  expect((await video.recover()).body.uploaded).toEqual([0, 2]);
  // One missing segment holds up the whole request, even though segment 0 is there.
  expect((await video.read('segments?segments=0,1')).status).toBe(425);
  expect((await video.read('download?from=0')).status).toBe(425);
  // Segment 0 is sent once more, and the read below still returns the first one: a repetition is
  // accepted but replaces nothing. The read also keeps the order asked for, 1 before 0.
  await video.upload(second, segment(0));
  expect(decodeMediaV2Segments((await video.read('segments?segments=1,0')).bytes, video.id)).toEqual([second, first]);
  expect((await video.finalize(3)).body).toEqual({ ok: true, ready: true });
  expect((await video.finalize(3)).body).toEqual({ ok: true, ready: true });

  // `after=0` leaves segment 0 out of `available` and of the sizes, which are given because the
  // `Accept` header asks for them. The totals still cover all three segments: 3 × 100 = 300 bytes.
  const sized = await boris.request(`/api/media-v2/status?sender=${anna.key}&id=${video.id}&after=0`, {
    headers: { Accept: 'application/json; rivu-media-v2-segment-sizes=1' },
  });
  expect(parseMediaV2Status(await sized.json())).toMatchObject({
    state: 'final',
    available: [1, 2],
    segmentWireBytes: [100, 100],
    contiguousSegments: 3,
    wireBytes: 300,
    actualSegments: 3,
  });
  // The download is a row of batches with one segment each. Both segments are equally long, so the
  // border lies in the middle.
  const { bytes } = await video.read('download?from=1');
  const half = bytes.length / 2;
  expect(decodeMediaV2Segments(bytes.slice(0, half), video.id)).toEqual([second]);
  expect(decodeMediaV2Segments(bytes.slice(half), video.id)).toEqual([third]);

  await boris.post('/api/ack', { items: [{ sender: anna.key, id: video.id }] });
  expect(parseMediaV2StartResponse((await video.start()).body)).toMatchObject({ delivered: true });
  expect((await video.status()).status).toBe(410);
  // Whoever deletes a video takes it before its end: its sender comes to that end all the same.
  expect((await video.upload(segment(3))).body).toMatchObject({ ok: true, uploaded: [3] });
  expect((await video.finalize(4)).status).toBe(200);
});

it('a video that its sender takes back is gone', async () => {
  await register(boris);
  // Three ways to withdraw, each tried on a video of its own, and each must close every call that
  // could continue it.
  for (const withdraw of [
    (id: string) => anna.post('/api/media-v2/cancel', { protocol: 2, id }),
    (id: string) => anna.post('/api/files/revoke', { ids: [id] }),
    (id: string) => anna.post('/api/personal/revoke', { peer: boris.key, id }),
  ]) {
    const video = newVideo();
    await video.start();
    await video.upload(segment(0));
    expect((await withdraw(video.id)).status).toBe(200);
    const answers = [video.status(), video.start(), video.recover(), video.upload(segment(1)), video.finalize(1)];
    expect((await Promise.all(answers)).map(({ status }) => status)).toEqual([410, 410, 410, 410, 410]);
    // The answer to the first one may have been lost.
    expect((await video.cancel()).body).toEqual({ ok: true, cancelled: true });
  }
});

it('a video of somebody who is blocked is kept for nobody once it is whole', async () => {
  const video = newVideo();
  await register(boris);
  // Anna gets the same answers as for any other video, so they don't tell her that she is blocked.
  await boris.post('/api/blocks', { peer: anna.key, blocked: true });
  await video.start();
  await video.upload(segment(0));
  expect((await video.finalize(1)).body).toEqual({ ok: true, ready: true });
  expect((await video.status()).status).toBe(410);
});

it('takes only what was reserved, and shows it to the two alone', async () => {
  await register(boris);
  const video = newVideo();
  await video.start();
  expect((await video.start({ maxSegments: 5 })).status).toBe(409);
  // Four segments were reserved, so the indexes end at 3. The next one fails by its size: 1100
  // bytes are more than the 1000 reserved.
  expect((await video.upload(segment(4))).status).toBe(400);
  expect((await video.upload(segment(0, 1100))).status).toBe(400);
  // Neither of the refused segments has left anything behind.
  expect((await video.status(anna)).body.segmentCount).toBe(0);
  const stranger = await registeredPerson('eva', server);
  await video.upload(segment(0));
  expect((await video.status(stranger)).status).toBe(404);
  expect((await video.read('segments?segments=0', stranger)).status).toBe(404);
  // The sender may ask for the status, but the segments are for the recipient alone.
  expect((await video.read('segments?segments=0', anna)).status).toBe(404);
});
