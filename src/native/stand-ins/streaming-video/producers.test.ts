import { expect, test, vi } from 'vitest';
import type { ProducerOptions, StreamedVideoPlan } from '../../streaming-video';

const [OLD, NEXT] = ['1f'.repeat(16), '2e'.repeat(16)];
const plan = { sourceBytes: 9, reservedBytes: 1000, maxSegments: 5 } as StreamedVideoPlan;

vi.mock('./encoder-thread', () => ({
  startEncoder: async () => ({ plan, run: () => new Promise(() => {}), pause() {}, close() {} }),
}));
const sources = new Map<string, Blob>();
let copying: Promise<boolean> | undefined;
vi.mock('./kept-source', () => ({
  async keepSource(name: string) {
    const isKept = (await copying) ?? true;
    if (isKept) sources.set(name, new Blob(['the film']));
    return isKept;
  },
  keptSource: async (name: string) => sources.get(name) ?? null,
  dropSource: async (name: string) => void sources.delete(name),
}));

const allowLeaving = vi.fn();
vi.mock('@/platform/app-leaving', () => ({ askBeforeLeaving: () => allowLeaving }));

/** The page as it is after a reload: only the disk is as it was. */
async function reload() {
  const { files } = await import('@/platform/files.memory');
  const held = new Map(files.held);
  vi.resetModules();
  const fresh = await import('@/platform/files.memory');
  for (const [uri, { content }] of held) await fresh.files.write(uri, content);
  return import('./producers');
}

test('a video that goes as a file is never found by the key of another', async () => {
  const { openProducer, beginProducer, fragmentOf, expectTransfer, resumeProducer } = await reload();
  const { producerRef } = await openProducer({ url: 'blob:', release() {} }, {} as ProducerOptions);
  beginProducer(producerRef);
  void fragmentOf(producerRef, 0);
  await expectTransfer(OLD);
  await expect(resumeProducer(OLD)).rejects.toThrow('больше не хранится');
  expect(sources.size).toBe(0);
});

test.each([
  ['a later one would find the video', true],
  ['the video is done with, where there is no room for a copy', false],
])('whoever leaves the page is asked until %s', async (_, isKept) => {
  let endCopy = (_isKept: boolean) => {};
  copying = new Promise(resolve => (endCopy = resolve));
  allowLeaving.mockClear();
  const { openProducer, dropProducer } = await reload();
  const { producerRef } = await openProducer({ url: 'blob:', release() {} }, {} as ProducerOptions);
  expect(allowLeaving).not.toHaveBeenCalled();
  endCopy(isKept);
  await new Promise(setImmediate);
  expect(allowLeaving).toHaveBeenCalledTimes(isKept ? 1 : 0);
  await dropProducer(producerRef, false);
  expect(allowLeaving).toHaveBeenCalled();
  copying = undefined;
});

test.each([
  ['goes with its old message while that alone can ask for it', false],
  ['outlives its old message once the new one is sent', true],
])('a video that begins anew %s', async (_, isSent) => {
  const first = await reload();
  const { producerRef } = await first.openProducer({ url: 'blob:', release() {} }, {} as ProducerOptions);
  first.beginProducer(producerRef);
  await first.expectTransfer(OLD);

  const second = await reload();
  expect(await second.resumeProducer(OLD)).toMatchObject({ mode: 'restart' });
  second.beginProducer(producerRef);
  await second.expectTransfer(NEXT);
  // The new message could not be stored: the same page tries again, and then a later one.
  expect(await second.resumeProducer(OLD)).toMatchObject({ mode: 'restart' });
  const third = await reload();
  expect(await third.resumeProducer(OLD)).toMatchObject({ mode: 'restart' });
  third.beginProducer(producerRef);
  await third.expectTransfer(NEXT);

  if (isSent) {
    const { holdSenderKey } = await import('./transfer-keys');
    await third.startProducer(producerRef, NEXT, await holdSenderKey(NEXT, 'ab'.repeat(32)));
  }
  await third.removeSent(OLD);
  expect(sources.size).toBe(isSent ? 1 : 0);
  if (isSent) expect(await third.resumeProducer(NEXT)).toMatchObject({ producerRef });
  await third.removeSent(NEXT);
  await expect(third.resumeProducer(NEXT)).rejects.toThrow('больше не хранится');
  expect(sources.size).toBe(0);
});
