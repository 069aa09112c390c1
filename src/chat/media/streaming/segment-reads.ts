/*
 * Cuts a list of segment numbers into requests sized by bytes, runs several ahead and hands their
 * batches on in the order they were asked for. One queue carries this: `fill` puts running reads
 * at its end, the main loop takes them from its head, and a read that succeeds calls `fill`
 * itself, so the next request needn't wait for storing. What is learned of the connection goes
 * into the caller's `Reception`, where `batchLimit`, `isSlow` and `streamsLeft` outlast the call.
 */
import { followSignals, throwIfAborted } from '@/basics/abort';
import {
  MEDIA_V2_BATCH_MAX_SEGMENTS,
  MEDIA_V2_SEGMENT_MAX_BYTES,
  type MediaV2StatusReply,
} from '@/net/api/frames/media-v2-records';
import { MediaV2ReceiveRequestTimeout, TRANSFER_CANCELLED, transferCancelled } from './failures';
import { BATCH_HEAD_BYTES, fittingSegments, SEGMENT_HEAD_BYTES } from './limits';
import type { MediaV2WireBatch } from './native-side';
import { receiveRequest } from './receive-request';
import {
  BATCH_REQUEST_MS,
  batchLimitAt,
  type Reception,
  SLOW_RATE,
  SLOW_REQUEST_MS,
  SMALL_BATCH_BYTES,
} from './reception';

/** A first read that was quicker says little of the connection. */
const SHORTEST_MEASURE_MS = 500;

/**
 * A failure is kept as a value: a read further back in the queue may fail long before anything
 * waits for it, and a rejected promise would then count as unhandled.
 */
type Outcome = { batch: MediaV2WireBatch } | { failure: unknown };
type Read = {
  readonly indices: readonly number[];
  readonly outcome: Promise<Outcome>;
  readonly isFirst: boolean;
  /**
   * Noted when the read starts: one that was cut large and times out after the switch to slow
   * reads may still be split as well.
   */
  readonly wasSlow: boolean;
  /** From then on its batch is no longer the reader's to free. */
  isHandled?: boolean;
};

/**
 * Fetches what is missing in batches, several at once, and stores them in their order. Gives the last status that it saw:
 * while a video still grows, it looks for more before it runs dry.
 */
