import { expect, test } from 'vitest';
import { createSegmentCutter } from './segment-cutter';

function box(type: string, content: number): Uint8Array {
  const bytes = new Uint8Array(8 + content).fill(type.charCodeAt(0));
  new DataView(bytes.buffer).setUint32(0, bytes.length);
  bytes.set(new TextEncoder().encode(type), 4);
  return bytes;
}

test('the head, each fragment and the end become segments, large fragments several', async () => {
  const segments: number[] = [];
  const cutter = createSegmentCutter(async ({ length }) => void segments.push(length));
  const boxes = [box('ftyp', 20), box('moov', 900), box('moof', 92), box('mdat', 1_100_000), box('moof', 92)];
  const video = Buffer.concat([...boxes, box('mdat', 500), box('mfra', 40)]);
  // However the writes are cut: also through the head of a box.
  for (let at = 0; at < video.length; at += 70_001) await cutter.write(video.subarray(at, at + 70_001));
  await cutter.end();
  expect(segments).toEqual([936, 1_048_560, 51_548, 608, 48]);
});

test('a video that breaks off is not taken for a whole one', async () => {
  const cutter = createSegmentCutter(async () => {});
  await cutter.write(box('moof', 92).subarray(0, 50));
  await expect(cutter.end()).rejects.toThrow();
});
