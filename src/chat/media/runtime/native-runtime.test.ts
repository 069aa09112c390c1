/*
 * Drives the runtime against a phone module made of mock functions, whose calls can be counted and
 * whose answers each test sets. The runtime is created once and kept, but its operations look the
 * module up at each call, so a change to `module` takes effect at once. Only what the runtime
 * settles at its creation, such as which members its wire has, stays as the first module had it.
 * The tests follow a producer from resuming to its final copy, and a read that is aborted on the
 * way.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { provideNativeModule } from '@/native/find-module.memory';
import type { MediaV2Producer } from '../streaming/native-side';
import { plan } from '../streaming/transfer.fixture';
import { appMediaV2TerminalProducerError } from './native-producer';
import { type MediaV2Runtime, mediaV2Runtime } from './native-runtime';
import { sentName } from './picked-video';

const ID = '1f'.repeat(16);
const { signal } = new AbortController();
const segment = { index: 0, kind: 'init', clearBytes: 1, wireBytes: 17, clearDigest: 'a'.repeat(64), sealedRef: 's' };
/**
 * `actualBytes` has to equal the `bytes` of the copy that `mediaV2Resource` gives below, or no
 * production could finish.
 */
const result = { actualBytes: 1, actualSegments: 2, digest: 'd'.repeat(64) };

/** What the phone's module offers. Each test changes it. */
let module: Record<string, ReturnType<typeof vi.fn>>;
let runtime: MediaV2Runtime;

beforeEach(() => {
  // `mediaV2InstallReceiverKey` has to be there although no test calls it: without it
  // `mediaV2Runtime` gives nothing.
  module = {
    mediaV2InstallReceiverKey: vi.fn(async () => 'key'),
    mediaV2ResumeProducer: vi.fn(async () => ({ producerRef: 'ref', ...plan })),
    mediaV2StartProducer: vi.fn(),
    mediaV2NextProducer: vi.fn(),
    mediaV2AcknowledgeProducer: vi.fn(async () => {}),
    mediaV2Resource: vi.fn(async () => ({ uri: 'file', bytes: 1 })),
    mediaV2DiscardReadBatch: vi.fn(async () => {}),
    mediaV2CancelNetwork: vi.fn(async () => {}),
  };
  provideNativeModule('ZidaZiver', module);
  runtime = mediaV2Runtime()!;
});
afterEach(() => provideNativeModule('ZidaZiver', null));

// Only the last extension is replaced; slashes and line breaks become `_`. A long name is cut to
// 176 characters, which makes 180 with `.mp4`.
test.each([
  ['lake.mov', 'lake.mp4'],
  ['.mov', '.mp4'],
  ['a/b\\c\n.d.avi', 'a_b_c_.d.mp4'],
  ['x'.repeat(300), `${'x'.repeat(176)}.mp4`],
])('%j is sent as %j', (name, sent) => expect(sentName(name)).toBe(sent));

// The reason must be a known whole word, wherever the token stands in the message. The last
// message names a good reason but is longer than 512 characters.
test.each([
  ['RIVU_APP_MEDIA_V2_TERMINAL_V1:next:budget', 'budget'],
  ['It failed: RIVU_APP_MEDIA_V2_TERMINAL_V1:next:codec (at 3)', 'codec'],
  ['RIVU_APP_MEDIA_V2_TERMINAL_V1:next:budgets', undefined],
  [`RIVU_APP_MEDIA_V2_TERMINAL_V1:next:budget ${'x'.repeat(512)}`, undefined],
])('a failure %j ends the video for good: %s', (message, reason) => {
  const code = 'ERR_RIVU_MEDIA_V2_TERMINAL_PRODUCER';
  const failure = appMediaV2TerminalProducerError(Object.assign(new Error(message), { code }));
  expect(failure?.token).toBe(reason && `RIVU_APP_MEDIA_V2_TERMINAL_V1:next:${reason}`);
  // The same text without the code means nothing.
  expect(appMediaV2TerminalProducerError(new Error(message))).toBeUndefined();
});

