/*
 * Uploads batches of segments side by side, while keeping them close to the part that the server
 * holds without a gap. `submit` puts a batch on its way and waits only when there is no room;
 * `upload` retries it, asks the server what arrived after an unclear failure, and then
 * acknowledges the segments. A failed batch does not reject by itself: its error comes out of a
 * later `submit` or `finish`. The caller ends with `finish`, or with `settled` when failures no
 * longer matter.
 */
import {
  MEDIA_V2_BATCH_MAX_BYTES,
  type MediaV2StartReply,
  type MediaV2UploadReply,
  parseMediaV2StartResponse,
  parseMediaV2UploadResponse,
} from '@/net/api/frames/media-v2-records';
import { fittingSegments, MEDIA_V2_MAX_IN_FLIGHT_BATCHES } from './limits';
import type { MediaV2ProducedSegment } from './records';
import { isUncertain, retryMediaV2Upload } from './retry';
import type { MediaV2SendOptions } from './send-options';
import type { MediaV2StartRequest } from './transport';

const ADAPTIVE_LIMIT = 2_097_152;
const SLOW_LIMIT = 1_048_576;
const SLOW_REQUEST_MS = 12_000;
/** How far a batch may reach beyond what the server has without a gap: a receiver can't use anything behind one. */
const FARTHEST_AHEAD = 16;

type UploadConfig = {
  readonly options: Pick<MediaV2SendOptions, 'transport' | 'adaptiveUploadBatches' | 'timing'>;
  /** What the transfer was started with. */
  readonly start: MediaV2StartRequest;
  /** The segments that the server has already. */
  readonly uploaded: readonly number[];
  assertCurrent(): Promise<void>;
  onAcknowledged(segment: MediaV2ProducedSegment): void;
};

export type UploadBatches = ReturnType<typeof createUploadBatches>;

/**
 * `failure` is looked for with `in`, so even a rejection with undefined counts as one.
 */
type Outcome = { first: number; failure?: unknown };

