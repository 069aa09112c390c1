/*
 * Checks the parsers of streamed video replies by example: a sound reply must come back equal to
 * itself, and the same reply with one field changed must be refused. The samples build on one
 * another, `final` on `open` and `stateless` on `started`, so an edit to one reaches the rows that
 * use the other.
 */
import { expect, test } from 'vitest';
import {
  parseMediaV2OkResponse,
  parseMediaV2Protocol,
  parseMediaV2StartResponse,
  parseMediaV2Status,
  parseMediaV2UploadResponse,
} from './media-v2-records';

const segmentBatch = {
  v: 2,
  format: 'rivu-media-v2-segments-v1',
  maxSegments: 8,
  maxBodyBytes: 4_194_304,
  maxSegmentBytes: 1_048_576,
};
const protocol = { protocol: 2, segmentBatch, maxSourceBytes: 2_147_483_648, maxStoredBytes: 104_857_600 };
const started = { protocol: 2, delivered: false, state: 'open', segmentBatch, uploaded: [0, 5] };
const uploaded = { ok: true, uploaded: [3], contiguousSegments: 9, segmentCount: 1 };
const open = {
  protocol: 2,
  state: 'open',
  ready: false,
  sourceBytes: 10,
  reservedBytes: 1000,
  maxSegments: 4,
  contiguousSegments: 1,
  segmentCount: 2,
  wireBytes: 100,
  available: [0, 3],
  more: false,
  segmentBatch,
};
const box = { nonce: 'a'.repeat(48), ciphertext: 'b'.repeat(32) };
const final = { ...open, state: 'final', ready: true, actualBytes: 90, actualSegments: 2, final: box };
const { state: _, ...stateless } = started;

// Several changes go one past an edge. With 1000 reserved bytes and 4 segments `wireBytes` may
// reach 1000 + 4 * 128 = 1512, so 1513 fails. Sizes of 16 and 84 add up to the 100 wire bytes,
// while 16 and 85 make 101.
test.each<[(value: unknown) => unknown, object, object[]]>([
  [parseMediaV2Protocol, protocol, [{ segmentBatch: { ...segmentBatch, maxSegments: 16 } }, { maxStoredBytes: 1 }]],
  [parseMediaV2StartResponse, started, [{ uploaded: [5, 5] }, { uploaded: [4096] }, { state: 'new' }, { more: 1 }]],
  [parseMediaV2StartResponse, { ...stateless, delivered: true, uploaded: [] }, [{ uploaded: [1] }, { state: 'open' }]],
  [parseMediaV2UploadResponse, uploaded, [{ uploaded: [] }, { segmentCount: 0 }, { ok: 1 }]],
  [parseMediaV2OkResponse, { ok: true }, [{ ready: true }, { ok: false }]],
  [
    parseMediaV2Status,
    open,
    [
      { ready: true },
      { actualBytes: 5 },
      { contiguousSegments: 3 },
      { available: [4] },
      { wireBytes: 1000 + 4 * 128 + 1 },
    ],
  ],
  [parseMediaV2Status, final, [{ ready: false }, { actualBytes: 1001 }, { final: { ...box, nonce: '' } }]],
  [
    parseMediaV2Status,
    { ...open, segmentWireBytes: [16, 84] },
    [{ segmentWireBytes: [16] }, { segmentWireBytes: [16, 85] }],
  ],
])('%o: %j passes as it is, and with no change', (parse, reply, changes) => {
  expect(parse(reply)).toEqual(reply);
  // The pattern wants a Russian sentence with a full stop, so an accidental TypeError inside a
  // parser doesn't pass for a refusal.
  for (const change of changes) expect(() => parse({ ...reply, ...change })).toThrow(/^[А-Я].*\.$/);
});

test('a final state names its header', () => {
  const { final: _, ...headless } = final;
  expect(() => parseMediaV2Status(headless)).toThrow('Неверный статус потоковой передачи видео.');
});
