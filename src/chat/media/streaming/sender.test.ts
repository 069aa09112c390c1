/*
 * Runs `sendMediaV2` against a fake relay and a made-up producer under fake time, so that twenty
 * seconds without a network needn't really pass. The tests set how the relay or the producer
 * behaves, then read three records: the relay's uploads and calls, `told` with what the producer
 * heard, and `keys.released` with the flag given at the release, where true means that the key is
 * kept for another attempt.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { MediaV2TerminalProducerError } from './failures';
import { sendMediaV2 } from './sender';
import { after, createRelay, sending, settled, video } from './transfer.fixture';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const networkFailure = () => Promise.reject(new Error('RIVU_APP_MEDIA_V2_UPLOAD_V1:network'));
/**
 * The end is left out: `rest(0, 12)` gives 0 to 11.
 */
const rest = (from: number, end: number) => Array.from({ length: end - from }, (_, place) => from + place);

test('a video is uploaded while it is still being encoded', async () => {
  const relay = createRelay();
  const { producer, told, result } = video(Array(12).fill(100_000), 1000);
  const steps: string[] = [];
  const note = (step: string) => () => void steps.push(step);
  const { options, keys } = sending(relay, producer, {
    onOpen: note('open'),
    onPublished: note('published'),
    onFinalPrepared: note('prepared'),
    onFinalized: note('finalized'),
    onProgress({ phase, producedSegments, uploadedSegments }) {
      // Only two of the twelve segments are encoded when two have arrived, so uploading doesn't
      // wait for the end.
      if (phase === 'uploading' && uploadedSegments === 2) steps.push(`2 there, ${producedSegments} encoded`);
      throw new Error('a broken screen');
    },
  });
  expect(await settled(sendMediaV2(options))).toEqual({ delivered: false, ...result });
  expect(steps).toEqual(['open', 'published', '2 there, 2 encoded', 'prepared', 'finalized']);
  // Two that can be played, then whatever comes within a little more than one step.
  expect(relay.uploads.slice(0, 3)).toEqual([
    [0, 1],
    [2, 3],
    [4, 5],
  ]);
  expect(told).toEqual([...rest(0, 12).map(String), 'release']);
  expect(keys.released).toEqual([false]);
});

test('twenty seconds without a network, and no segment is sent twice', async () => {
  const relay = createRelay();
  const { producer, result } = video(Array(6).fill(100_000), 10);
  const start = Date.now();
  relay.onUpload = async indices => {
    if (Date.now() - start > 20_000) return;
    // The server got these before the connection broke.
    if (indices[0] === 0) for (const index of indices) relay.held.set(index, 100_016);
    // The first upload fails as well, though its segments were held. The sender has to ask what
    // arrived, hence `recover` below and only one upload with segment 0.
    await networkFailure();
  };
  expect(await settled(sendMediaV2(sending(relay, producer).options))).toEqual({ delivered: false, ...result });
  expect(relay.uploads.filter(indices => indices.includes(0))).toHaveLength(1);
  expect(relay.calls).toContain('recover');
  expect(relay.contiguous()).toBe(6);
});

test('a slow connection gets smaller uploads', async () => {
  const relay = createRelay();
  relay.onUpload = async () => after(13_000);
  await settled(sendMediaV2(sending(relay, video(Array(14).fill(600_000), 1).producer).options));
  // Two segments went first, then three, which are 1,800,000 clear bytes. The third upload is left
  // open; from the fourth on each holds one.
  expect(relay.uploads[1]).toEqual([2, 3, 4]);
  expect(relay.uploads.slice(3).every(indices => indices.length === 1)).toBe(true);
  expect(relay.contiguous()).toBe(14);
});

