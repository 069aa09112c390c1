/*
 * Sends files from Anna to Boris through a running server, from the header over the parts to the
 * moment they are taken, withdrawn or refused. The server is shared, while the people and their
 * contact are new for each test. newFile only prepares a header; nothing is sent until its start
 * is called, and calling that again asks how far the file has come. The last test has a server of
 * its own, because it moves the clock.
 */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import {
  decodeFilePartBinaryBatchRead,
  decodeFilePartBinaryRead,
  encodeFilePartBinary,
  FILE_PART_BINARY_TYPE,
  supportsFilePartBinary,
} from '@/core/formats/file-part-batch';
import { type RunningServer, startServer } from './start';
import { connect, randomHex, registeredPerson, sendMessage, someBox, type TestPerson } from './testing/test-person';

let server: RunningServer;
let anna: TestPerson;
let boris: TestPerson;
let epoch: string;
beforeAll(async () => {
  server = await startServer({ development: true, log: () => {} });
});
afterAll(() => server.close());
beforeEach(async () => {
  [anna, boris] = await Promise.all([registeredPerson('anna', server), registeredPerson('boris', server)]);
  epoch = await connect(anna, boris);
});

/**
 * Parts hold 262,144 bytes, so this makes three, the last one 5 bytes short.
 */
const BYTES = 3 * 262_144 - 5;
/**
 * Binary reads give byte arrays while someBox gives hex, so the two can be compared only after
 * this.
 */
const hexBox = (box: { nonce: Uint8Array; ciphertext: Uint8Array }) => ({
  nonce: Buffer.from(box.nonce).toString('hex'),
  ciphertext: Buffer.from(box.ciphertext).toString('hex'),
});

function newFile() {
  const file = { id: randomHex(32), recipient: boris.key, pairEpoch: epoch, bytes: BYTES, parts: 3, ...someBox() };
  const address = `sender=${anna.key}&id=${file.id}`;
  return { file, address, start: (changes = {}) => anna.post('/api/files/start', { ...file, ...changes }) };
}

it('a file is announced, read while it still arrives, and gone once it is taken', async () => {
  const { file, address, start } = newFile();
  const parts = [0, 1, 2].map(part => ({ part, ...someBox(262_200) }));
  const started = (await start()).body;
  expect(started).toMatchObject({ uploaded: [], delivered: false, progressiveFile: 1 });
  expect(supportsFilePartBinary(started.filePartBinaryBatch)).toBe(true);
  expect((await anna.post('/api/files/announce', { id: file.id })).body).toEqual({ announced: true });
  const { nonce, ciphertext } = file;
  expect((await boris.get('/api/inbox')).body.items).toMatchObject([{ id: file.id, nonce, ciphertext }]);

  const upload = await anna.request('/api/files/parts', {
    method: 'POST',
    headers: { 'Content-Type': FILE_PART_BINARY_TYPE },
    body: encodeFilePartBinary(file.id, [parts[2]!, parts[0]!]),
  });
  expect(await upload.json()).toEqual({ ok: true, uploaded: [2, 0] });
  const status = async () => (await boris.get(`/api/files/status?${address}&includeParts=1`)).body;
  // progressiveParts counts the parts from the beginning up to the first gap: with 0 and 2 there
  // and 1 missing, it is 1. The uploaded list is sorted here, while the answer to the upload kept
  // the order sent.
  expect(await status()).toMatchObject({ ready: false, progressiveParts: 1, uploaded: [0, 2] });
  // 425 says that the part is still to come, unlike the 410 of a file that is gone.
  expect((await boris.get(`/api/files/part?${address}&part=1&progressive=1`)).status).toBe(425);
  expect((await start()).body.uploaded).toEqual([0, 2]);
  await anna.post('/api/files/part', { id: file.id, ...parts[1] });
  const again = await anna.post('/api/files/parts', { id: file.id, parts: [parts[1], parts[0]] });
  expect(again.body).toEqual({ ok: true, uploaded: [1, 0] });
  expect(await status()).toMatchObject({ ready: true, uploaded: [0, 1, 2] });

  const read = async (path: string, accept = FILE_PART_BINARY_TYPE) => {
    const response = await boris.request(`/api/files/${path}`, { headers: { Accept: accept } });
    expect(response.headers.get('content-type')).toBe(accept);
    return new Uint8Array(await response.arrayBuffer());
  };
  // A single read brings only the box, so the index is taken off before comparing. A read of
  // several names each index and keeps the order asked for.
  const { part: _index, ...second } = parts[1]!;
  expect(hexBox(decodeFilePartBinaryRead(await read(`part?${address}&part=1`), file.id, 1))).toEqual(second);
  const json = await read(`part?${address}&part=1`, 'application/json');
  expect(JSON.parse(Buffer.from(json).toString())).toEqual(second);
  const both = decodeFilePartBinaryBatchRead(await read(`parts?${address}&parts=2,0`), file.id, [2, 0]);
  expect(both.map(part => ({ part: part.part, ...hexBox(part) }))).toEqual([parts[2], parts[0]]);

  // The message itself repeats the header under the id of the file.
  expect((await sendMessage(anna, boris, epoch, { id: file.id, nonce, ciphertext })).answer.status).toBe(200);
  expect((await boris.get('/api/inbox')).body.items).toHaveLength(1);
  await boris.post('/api/ack', { items: [{ sender: anna.key, id: file.id }] });
  // A start is still answered after the file was taken, so a sender who missed that learns from
  // delivered that the empty uploaded list does not call for another upload.
  expect((await start()).body).toMatchObject({ delivered: true, uploaded: [] });
  expect((await boris.get(`/api/files/part?${address}&part=1`)).status).toBe(410);
});

