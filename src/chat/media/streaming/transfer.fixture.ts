/*
 * Plays both ends of a segmented video transfer, and the relay between them, in memory.
 * `createRelay` keeps the shared state, and `sending` and `receiving` wrap its two transports into
 * the options of each side. Only sizes, indices and refs of segments travel, no video bytes. The
 * sender has to start first, because the receiver's options read the header that `start` leaves in
 * the relay. Waits are timers, so a test with fake timers wraps its work in `settled` to move them
 * on.
 */
import { vi } from 'vitest';
import { makeIdentity } from '@/core/crypto/identity';
import type { SealedBox } from '@/core/crypto/sealed-packets';
import { randomBytes } from '@/platform/random';
import { createMediaV2ReceiverEngine, createMediaV2SenderControl } from './content-key';
import type { MediaV2Keys, MediaV2Producer, MediaV2Receiver, MediaV2WireBatch } from './native-side';
import type { MediaV2ReceiveOptions } from './receive-options';
import type { MediaV2Plan, MediaV2ReceivedSegment } from './records';
import { createPairMediaV2AuthenticatedControl } from './sealed-headers';
import type { MediaV2SendOptions } from './send-options';
import type { MediaV2ReceiverTransport, MediaV2SenderTransport } from './transport';

export const anna = makeIdentity(randomBytes);
export const boris = makeIdentity(randomBytes);
export const ID = '1f'.repeat(16);
export const checkpoint = { protocol: 'pair-v2', epoch: 'e'.repeat(32) } as const;
const DIGEST = 'd'.repeat(64);

export const plan: MediaV2Plan = {
  sourceBytes: 500_000_000,
  reservedBytes: 100_000_000,
  maxSegments: 300,
  name: 'lake.mp4',
  mime: 'video/mp4',
  durationMs: 60_000,
  width: 1920,
  height: 1080,
  profile: '1080p',
  videoCodec: 'avc1',
  audioCodec: 'mp4a',
  frameRate: 24,
  segmentDurationMs: 2000,
};

/** Time passes by itself, as fast as the work allows. */
export async function settled<Result>(work: Promise<Result>): Promise<Result> {
  let isSettled = false;
  const end = () => {
    isSettled = true;
  };
  // Both outcomes end the loop. A rejection is swallowed on this branch only: the caller still
  // gets it from `work` itself.
  work.then(end, end);
  // Needs fake timers to be on. It gives up after 200,000 steps of 50 ms, which is 10,000,000 ms
  // of fake time; work that is still pending then stays pending for the caller.
  for (let step = 0; step < 200_000 && !isSettled; step++) await vi.advanceTimersByTimeAsync(50);
  return work;
}

export const after = (milliseconds: number) => new Promise<void>(resolve => setTimeout(resolve, milliseconds));

/**
 * Wire size is clear size plus 16, so 1000 clear bytes travel as 1016. `accept` in `receiving`
 * takes the same 16 off again, and the two must stay in step.
 */
const segmentOf = (index: number, clearBytes: number) => ({
  index,
  kind: index === 0 ? ('init' as const) : ('media' as const),
  clearBytes,
  wireBytes: clearBytes + 16,
  clearDigest: DIGEST,
});

/** A video of segments with these sizes, and what its producer was told. */
export function video(sizes: readonly number[], stepMs = 0) {
  // Words in the order of the calls: an index for each acknowledged segment, and the name of each
  // control call, as in "0", "1", "release".
  const told: string[] = [];
  const note = (word: string) => async () => void told.push(word);
  const result = {
    actualBytes: sizes.reduce((sum, size) => sum + size, 0),
    actualSegments: sizes.length,
    digest: DIGEST,
  };
  const producer: MediaV2Producer = {
    inspect: async () => plan,
    // Lazy: the wait and the next segment come only when the consumer asks for them, so a slow
    // consumer holds production back.
    async *produce() {
      for (const [index, size] of sizes.entries()) {
        await after(stepMs);
        const acknowledge = note(`${index}`);
        yield { ...segmentOf(index, size), sealedRef: `sealed ${index}`, acknowledge };
      }
      // The totals are the generator's return value. A `for await` loop drops it; the consumer has
      // to call `next()` itself to see it.
      return result;
    },
    pause: note('pause'),
    cancel: note('cancel'),
    release: note('release'),
  };
  return { producer, told, result };
}