const take = (producer: MediaV2Producer, transferId = ID) =>
  producer.produce({ transferId, cryptoHandle: 'key', signal });

test('a producer works for its own transfer, tells of each segment once, and ends with the own copy', async () => {
  const { producer } = await runtime.resumeOutgoing({ transferId: ID, signal });
  expect(await producer.inspect(signal)).toEqual(plan);
  // The record had no mode, so it counts as resumed and is bound to `ID`. The refusal comes with
  // the first `next()`, before the module is started.
  await expect(take(producer, '2e'.repeat(16)).next()).rejects.toThrow('Нативный поток относится к другому видео.');

  module.mediaV2NextProducer!.mockResolvedValueOnce({ done: false, ...segment });
  // Some builds give the result bare.
  module.mediaV2NextProducer!.mockResolvedValueOnce({ done: true, ...result });
  const steps = take(producer);
  const { value } = await steps.next();
  // The second call must not reach the module.
  for (let call = 0; call < 2; call++) await (value as { acknowledge(): Promise<void> }).acknowledge();
  expect(module.mediaV2AcknowledgeProducer!.mock.calls).toEqual([['ref', 0, 's']]);
  expect(await steps.next()).toEqual({ done: true, value: result });

  // One byte more than the result tells of, so the copy doesn't count. This time the result comes
  // under `value`, the other form that a step can have.
  module.mediaV2Resource!.mockResolvedValue({ uri: 'file', bytes: 2 });
  module.mediaV2NextProducer!.mockResolvedValueOnce({ done: true, value: result });
  await expect(take(producer).next()).rejects.toThrow('Не удалось сохранить локальную копию отправленного видео.');
});

test('a video that begins anew serves any transfer, also with the operations of an older build', async () => {
  // A restarted video isn't bound to the transfer it was resumed by, which is why another id is
  // accepted below.
  module.mediaV2ResumeProducer!.mockResolvedValue({ producerRef: 'ref', mode: 'restart', ...plan });
  module.mediaV2NextProducer!.mockResolvedValueOnce({ done: false, ...segment });
  // The older name takes over the mock, with the segment queued in it, before the newer name is
  // cleared. The other way round there would be nothing left to take over.
  Object.assign(module, { mediaV2Next: module.mediaV2NextProducer, mediaV2Acknowledge: vi.fn(async () => {}) });
  // An undefined member makes the lookup fall back to the older name.
  module.mediaV2NextProducer = module.mediaV2AcknowledgeProducer = undefined as never;
  const { mode, producer } = await runtime.resumeOutgoing({ transferId: ID, signal });
  const { value } = await take(producer, '2e'.repeat(16)).next();
  await (value as { acknowledge(): Promise<void> }).acknowledge();
  // The older operation takes no `sealedRef`, so just the reference and the index arrive.
  expect([mode, module.mediaV2Acknowledge!.mock.calls]).toEqual(['restart', [['ref', 0]]]);
});

test('segments that come after an abort are let go of', async () => {
  const control = new AbortController();
  module.mediaV2ReadBatch = vi.fn(async () => {
    // Aborting inside the read makes its batch arrive too late, just when it has to be discarded.
    control.abort();
    return { indices: [0], wireBytes: 17, ref: 'batch' };
  });
  const endpoint = { origin: 'https://rivu.test', path: '/', headers: {}, transferId: ID };
  const read = runtime.pairWire.read({ ...endpoint, indices: [0], signal: control.signal });
  await expect(read).rejects.toMatchObject({ name: 'AbortError' });
  // The cancel must name the id under which the read was started, its first argument.
  expect(module.mediaV2CancelNetwork).toHaveBeenCalledWith(module.mediaV2ReadBatch.mock.calls[0]!.at(0));
  expect(module.mediaV2DiscardReadBatch).toHaveBeenCalledWith('batch');
});