it('a file that is taken back can neither be read nor sent again', async () => {
  for (const withdraw of [
    (id: string) => anna.post('/api/files/revoke', { ids: [id, randomHex(32)] }),
    (id: string) => anna.post('/api/personal/revoke', { peer: boris.key, id }),
  ]) {
    const { file, address, start } = newFile();
    await start();
    // Only part 0 goes up before the withdrawal, so the 410 for part 1 below meets a part that was
    // still awaited.
    await anna.post('/api/files/part', { id: file.id, part: 0, ...someBox() });
    expect((await withdraw(file.id)).status).toBe(200);
    expect((await boris.get(`/api/files/status?${address}`)).status).toBe(410);
    expect((await anna.post('/api/files/part', { id: file.id, part: 1, ...someBox() })).status).toBe(410);
    expect((await start()).status).toBe(410);
  }
});

it('what somebody sends who is blocked is kept for nobody, and they do not notice', async () => {
  const { file, address, start } = newFile();
  await boris.post('/api/blocks', { peer: anna.key, blocked: true });
  await start();
  expect((await anna.post('/api/files/announce', { id: file.id })).status).toBe(200);
  expect((await anna.post('/api/files/part', { id: file.id, part: 0, ...someBox() })).status).toBe(200);
  const message = { ...file, kind: 'message', contentType: 'attachment' };
  expect((await anna.post('/api/envelope', message)).status).toBe(200);
  // The block is lifted before looking, so the 410 shows that nothing was kept, not that a block
  // hides it.
  await boris.post('/api/blocks', { peer: anna.key, blocked: false });
  expect((await boris.get(`/api/files/status?${address}`)).status).toBe(410);
});

it('takes only what was declared', async () => {
  const { file, start } = newFile();
  // One byte over 20 MiB, hence 81 parts. As a plain file it is too large, as a video it is
  // accepted.
  const large = 20_971_521;
  const parts = Math.ceil(large / 262_144);
  expect((await start({ bytes: large, parts })).status).toBe(413);
  expect((await start({ bytes: large, parts, mediaKind: 'video', id: randomHex(32) })).status).toBe(200);
  expect((await start({ parts: 4 })).status).toBe(400);
  // The id now stands for an empty file of one part, so the usual header conflicts with it and
  // gets 409. Of the two parts tried next, one lies beyond that only part and the other is far too
  // large for it.
  expect((await start({ bytes: 0, parts: 1 })).status).toBe(200);
  expect((await start()).status).toBe(409);
  for (const [part, sealed] of [
    [1, 40],
    [0, 349_900],
  ] as const) {
    expect((await anna.post('/api/files/part', { id: file.id, part, ...someBox(sealed) })).status).toBe(400);
  }
  const damaged = encodeFilePartBinary(file.id, [{ part: 0, ...someBox() }]).slice(0, -1);
  const headers = { 'Content-Type': FILE_PART_BINARY_TYPE };
  expect((await anna.request('/api/files/parts', { method: 'POST', headers, body: damaged })).status).toBe(400);
});

it('stays as long as its message, however late that comes', async () => {
  vi.useFakeTimers({ toFake: ['setInterval'] });
  let time = Date.now();
  const slow = await startServer({ development: true, now: () => time, log: () => {} });
  const [zoya, leo] = await Promise.all([registeredPerson('zoya', slow), registeredPerson('leo', slow)]);
  const pairEpoch = await connect(zoya, leo);
  const file = { id: randomHex(32), recipient: leo.key, pairEpoch, bytes: 5, parts: 1, ...someBox() };
  const pass = (days: number) => {
    time += days * 86_400_000;
    // Fires each waiting interval once, whatever its length, after the clock has moved.
    vi.runOnlyPendingTimers();
  };
  await zoya.post('/api/files/start', file);
  pass(29);
  // This second start, on day 29, and the message after it have to carry the file on. At the last
  // check 58 days have gone by since the first start, and it must still be ready.
  await zoya.post('/api/files/start', file);
  await zoya.post('/api/files/part', { id: file.id, part: 0, ...someBox() });
  await sendMessage(zoya, leo, pairEpoch, file);
  pass(29);
  expect((await leo.get('/api/inbox')).body.items).toHaveLength(1);
  expect((await leo.get(`/api/files/status?sender=${zoya.key}&id=${file.id}`)).body.ready).toBe(true);
  vi.useRealTimers();
  await slow.close();
});