/** The server and the network between the two: what it has been asked, and what it holds. */
export function createRelay() {
  const policy = {
    v: 2,
    format: 'rivu-media-v2-segments-v1',
    maxSegments: 8,
    maxBodyBytes: 4_194_304,
    maxSegmentBytes: 1_048_576,
  };
  // Wire bytes by segment index, in order of arrival. That order may have gaps and jumps, which is
  // why `status` sorts.
  const held = new Map<number, number>();
  const batches = new Set<string>();
  const relay = {
    held,
    /** Batches that the receiver's device holds. */
    batches,
    uploads: [] as number[][],
    reads: [] as number[][],
    calls: [] as string[],
    state: 'open' as 'open' | 'final' | 'delivered',
    header: undefined as SealedBox | undefined,
    end: undefined as { actualBytes: number; actualSegments: number; box: SealedBox } | undefined,
    /** What goes wrong, or takes time, on the way. */
    onUpload: async (_indices: readonly number[]) => {},
    onRead: async (_indices: readonly number[], _signal: AbortSignal) => {},
    onFinalize: async () => {},
    // Counts from 0 up to the first gap: with 0, 1 and 3 held it gives 2, while `segmentCount` is
    // 3.
    contiguous() {
      let count = 0;
      while (held.has(count)) count++;
      return count;
    },
  };
  // Both `start` and `recover` answer with this. Once a test has set the state to "delivered", the
  // reply has no `state` and lists no segments.
  const started = () => {
    const reply = { protocol: 2, segmentBatch: policy };
    if (relay.state === 'delivered') return { ...reply, delivered: true, uploaded: [] };
    return { ...reply, delivered: false, state: relay.state, uploaded: [...held.keys()] };
  };
  // The indices must be held, or the sum becomes NaN. The ref is made of the indices, so reading 2
  // and 3 twice gives "batch 2,3" both times and one entry in the set.
  const batchOf = (indices: readonly number[]): MediaV2WireBatch => {
    const ref = `batch ${indices.join()}`;
    batches.add(ref);
    return { indices: [...indices], wireBytes: indices.reduce((sum, index) => sum + held.get(index)!, 0), ref };
  };
  const sender: MediaV2SenderTransport = {
    async start({ box }) {
      relay.calls.push('start');
      relay.header = box;
      return started();
    },
    async recover() {
      relay.calls.push('recover');
      return started();
    },
    async upload({ segments }) {
      const indices = segments.map(({ index }) => index);
      relay.uploads.push(indices);
      // The request is noted before the hook runs, so failed attempts show up in `uploads` too. If
      // the hook throws, nothing is stored; a hook that fills `held` before it throws imitates a
      // reply that got lost.
      await relay.onUpload(indices);
      for (const { index, wireBytes } of segments) held.set(index, wireBytes);
      return { ok: true, uploaded: indices, contiguousSegments: relay.contiguous(), segmentCount: held.size };
    },
    async finalize({ actualBytes, actualSegments, box }) {
      // A hook that throws here leaves the transfer open, with no `end` for `status` to report.
      await relay.onFinalize();
      relay.end = { actualBytes, actualSegments, box };
      relay.state = 'final';
      return { ok: true, ready: true };
    },
    async cancel() {
      relay.calls.push('cancel');
      return { ok: true, cancelled: true };
    },
  };
  const receiver: MediaV2ReceiverTransport = {
    acknowledgeHeader: async () => ({ ok: true }),
    async status({ after: last }) {
      // With `after` at -1 everything held is listed. A page has 64 entries: of 70 segments the
      // first reply names 0 to 63 and says `more`, and asking after 63 brings the other six.
      const available = [...held.keys()].sort((one, other) => one - other).filter(index => index > last);
      const { sourceBytes, reservedBytes, maxSegments } = plan;
      return {
        protocol: 2,
        sourceBytes,
        reservedBytes,
        maxSegments,
        contiguousSegments: relay.contiguous(),
        segmentCount: held.size,
        wireBytes: [...held.values()].reduce((sum, size) => sum + size, 0),
        available: available.slice(0, 64),
        more: available.length > 64,
        segmentBatch: policy,
        segmentWireBytes: available.slice(0, 64).map(index => held.get(index)!),
        ...(relay.end
          ? {
              state: 'final',
              ready: true,
              actualBytes: relay.end.actualBytes,
              actualSegments: relay.end.actualSegments,
              final: relay.end.box,
            }
          : { state: 'open', ready: false }),
      };
    },
    async read({ indices, signal }) {
      relay.reads.push([...indices]);
      // The batch is made only after the hook, so a read that fails or is aborted in it leaves
      // nothing to discard.
      await relay.onRead(indices, signal);
      return batchOf(indices);
    },
    discardBatch: async ref => void batches.delete(ref),
    async acknowledge() {
      relay.calls.push('acknowledge');
      return { ok: true };
    },
  };
  // Extends the same object rather than copying it, so the closures above see a hook or state that
  // a test assigns later.
  return Object.assign(relay, { sender, receiver, batchOf });
}

