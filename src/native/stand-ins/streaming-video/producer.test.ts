import { expect, test, vi } from 'vitest';
import { files } from '@/platform/files';
import type { StreamedVideoPlan } from '../../streaming-video';
import type { EncoderThread } from './encoder-thread';
import { createProducer } from './producer';
import { finishedCopy, openSegmentStore } from './segment-store';
import type { TransferKey } from './transfer-keys';

const plan = { reservedBytes: 100, maxSegments: 5 } as StreamedVideoPlan;
const key: TransferKey = { transferId: '1f'.repeat(16), key: new Uint8Array(32), side: 'sender' };

/** Makes three segments of one byte each. */
const newEncoder = (): EncoderThread => ({
  plan,
  async run(take) {
    for (let index = 0; index < 3; index++) await take(new Uint8Array([index]));
    return true;
  },
  pause() {},
  close() {},
});

test('a video that fills the disk is sent on once there is room', async () => {
  const store = await openSegmentStore(`${files.documents}video/`);
  const producer = createProducer(plan, store, newEncoder(), undefined, async () => {});
  const next = () => producer.next(String);
  producer.start(key);
  expect(await next()).toMatchObject({ index: 0 });
  const write = vi.spyOn(files, 'write').mockRejectedValue(new Error('No space left on device'));
  await vi.waitFor(() => expect(next()).rejects.toThrow('No space left'));
  producer.pause();

  write.mockRestore();
  producer.start(key);
  const steps = [await next(), await next(), await next(), await next()];
  expect(steps).toMatchObject([{ index: 0 }, { index: 1 }, { index: 2 }, { done: true, value: { actualBytes: 3 } }]);
});

test('a finished copy that a killed run has left empty is written anew', async () => {
  const store = await openSegmentStore(`${files.documents}other/`);
  const producer = createProducer(plan, store, newEncoder(), undefined, async () => {});
  producer.start(key);
  for (let index = 0; index < 3; index++) await producer.next(String);
  const copy = finishedCopy('send', key.transferId, (await vi.waitFor(producer.result)).digest);
  await files.write(copy, new Uint8Array());
  expect(await producer.next(String)).toMatchObject({ done: true });
  expect(await files.read(copy)).toEqual(new Uint8Array([0, 1, 2]));
});
