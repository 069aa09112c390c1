/*
 * Checks how the client reads file parts and video segments that come as binary frames. The test
 * server is given prepared answers, the client's readers ask for them, and the number of requests
 * shows what happened after a bad one. Three outcomes are kept apart: a single part can be asked
 * for again as JSON, a broken connection is retried, and a damaged frame is refused at once.
 */
import { expect, test, vi } from 'vitest';
import { encodeFilePartBinary } from '@/core/formats/file-part-batch';
import { type Answer, replies } from '@/net/test-server/faulty-server';
import { quickenTime } from '@/net/test-server/quick-time';
import { signedInClient } from '@/net/test-server/signed-in-client';
import { readFilePartFrame } from './file-part-frame';
import { encodeMediaV2Segments } from './segment-batch';

const sender = 'a'.repeat(64);
const id = 'b'.repeat(32);
const box = { nonce: '1'.repeat(48), ciphertext: '2'.repeat(600) };
const part = encodeFilePartBinary(id, [{ part: 3, ...box }]);
const segment = encodeMediaV2Segments(id, [{ index: 3, ...box }]);

const given = signedInClient();

/** In two pieces, so that they have to be put together. */
const sends =
  (type: string, body: Uint8Array, headers: Record<string, string> = {}): Answer =>
  response => {
    // Without a `Content-Length` among the headers, Node sends the body in chunks, and the client
    // can't know its length beforehand.
    response.writeHead(200, { 'Content-Type': `application/vnd.rivu.${type}-v1`, ...headers });
    response.write(body.subarray(0, 40));
    setImmediate(() => response.end(body.subarray(40)));
  };
const lengthOf = (body: Uint8Array) => ({ 'Content-Length': String(body.length) });

/**
 * The readers are functions, so `given.client` is looked up when a test calls them and not while
 * the file loads.
 */
const readPart = () => given.client.filePart(sender, id, 3);
const readParts = () => given.client.fileParts(sender, id, [3]);
const readSegments = () => given.client.mediaV2Segments(sender, id, [3]);
const DAMAGED_PART = 'Повреждённый фрагмент файла.';
const DAMAGED_VIDEO = 'Повреждённый фрагмент видео.';

// Segments are also read without a declared length. Parts are not: a table below refuses several
// of them, while a single one is asked for again.
test.each([
  ['a part', readPart, sends('file-parts', part, lengthOf(part)), box],
  ['parts', readParts, sends('file-parts', part, lengthOf(part)), [{ part: 3, ...box }]],
  ['segments', readSegments, sends('media-v2-segments', segment, lengthOf(segment)), [{ index: 3, ...box }]],
  ['segments of unknown length', readSegments, sends('media-v2-segments', segment), [{ index: 3, ...box }]],
])('%s', async (_name, read, answer, content) => {
  given.server.answer(answer);
  expect(await read()).toEqual(content);
});

test.each<[string, Record<string, string>]>([
  ['a part of unknown length', {}],
  ['a compressed part', { ...lengthOf(part), 'Content-Encoding': 'br' }],
])('%s is asked for as JSON', async (_name, headers) => {
  // The first answer is a sound frame that the client can't use because of its headers; the second
  // is the JSON it must then ask for. For a compressed body, `Content-Length` counts the
  // compressed bytes and doesn't tell the size of the frame.
  given.server.answer(sends('file-parts', part, headers), replies(box));
  expect(await readPart()).toEqual(box);
  expect(given.server.requests).toHaveLength(2);
});

test('a connection that breaks in the middle is worth another try', async () => {
  quickenTime(30);
  // The header promises the whole segment, but the connection is destroyed once 40 bytes are
  // written. The client sees a body cut short, which is no proof of damage.
  const breaks: Answer = response => {
    response.writeHead(200, { 'Content-Type': 'application/vnd.rivu.media-v2-segments-v1', ...lengthOf(segment) });
    response.write(segment.subarray(0, 40), () => response.destroy());
  };
  given.server.answer(breaks, sends('media-v2-segments', segment, lengthOf(segment)));
  expect(await readSegments()).toEqual([{ index: 3, ...box }]);
});

/**
 * A well-formed frame with the right part number and content; only the file's id differs from the
 * one asked for.
 */
const foreign = encodeFilePartBinary('c'.repeat(32), [{ part: 3, ...box }]);
// JSON in place of a frame is refused for lists of parts and for segments, unlike for a single
// part. The last row sends 4,194,305 zero bytes without declaring a length.
test.each([
  ['another file’s part', readPart, sends('file-parts', foreign, lengthOf(foreign)), DAMAGED_PART],
  ['parts of unknown length', readParts, sends('file-parts', part), DAMAGED_PART],
  ['parts as JSON', readParts, replies([{ part: 3, ...box }]), DAMAGED_PART],
  ['a part too long', readPart, sends('file-parts', part, { 'Content-Length': '355057' }), DAMAGED_PART],
  ['a segment too short', readSegments, sends('media-v2-segments', segment, { 'Content-Length': '71' }), DAMAGED_VIDEO],
  ['a segment as JSON', readSegments, replies([{ index: 3, ...box }]), DAMAGED_VIDEO],
  ['endless segments', readSegments, sends('media-v2-segments', new Uint8Array(2 ** 22 + 1)), DAMAGED_VIDEO],
])('%s: refused at once, and not asked for again', async (_name, read, answer, failure) => {
  given.server.answer(answer);
  await expect(read()).rejects.toThrow(failure);
  // One request proves that there was neither a retry nor a second attempt as JSON.
  expect(given.server.requests).toHaveLength(1);
});

test('a reader that watches the progress needs no end of the connection', async () => {
  // The stream delivers the whole part but is never closed. The reader has to stop once it has the
  // bytes that `Content-Length` declares; one that waited for the end would hang here.
  const body = new ReadableStream({ start: stream => stream.enqueue(part) });
  const response = new Response(body, { headers: lengthOf(part) });
  const progress = vi.fn();
  expect(await readFilePartFrame(response, id, 3, false, undefined, progress)).toEqual(box);
  // The last report equals the length of the whole frame, not just that of the ciphertext.
  expect(progress).toHaveBeenLastCalledWith(part.length);
});