export type Relay = ReturnType<typeof createRelay>;

/**
 * Each side has its own secret and the other's public key. `sending` and `receiving` pass the two
 * in opposite order, so that one opens what the other sealed.
 */
function headersOf(one: typeof anna, other: typeof anna) {
  return createPairMediaV2AuthenticatedControl({
    identity: one,
    peer: other.publicKey,
    mode: 'vps-relay',
    time: 1,
    random: randomBytes,
    authorize: async () => {},
    assertCurrent() {},
  });
}

/** Notes which keys were released, and whether they were kept. */
function fakeKeys(): MediaV2Keys & { released: boolean[] } {
  // One entry for each release, holding its `keep` flag; the length therefore tells how often keys
  // were released.
  const released: boolean[] = [];
  return {
    released,
    installSenderKey: async () => 'sender key',
    reopenSenderKey: async () => 'reopened key',
    installReceiverKey: async () => 'receiver key',
    release: async (_handle, keep) => void released.push(keep),
  };
}

/**
 * `changes` are spread last and replace any default, even the transport or the signal.
 */
export function sending(relay: Relay, producer: MediaV2Producer, changes: Partial<MediaV2SendOptions> = {}) {
  const keys = fakeKeys();
  const options: MediaV2SendOptions = {
    sender: anna.publicKey,
    recipient: boris.publicKey,
    id: ID,
    checkpoint,
    producer,
    crypto: createMediaV2SenderControl({
      randomKey: () => randomBytes(32),
      authenticated: headersOf(anna, boris),
      native: keys,
    }),
    transport: relay.sender,
    signal: new AbortController().signal,
    assertCurrent() {},
    adaptiveUploadBatches: true,
    ...changes,
  };
  return { options, keys };
}

/** Boris's device, which keeps what it has stored from one attempt to the next. */
export function receiving(relay: Relay, changes: Partial<MediaV2ReceiveOptions> = {}) {
  const keys = fakeKeys();
  // Lives outside `options`, so a second attempt gets a new engine and signal but finds the
  // segments of the first.
  const stored = new Map<number, MediaV2ReceivedSegment>();
  const native: MediaV2Receiver = {
    contiguousOnly: true,
    snapshot: async () => [...stored.values()],
    async accept(_handle, { ref }, indices) {
      for (const index of indices) {
        stored.set(index, { ...segmentOf(index, relay.held.get(index)! - 16), localRef: `stored ${index}` });
      }
      // The device has taken the batch over. Whatever remains in `batches` was read, but neither
      // accepted nor discarded.
      relay.batches.delete(ref);
      return indices.map(index => stored.get(index)!);
    },
    playable: async () => 'playable',
    finalize: async (_handle, { actualBytes, digest }) => ({ localUri: 'file', actualBytes, digest }),
  };
  // A function, because `relay.header` is undefined until the sender has started, and because each
  // attempt needs a fresh signal.
  const options = (): MediaV2ReceiveOptions => ({
    sender: anna.publicKey,
    recipient: boris.publicKey,
    id: ID,
    box: relay.header!,
    checkpoint,
    engine: createMediaV2ReceiverEngine({ authenticated: headersOf(boris, anna), native: { ...keys, ...native } }),
    transport: relay.receiver,
    signal: new AbortController().signal,
    assertCurrent() {},
    ...changes,
  });
  return { options, keys, stored, native };
}
