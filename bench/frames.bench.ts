import { hex, unhex } from '@/core/crypto/codecs';
import { encodeFilePartBinary } from '@/core/formats/file-part-batch';
import {
  decodeMediaV2Segments,
  decodeMediaV2SegmentViews,
  encodeMediaV2Segments,
} from '@/net/api/frames/segment-batch';
import { readMediaV2Frame } from '@/net/api/frames/segment-frame';
import { compare } from './compare';

// Each codec against the one conversion that it can't do without: a second copy of the bytes would show.
const id = 'ab'.repeat(16);
const nonce = 'cd'.repeat(24);
const boxes = (count: number, bytes: number) =>
  Array.from({ length: count }, (_, index) => ({
    index,
    nonce,
    ciphertext: hex(new Uint8Array(bytes).fill(index + 7)),
  }));
const segments = boxes(3, 2 ** 20);
const parts = boxes(2, 262_160).map(({ index, ...box }) => ({ part: index, ...box }));
const batch = encodeMediaV2Segments(id, segments);
const views = decodeMediaV2SegmentViews(batch, id);

await compare('3 MiB of segments into a batch, against reading their hex', {
  wanted: 0.8,
  baseline: () => segments.map(({ ciphertext }) => unhex(ciphertext)),
  candidate: () => encodeMediaV2Segments(id, segments),
});

await compare('two file parts into a batch, against reading their hex', {
  wanted: 0.8,
  baseline: () => parts.map(({ ciphertext }) => unhex(ciphertext)),
  candidate: () => encodeFilePartBinary(id, parts),
});

await compare('a batch into segments, against writing their hex', {
  wanted: 0.8,
  baseline: () => views.map(({ ciphertext }) => hex(ciphertext)),
  candidate: () => decodeMediaV2Segments(batch, id),
});

await compare('a batch into views, against one copy of it', {
  wanted: 10,
  baseline: () => batch.slice(),
  candidate: () => decodeMediaV2SegmentViews(batch, id),
});

const chunks = Array.from({ length: 48 }, (_, index) => batch.subarray(index * 65_536, (index + 1) * 65_536));
chunks.push(batch.subarray(48 * 65_536));
const reply = () =>
  new Response(
    new ReadableStream({
      start(stream) {
        for (const chunk of chunks) stream.enqueue(chunk);
        stream.close();
      },
    }),
    { headers: { 'Content-Length': String(batch.length) } },
  );
const indexes = segments.map(({ index }) => index);

await compare('a whole reply, against the platform’s own reading and the hex', {
  wanted: 0.8,
  baseline: async () => {
    const body = new Uint8Array(await reply().arrayBuffer());
    return decodeMediaV2Segments(body, id, indexes);
  },
  candidate: () => readMediaV2Frame(reply(), id, indexes),
});