export async function readSegments(
  reception: Reception,
  status: MediaV2StatusReply,
  missing: readonly number[],
): Promise<MediaV2StatusReply> {
  const { transport, timing } = reception;
  const { controller, close } = followSignals(reception.address.signal);
  const { signal } = controller;
  const readsAhead =
    transport.discardBatch !== undefined && (status.state === 'final' || transport.parallelOpenReads !== false);
  const mostRunning = readsAhead ? reception.readsAtOnce : 1;
  // One more than may run: with `readsAtOnce` at 3, three can be on their way while a fourth,
  // already here, is being stored.
  const longestQueue = readsAhead ? mostRunning + 1 : 1;
  const queue: Read[] = [];
  let running = 0;
  let hasFailed = false;
  let sizes = sizesOf(status);
  let left = missing;
  /** Fetched alone, so that the video can be played as soon as possible. */
  let first =
    reception.contiguous < 2 && status.contiguousSegments >= 2 && (status.state === 'open' || transport.discardBatch)
      ? missing.filter(index => index < 2)
      : [];
  let page: Promise<{ status?: MediaV2StatusReply }> | undefined;
  let hasAskedForPage = false;

  const sizeOf = (index: number) => sizes.get(index) ?? MEDIA_V2_SEGMENT_MAX_BYTES;
  const hasRoom = () => !hasFailed && running < mostRunning && queue.length < longestQueue;

  function fill(): void {
    // A first read at the head holds the others back, so they are cut only after `measure` may
    // have lowered the limit.
    while (hasRoom() && left.length > 0 && !signal.aborted && !queue[0]?.isFirst) {
      const isFirst = first.length > 0;
      const indices = isFirst ? first : nextRun();
      first = [];
      left = left.slice(indices.length);
      queue.push({ indices, isFirst, wasSlow: reception.isSlow, outcome: start(indices) });
    }
  }

  function nextRun(): readonly number[] {
    const run = left.slice(0, MEDIA_V2_BATCH_MAX_SEGMENTS);
    if (sizes.size > 0) return fittingSegments(run, sizeOf, reception.batchLimit);
    const toCome = reception.bytesToCome(status);
    const heads = BATCH_HEAD_BYTES + SEGMENT_HEAD_BYTES * run.length;
    if (toCome >= 16 * run.length && toCome + heads <= reception.batchLimit) return run;
    // The sizes are unknown here, so each segment counts as a full one: if three of those fit, a
    // run of ten is cut to three. One is asked for even when none fits, or `left` would never get
    // shorter.
    const fullOnes = Math.floor(
      (reception.batchLimit - BATCH_HEAD_BYTES) / (MEDIA_V2_SEGMENT_MAX_BYTES + SEGMENT_HEAD_BYTES),
    );
    return run.slice(0, Math.max(1, fullOnes));
  }

  async function start(indices: readonly number[]): Promise<Outcome> {
    running++;
    // The short limit is for batches that can be split after a timeout. A single segment, or a
    // read before anything can be played, gets the long one.
    const isBrief = reception.contiguous >= 2 && readsAhead && !reception.isSlow && indices.length > 1;
    try {
      const batch = await read(indices, isBrief ? BATCH_REQUEST_MS : SLOW_REQUEST_MS);
      running--;
      fill();
      return { batch };
    } catch (failure) {
      running--;
      hasFailed = true;
      return { failure };
    }
  }

  function read(indices: readonly number[], limitMs: number): Promise<MediaV2WireBatch> {
    const end = timing?.span('network');
    return receiveRequest(signal, limitMs, async own => {
      const batch = await transport.read({ ...reception.address, indices, timing, signal: own });
      if (!own.aborted) return batch;
      await reception.discard(batch);
      throw transferCancelled();
    }).finally(() => end?.());
  }

  /** A batch took too long: from now on small ones, one after the other. */
  async function readSlowly(indices: readonly number[]): Promise<void> {
    if (!reception.isSlow) timing?.sample('download-switch-slow', 0);
    reception.isSlow = true;
    reception.batchLimit = SMALL_BATCH_BYTES;
    reception.streamsLeft = 0;
    for (let rest = indices; rest.length > 0; ) {
      const run = fittingSegments(rest, sizeOf, SMALL_BATCH_BYTES);
      await reception.accept(await read(run, SLOW_REQUEST_MS), run);
      rest = rest.slice(run.length);
    }
    // Cleared only now, so that no new read starts beside the slow ones.
    hasFailed = false;
  }

  /** Once all that is known is on its way, what came meanwhile is asked for. */
  function askForMore(): void {
    const last = missing.at(-1)!;
    if (hasAskedForPage || !readsAhead || status.state !== 'open' || !hasRoom() || left.length > 0) return;
    if (last >= status.contiguousSegments) return;
    hasAskedForPage = true;
    page = reception.readStatus(last, signal).then(
      found => ({ status: found }),
      () => ({}),
    );
  }

  async function takePage(found: MediaV2StatusReply): Promise<void> {
    await reception.assertCurrent();
    status = found;
    // The rest of a finished video comes faster as one stream.
    if (found.state === 'final' && reception.streamsLeft > 0) return;
    left = reception.missing(found).filter(index => index > missing.at(-1)!);
    if (left.length > 0) sizes = sizesOf(found);
  }

  try {
    for (fill(); queue.length > 0; fill()) {
      const [head] = queue as [Read];
      askForMore();
      const next = await Promise.race(page ? [page, head.outcome] : [head.outcome]);
      if (!('batch' in next) && !('failure' in next)) {
        page = undefined;
        if (next.status) await takePage(next.status);
        continue;
      }
      head.isHandled = true;
      if ('batch' in next) {
        await reception.accept(next.batch, head.indices);
        if (head.isFirst) measure(reception, next.batch);
      } else {
        const { failure } = next;
        // A cancel by the caller must not pass for a timeout and start slow reads.
        throwIfAborted(reception.address.signal, TRANSFER_CANCELLED);
        const canBeSmaller = readsAhead && !head.wasSlow && head.indices.length > 1;
        if (!(failure instanceof MediaV2ReceiveRequestTimeout) || !canBeSmaller) throw failure;
        await readSlowly(head.indices);
      }
      // Removed only after storing and measuring, so its place stays taken and `isFirst` holds
      // until then.
      queue.shift();
    }
    return status;
  } finally {
    controller.abort();
    close();
    // After a failure the reads behind it are still waited for, since a batch could arrive with
    // nobody left to free it.
    for (const { outcome, isHandled } of queue) {
      const result = await outcome;
      if ('batch' in result && !isHandled) await reception.discard(result.batch);
    }
  }
}

function sizesOf({ available, segmentWireBytes }: MediaV2StatusReply): ReadonlyMap<number, number> {
  // Paired by position: `available` [4, 5] with sizes [900, 700] gives 900 for 4 and 700 for 5.
  // Without sizes the map is empty, which `nextRun` checks.
  return new Map(segmentWireBytes?.map((size, place) => [available[place]!, size]));
}

function measure(reception: Reception, { wireBytes, downloadTiming: times }: MediaV2WireBatch): void {
  // A missing time counts as 0 and changes nothing. 1,000,000 bytes in 2000 ms are 500,000 a
  // second; only a rate under `SLOW_RATE` can lower the limit, and nothing here raises it.
  const milliseconds = times?.readMs ?? times?.bodyMs ?? 0;
  if (milliseconds < SHORTEST_MEASURE_MS) return;
  const rate = (wireBytes * 1000) / milliseconds;
  if (rate < SLOW_RATE) reception.batchLimit = Math.min(reception.batchLimit, batchLimitAt(rate, 1));
}
