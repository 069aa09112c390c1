/*
 * Reads the missing segments of a finished video from one long download and passes each batch to
 * the reception, which stores it. Every step has a time limit, and while a switch to several
 * parallel reads could pay off, the speed is watched too. The loop ends when the stream is done,
 * fails, stalls or proves slow; the stream is then closed, and the reception is told how large
 * later batches may be and how many streams may still be tried.
 */
import { followSignals, throwIfAborted } from '@/basics/abort';
import { isIntegerWithin } from '@/basics/record-checks';
import { settlesWithin } from '@/basics/settles-within';
import {
  MEDIA_V2_BATCH_MAX_BYTES,
  MEDIA_V2_BATCH_MAX_SEGMENTS,
  type MediaV2StatusReply,
} from '@/net/api/frames/media-v2-records';
import { MediaV2ReceiveRequestTimeout, TRANSFER_CANCELLED } from './failures';
import type { MediaV2WireBatch } from './native-side';
import { receiveRequest } from './receive-request';
import { BATCH_REQUEST_MS, batchLimitAt, type Reception, SLOW_RATE, SLOW_REQUEST_MS } from './reception';

/** With less to come, other reads would bring little. */
const LEAST_FOR_SWITCH_BYTES = 2_097_152;
const WINDOW_BYTES = 524_288;
/**
 * In a row. With windows of 524,288 bytes, at least 1,048,576 bytes have to come slowly before the
 * stream is given up.
 */
const MOST_SLOW_WINDOWS = 2;
const CLOSING_MS = 1000;

export type FinalStatus = MediaV2StatusReply & { state: 'final' };

type SwitchReason = 'download-switch-stall' | 'download-switch-slow';

/**
 * Fetches the rest of a finished video as one stream. True when the connection is better used by several reads at once: then
 * the rest is still to be fetched, in that way.
 */