test('what failed goes on later with the same header, and skips what the server has', async () => {
  const relay = createRelay();
  const { producer, told } = video(Array(6).fill(1000));
  const { options, keys } = sending(relay, producer);
  relay.onUpload = async indices => {
    if (indices.includes(2)) await networkFailure();
  };
  await expect(settled(sendMediaV2(options))).rejects.toThrow('network');
  // The upload with segment 2 failed, so the producer hears of 0 and 1 alone and is paused, not
  // cancelled.
  expect(told).toEqual(['0', '1', 'pause']);
  expect(keys.released).toEqual([true]);
  const { header } = relay;

  relay.onUpload = async () => {};
  // Emptied, so that the list shows only the second attempt: four segments in one upload, without
  // 0 and 1.
  relay.uploads = [];
  await settled(sendMediaV2(options));
  expect(relay.header).toBe(header);
  expect(relay.uploads).toEqual([[2, 3, 4, 5]]);
  expect(relay.calls).not.toContain('cancel');
});

test.each(['final', 'delivered'] as const)('nothing is encoded for a video that is %s', async state => {
  const relay = createRelay();
  relay.state = state;
  const { producer, told } = video([1, 1]);
  const { options, keys } = sending(relay, producer);
  const expected = state === 'final' ? { delivered: false, remoteFinal: true } : { delivered: true };
  expect(await settled(sendMediaV2(options))).toEqual(expected);
  // An empty `told` means that not even a release reached the producer, since no production was
  // begun.
  expect([told, relay.uploads, keys.released]).toEqual([[], [], [false]]);
});

test('a cancelled video ends on the server, too', async () => {
  const relay = createRelay();
  const control = new AbortController();
  const { producer, told } = video(Array(20).fill(1000), 500);
  relay.onUpload = async () => after(2000);
  const { options, keys } = sending(relay, producer, { signal: control.signal });
  const result = sendMediaV2(options);
  setTimeout(() => control.abort(), 5000);
  await expect(settled(result)).rejects.toMatchObject({ name: 'AbortError', message: 'Отправка отменена.' });
  expect(relay.calls).toEqual(['start', 'cancel']);
  // An upload of 2000 ms can outlast the time that a failed send waits for it, so the producer may
  // hear of the end only after the promise has rejected.
  await vi.advanceTimersByTimeAsync(5000);
  expect(told.slice(-2)).toEqual(['pause', 'cancel']);
  expect(keys.released).toEqual([false]);
});

test.each([
  [true, ['pause', 'cancel'], false],
  [false, ['pause'], true],
])('a producer that gave up ends the transfer, if the server hears of it: %s', async (isHeard, end, isKept) => {
  const relay = createRelay();
  // This cancel never settles, so only the sender's time limit ends the wait. The producer is then
  // just paused and the key kept.
  if (!isHeard) relay.sender.cancel = () => new Promise(() => {});
  const { producer, told } = video([1]);
  const failure = new MediaV2TerminalProducerError('encode');
  producer.produce = async function* () {
    yield* [];
    throw failure;
  };
  const { options, keys } = sending(relay, producer);
  await expect(settled(sendMediaV2(options))).rejects.toBe(failure);
  expect(told).toEqual(end);
  expect(keys.released).toEqual([isKept]);
});

test('the server forgets a video that was taken before its end was confirmed', async () => {
  const relay = createRelay();
  const onFinalized = vi.fn();
  // The relay has taken the video, but its reply is lost on each try. The sender learns of the
  // delivery by sending its start again.
  relay.onFinalize = async () => {
    relay.state = 'delivered';
    throw new Error('lost');
  };
  const { options } = sending(relay, video([1, 1, 1]).producer, { onFinalized });
  expect(await settled(sendMediaV2(options))).toEqual({ delivered: true });
  expect(onFinalized).toHaveBeenCalledOnce();
});

// Each row breaks one limit: a lone segment, too little to play; one of 2,000,000 bytes; 301
// segments; and 100 times 1,048,560, which makes 104,856,000 bytes, more than the reserve.
test.each([
  [[1000], 'Видео не содержит воспроизводимого сегмента.'],
  [[1, 2_000_000], 'Повреждён сегмент потокового видео.'],
  [Array(301).fill(1), 'Видео превысило число сегментов передачи.'],
  [Array(100).fill(1_048_560), 'Видео превысило зарезервированный размер.'],
])('a video that breaks its plan is refused', async (sizes, message) => {
  await expect(settled(sendMediaV2(sending(createRelay(), video(sizes).producer).options))).rejects.toThrow(message);
});
