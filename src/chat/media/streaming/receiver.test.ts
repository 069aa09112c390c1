/*
 * Runs the receiver against a relay and a device from the fixture, on fake timers, so that waits
 * of a minute cost no real time. Most tests first let the sender finish, then bend one thing, such
 * as the speed of reads, the stream or what the device answers. They look at which segments were
 * asked for, what was stored, and whether the key handle and the batches were given back.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { receiveMediaV2 } from './receiver';
import { sendMediaV2 } from './sender';
import { after, anna, createRelay, type Relay, receiving, sending, settled, video } from './transfer.fixture';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * The end is left out: `rest(2, 8)` gives 2 to 7.
 */
const rest = (from: number, end: number) => Array.from({ length: end - from }, (_, place) => from + place);

/** Everything is on the server already. */
async function sent(sizes: readonly number[]): Promise<Relay> {
  const relay = createRelay();
  await settled(sendMediaV2(sending(relay, video(sizes).producer).options));
  return relay;
}

test('a video can be played while it is still being sent, and is whole in the end', async () => {
  const relay = createRelay();
  const { producer, result } = video(Array(12).fill(100_000), 2000);
  const sender = sendMediaV2(sending(relay, producer).options);
  await vi.advanceTimersByTimeAsync(100);
  const phases = new Set<string>();
  // Notes how many segments the relay holds at that moment: 2 of 12 shows that playing began long
  // before the end.
  const onPlayable = vi.fn(() => phases.add(`playable with ${relay.held.size} there`));
  const { options, keys } = receiving(relay, { onPlayable, onProgress: ({ phase }) => void phases.add(phase) });
  const received = await settled(receiveMediaV2(options()));
  expect(received).toMatchObject({ localUri: 'file', actualBytes: result.actualBytes, digest: result.digest });
  // The set keeps each phase once, in the order of its first report.
  expect([...phases]).toEqual(['awaiting', 'receiving', 'playable', 'playable with 2 there', 'verifying', 'ready']);
  expect(onPlayable).toHaveBeenCalledOnce();
  expect([keys.released, relay.batches.size]).toEqual([[false], 0]);

  // Four calls, two requests: the first fails and is forgotten, the two side by side share the
  // second, and the last one gets its success.
  relay.receiver.acknowledge = vi.fn().mockRejectedValueOnce(new Error('lost')).mockResolvedValue({ ok: true });
  await expect(received.acknowledge()).rejects.toThrow('lost');
  await Promise.all([received.acknowledge(), received.acknowledge()]);
  await received.acknowledge();
  expect(relay.receiver.acknowledge).toHaveBeenCalledTimes(2);
  await sender;
});

test('a video that stops coming waits, and goes on with what is stored', async () => {
  const relay = createRelay();
  const { producer } = video(Array(8).fill(1000), 100);
  // Segments 0 and 1 go up at once, later ones only after a minute. That is past the idle limit of
  // 10 seconds, so the receiver gives up with two.
  relay.onUpload = async ([first]) => {
    if (first! > 1) await after(60_000);
  };
  const sender = sendMediaV2(sending(relay, producer).options);
  await vi.advanceTimersByTimeAsync(100);
  const { options, keys } = receiving(relay, { openIdleMs: 10_000 });
  await expect(settled(receiveMediaV2(options()))).rejects.toMatchObject({ segmentCount: 2 });
  expect(keys.released).toEqual([true]);
  await settled(sender);
  relay.reads = [];
  await settled(receiveMediaV2(options()));
  // Nothing stored is fetched twice: 0 and 1 came with the first attempt.
  expect(relay.reads.flat()).toEqual(rest(2, 8));
});

test('reads run side by side, in the order of the video, and the first one is short', async () => {
  const relay = await sent(Array(30).fill(400_000));
  let running = 0;
  let most = 0;
  relay.onRead = async ([first]) => {
    most = Math.max(most, ++running);
    // Reads that start at an even index take ten times as long, so a later read can finish first.
    // The order of `stored` shows that segments are still accepted by index.
    await after(first! % 2 ? 100 : 1000);
    running--;
  };
  const { options, stored } = receiving(relay);
  await settled(receiveMediaV2(options()));
  expect(relay.reads[0]).toEqual([0, 1]);
  expect(Math.max(...relay.reads.map(({ length }) => length))).toBe(8);
  expect(most).toBe(2);
  expect([...stored.keys()]).toEqual(rest(0, 30));
});

test('on a connection that is too slow for large reads, small ones still arrive', async () => {
  const relay = await sent(Array(20).fill(500_000));
  // Ten seconds a segment: a read of 8 would take 80 seconds, one of 2 takes 20.
  relay.onRead = async indices => after(indices.length * 10_000);
  await settled(receiveMediaV2(receiving(relay).options()));
  expect(relay.reads.slice(-5).map(({ length }) => length)).toEqual([2, 2, 2, 2, 2]);
  expect(relay.batches.size).toBe(0);
});