export async function streamSegments(reception: Reception, status: FinalStatus): Promise<boolean> {
  const { transport, address, timing } = reception;
  const end = status.actualSegments;
  // A controller of its own, so that the stream can be stopped here while the caller's signal
  // stays as it is.
  const { controller, close } = followSignals(address.signal);
  const endSpan = timing?.span('download-stream');
  const begun = reception.segments;
  const speed = createSpeedWatch();
  let markActivity: (() => void) | undefined;
  let reason: SwitchReason | undefined;
  let hasFailed = false;
  let isStuck = false;

  // Asked anew at each step, because what is still to come shrinks: near the end, a slow stream is
  // left to finish.
  const canSwitch = () => {
    const toCome = reception.bytesToCome(status);
    const isWorthIt = end - reception.contiguous > MEDIA_V2_BATCH_MAX_SEGMENTS || toCome >= MEDIA_V2_BATCH_MAX_BYTES;
    return transport.discardBatch !== undefined && toCome >= LEAST_FOR_SWITCH_BYTES && isWorthIt;
  };

  const stream = transport.download!({
    ...address,
    signal: controller.signal,
    from: reception.contiguous,
    end,
    // Looks the function up at each call, since every watched step puts its own in place.
    onActivity: () => markActivity?.(),
  })[Symbol.asyncIterator]();

  try {
    for (let count = 0; !reason; count++) {
      const isWatched = canSwitch();
      const stepBegun = Date.now();
      let step: IteratorResult<MediaV2WireBatch, unknown>;
      try {
        step = await receiveRequest(
          address.signal,
          isWatched ? BATCH_REQUEST_MS : SLOW_REQUEST_MS,
          () => stream.next(),
          isWatched
            ? mark => {
                markActivity = mark;
              }
            : undefined,
        );
      } catch (error) {
        // A read that was given up may still be pending, and closing the stream could then wait
        // behind it.
        isStuck = address.signal.aborted || error instanceof MediaV2ReceiveRequestTimeout;
        throwIfAborted(address.signal, TRANSFER_CANCELLED);
        // A timeout means a switch only if the step was watched. Otherwise it counts as a failed
        // stream, like any other error.
        if (isWatched && error instanceof MediaV2ReceiveRequestTimeout) {
          reason = error.inactivity ? 'download-switch-stall' : 'download-switch-slow';
        } else {
          hasFailed = true;
        }
        break;
      }
      if (step.done) {
        // A stream may end early without an error. It has succeeded only if no segment before
        // `end` is missing.
        hasFailed = reception.contiguous < end;
        break;
      }
      const elapsed = Date.now() - stepBegun;
      const batch = step.value;
      const from = reception.contiguous;
      const length = Array.isArray(batch?.indices) ? batch.indices.length : 0;
      // An empty batch, an oversized one, or one that runs past the end is refused. The reception
      // has not taken it yet, so it is discarded first.
      if (!isIntegerWithin(length, 1, MEDIA_V2_BATCH_MAX_SEGMENTS) || from + length > end) {
        await reception.discard(batch);
        throw new Error('Повреждён поток сегментов видео.');
      }
      // The expected indices come from our own position, not from the batch: with 10 segments
      // stored without a gap, a batch of three must be 10, 11 and 12.
      await reception.accept(
        batch,
        Array.from({ length }, (_, place) => from + place),
      );
      // The first step also includes the opening of the stream and would look too slow. The time
      // was taken before storing, so a slow disk does not count.
      if (count > 0 && canSwitch() && speed.isTooSlow(batch.wireBytes, elapsed)) reason = 'download-switch-slow';
    }
  } finally {
    // Aborted before it is closed, so that a pending read can end and does not hold up the
    // closing.
    controller.abort();
    const closed = Promise.resolve(stream.return?.());
    // What hangs may hang for long.
    if (isStuck || reason) await settlesWithin(closed, CLOSING_MS);
    else await closed.catch(() => {});
    close();
    endSpan?.();
  }

  if (reason) {
    await reception.assertCurrent();
    timing?.sample(reason, 0);
    // Undefined after a stall with no slow window before it; a fixed limit is used then.
    const rate = speed.slowRate();
    reception.batchLimit = rate === undefined ? LEAST_FOR_SWITCH_BYTES : batchLimitAt(rate, reception.readsAtOnce);
    reception.streamsLeft = 0;
    return true;
  }
  // A stream that brought something costs one of those left; one that brought nothing uses up all
  // of them. A clean end changes nothing.
  if (hasFailed) reception.streamsLeft = reception.segments > begun ? reception.streamsLeft - 1 : 0;
  return false;
}

/** Measures in windows: a single batch says little. */
function createSpeedWatch() {
  let window = { bytes: 0, milliseconds: 0 };
  // Sums of the current run of slow windows. One window that is fast enough sets them back to
  // zero.
  let slow = { windows: 0, bytes: 0, milliseconds: 0 };
  return {
    /** True once several windows in a row were slow. */
    isTooSlow(bytes: number, milliseconds: number): boolean {
      window = { bytes: window.bytes + bytes, milliseconds: window.milliseconds + milliseconds };
      if (window.bytes < WINDOW_BYTES) return false;
      // Compares bytes per second without dividing: 600,000 bytes in 4,000 ms are 150,000 a
      // second, slow if `SLOW_RATE` is higher. A batch is not split, so a window can be larger
      // than its minimum.
      slow =
        window.bytes * 1000 < window.milliseconds * SLOW_RATE
          ? {
              windows: slow.windows + 1,
              bytes: slow.bytes + window.bytes,
              milliseconds: slow.milliseconds + window.milliseconds,
            }
          : { windows: 0, bytes: 0, milliseconds: 0 };
      window = { bytes: 0, milliseconds: 0 };
      return slow.windows >= MOST_SLOW_WINDOWS;
    },
    /** Bytes a second, where a slow window was seen. */
    slowRate: () => (slow.windows > 0 ? (slow.bytes * 1000) / slow.milliseconds : undefined),
  };
}