/** Takes a video's segments to the server, two batches at a time. */
export function createUploadBatches({ options, start, uploaded, assertCurrent, onAcknowledged }: UploadConfig) {
  const { transport, adaptiveUploadBatches, timing } = options;
  // Sizes and header are taken out so that upload requests carry only what is left in `address`.
  // `recover` sends `start` whole.
  const { signal, maxSegments, sourceBytes, reservedBytes, box, ...address } = start;
  const safe = new Set(uploaded);
  const running = new Map<number, Promise<Outcome>>();
  let limit = adaptiveUploadBatches ? ADAPTIVE_LIMIT : MEDIA_V2_BATCH_MAX_BYTES;
  /** The first segment that the server may lack. */
  let prefix = 0;
  advance();

  // Moves only forward. With 0, 1 and 3 safe the prefix is 2; once 2 is acknowledged it jumps to
  // 4.
  function advance(): void {
    while (safe.has(prefix)) prefix++;
  }

  async function acknowledge(segment: MediaV2ProducedSegment): Promise<void> {
    // The producer comes first: if it fails here, the segment doesn't count as safe and isn't
    // reported.
    await segment.acknowledge();
    safe.add(segment.index);
    advance();
    onAcknowledged(segment);
  }

  async function upload(segments: readonly MediaV2ProducedSegment[]): Promise<void> {
    // A batch that begins with segment 0 or 1 goes out in one request, whatever the limit is. The
    // batch must not be empty.
    const isAdaptive = adaptiveUploadBatches && segments[0]!.index > 1;
    // Kept across attempts, so a retry sends only what hasn't been confirmed yet.
    let left = segments;
    let isUnsure = false;
    const attempt = async () => {
      // After an unclear failure the segments may have arrived all the same. The flag is cleared
      // only when the server has answered, so a failed recovery is tried again on the next
      // attempt.
      if (isUnsure && transport.recover) {
        const held = await recover();
        left = left.filter(({ index }) => !held.includes(index));
        isUnsure = false;
      }
      while (left.length > 0) {
        // The limit is read anew for each request, so a batch gathered under 2 MiB is split once
        // the limit has dropped to 1 MiB. `sent` must be the head of `left`, which is cut by its
        // length below.
        const sent = isAdaptive ? fittingSegments(left, ({ wireBytes }) => wireBytes, limit) : left;
        const begun = Date.now();
        let reply: MediaV2UploadReply;
        try {
          reply = await timed('upload-batch', async () =>
            parseMediaV2UploadResponse(await transport.upload({ ...address, signal, segments: sent, timing })),
          );
        } catch (error) {
          isUnsure = isUncertain(error);
          throw error;
        } finally {
          // Runs after success and failure alike. The limit never rises again, and it holds for
          // the other batches too.
          if (isAdaptive && (isUnsure || Date.now() - begun >= SLOW_REQUEST_MS)) limit = SLOW_LIMIT;
        }
        // The reply must name the same segments in the same order: for 4 and 5 sent, "5,4" is
        // refused.
        const isConfirmed =
          reply.uploaded.join() === sent.map(({ index }) => index).join() &&
          reply.contiguousSegments <= reply.segmentCount &&
          reply.segmentCount <= maxSegments;
        if (!isConfirmed) throw new Error('Сервер не подтвердил сегменты видео.');
        left = left.slice(sent.length);
      }
    };
    await retryMediaV2Upload(attempt, signal, timing);
    // Goes through the whole batch, not `left`, so segments that recovery found on the server are
    // acknowledged too.
    for (const segment of segments) await acknowledge(segment);
  }

  async function recover(): Promise<readonly number[]> {
    await assertCurrent();
    const reply = await timed('upload-recover', async () => parseMediaV2StartResponse(await transport.recover!(start)));
    // Checked again because things may have changed while the request was under way.
    await assertCurrent();
    if (reply.delivered || reply.state !== 'open' || !areWithin(reply, maxSegments)) {
      throw new Error('Состояние передачи видео изменилось.');
    }
    return reply.uploaded;
  }

  async function timed<Result>(phase: 'upload-batch' | 'upload-recover', work: () => Promise<Result>) {
    const ends = [timing?.span('network'), timing?.span(phase)];
    try {
      return await work();
    } finally {
      for (const end of ends) end?.();
    }
  }

  /** Where a batch has failed is told to whoever waits for it. */
  async function waitForOne(): Promise<void> {
    // Needs at least one running batch: a race of none would never end. The entry is removed
    // before its failure is thrown, so it isn't reported twice.
    const { first, ...outcome } = await Promise.race(running.values());
    running.delete(first);
    if ('failure' in outcome) throw outcome.failure;
  }

  return {
    /** How large a batch may be now. */
    get limit() {
      return limit;
    },
    get isBusy() {
      return running.size > 0;
    },
    /** Comes back as soon as the batch is on its way. */
    async submit(batch: readonly MediaV2ProducedSegment[]): Promise<void> {
      // The server has these from an earlier attempt, but this producer still has to hear of them.
      for (const segment of batch) if (safe.has(segment.index)) await acknowledge(segment);
      const missing = batch.filter(({ index }) => !safe.has(index));
      if (missing.length === 0) return;
      const last = missing.at(-1)!.index;
      // With the prefix at 4, a batch ending at 19 may go and one ending at 20 waits. When nothing
      // is running it goes anyway, since no wait could move the prefix.
      while (running.size >= MEDIA_V2_MAX_IN_FLIGHT_BATCHES || (running.size > 0 && last >= prefix + FARTHEST_AHEAD)) {
        await waitForOne();
      }
      const first = missing[0]!.index;
      // Turning a rejection into a value keeps it from being unhandled while nobody is waiting for
      // the batch.
      running.set(
        first,
        upload(missing).then(
          () => ({ first }),
          (failure: unknown) => ({ first, failure }),
        ),
      );
    },
    /** Every batch has arrived. */
    async finish(): Promise<void> {
      while (running.size > 0) await waitForOne();
    },
    /** Whatever became of them. */
    async settled(): Promise<void> {
      await Promise.all(running.values());
    },
  };
}

/**
 * Indices start at 0, so with 300 segments at most, 299 passes and 300 doesn't. An empty list
 * passes.
 */
export function areWithin({ uploaded }: MediaV2StartReply, maxSegments: number): boolean {
  return uploaded.every(index => index < maxSegments);
}