/** Gives the rest of the video as one stream, a segment at a time. */
function offerStream(relay: Relay, step: (index: number) => Promise<void>): number[] {
  // Filled while the receiver runs, so it tells something only afterwards.
  const begun: number[] = [];
  relay.receiver.download = async function* ({ from, end, onActivity }) {
    begun.push(from);
    for (let index = from; index < end; index++) {
      await step(index);
      onActivity?.();
      yield relay.batchOf([index]);
    }
  };
  return begun;
}

// The last two columns are where streams began and how many segments came in batches. Slow: three
// arrive by stream, which leaves 27 of 30. Stuck: 0 to 3 arrive before the stall at 4, which
// leaves 26. Broken once: a second stream takes over at 5, so no batch is read.
test.each<[string, (index: number) => Promise<void>, number[], number]>([
  ['good', async () => after(100), [0], 0],
  ['slow', async () => after(2000), [0], 27],
  ['stuck', async index => after(index === 4 ? 100_000 : 100), [0], 26],
  ['broken once', async index => (index === 5 && !broken++ ? Promise.reject(new Error('lost')) : undefined), [0, 5], 0],
  ['always broken', async () => Promise.reject(new Error('lost')), [0], 30],
])('a finished video comes as one stream, and the rest in batches where that is %s', async (_, step, begun, read) => {
  broken = 0;
  const relay = await sent(Array(30).fill(900_000));
  const streams = offerStream(relay, step);
  const { options, stored } = receiving(relay);
  await settled(receiveMediaV2(options()));
  expect(stored.size).toBe(30);
  expect(streams).toEqual(begun);
  expect(relay.reads.flat()).toHaveLength(read);
});
/**
 * Declared below the table that uses it, which works because the steps run only with the tests.
 */
let broken = 0;

test('whoever cancels keeps what is stored, and leaves nothing held', async () => {
  const relay = await sent(Array(30).fill(400_000));
  relay.onRead = async () => after(1000);
  const control = new AbortController();
  const { options, keys, stored } = receiving(relay, { signal: control.signal });
  const result = receiveMediaV2(options());
  setTimeout(() => control.abort(), 2500);
  await expect(settled(result)).rejects.toMatchObject({ name: 'AbortError', message: 'Отправка отменена.' });
  // Gives reads that were still running time to deliver, so that the checks below also cover
  // batches that come too late.
  await vi.advanceTimersByTimeAsync(5000);
  expect(keys.released).toEqual([true]);
  expect(stored.size).toBeGreaterThan(2);
  expect(relay.batches.size).toBe(0);
});

test.each<[string, (relay: Relay, device: ReturnType<typeof receiving>) => void]>([
  [
    'Повреждён пакет сегментов видео.',
    ({ receiver, batchOf }) => {
      receiver.read = async () => batchOf([1, 0]);
    },
  ],
  [
    'Повреждён поток сегментов видео.',
    ({ receiver, batchOf }) => {
      receiver.download = async function* () {
        yield batchOf([0, 1, 2, 0]);
      };
    },
  ],
  ['Итог не совпадает с полученным видео.', ({ end }) => void end!.actualBytes++],
  [
    'Проверка видео не прошла.',
    (_, { native }) => {
      // The size is right, 3 × 1000 bytes, so it is the digest that gets refused.
      native.finalize = async () => ({ localUri: 'file', actualBytes: 3000, digest: 'a'.repeat(64) });
    },
  ],
  [
    'Недостаточно места',
    (_, { native }) => {
      native.accept = async () => Promise.reject(new Error('Недостаточно места'));
    },
  ],
])('a video that is not what was sent is refused: %s', async (message, change) => {
  const relay = await sent([1000, 1000, 1000]);
  const device = receiving(relay);
  change(relay, device);
  await expect(settled(receiveMediaV2(device.options()))).rejects.toThrow(message);
  // A receive that fails releases its handle with `true`; one that succeeds does so with `false`,
  // as in the first test.
  expect([device.keys.released, relay.batches.size]).toEqual([[true], 0] satisfies [boolean[], number]);
});

test('a header of another chat is refused before anything is asked of the server', async () => {
  const relay = await sent([1, 1]);
  const elsewhere = { protocol: 'pair-v2', epoch: 'f'.repeat(32) } as const;
  const { options } = receiving(relay, { checkpoint: elsewhere });
  await expect(settled(receiveMediaV2(options()))).rejects.toThrow('Карточка относится к другой беседе.');
  // Sender and recipient are now the same, which is refused before the header is opened.
  const own = receiving(relay, { recipient: anna.publicKey });
  await expect(receiveMediaV2(own.options())).rejects.toThrow('Неверная карточка видео.');
});
