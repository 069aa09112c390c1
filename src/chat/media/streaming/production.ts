import { raceAbort } from '@/basics/abort';
import { resultWithin } from '@/basics/settles-within';
import type { MediaTransferTrace } from '@/core/storage/media/transfer-diagnostics';
import { MEDIA_V2_BATCH_MAX_SEGMENTS } from '@/net/api/frames/media-v2-records';
import { TRANSFER_CANCELLED } from './failures';
import { BATCH_HEAD_BYTES, MEDIA_V2_BATCH_FLUSH_MS, SEGMENT_HEAD_BYTES } from './limits';
import {
  type MediaV2Plan,
  type MediaV2ProducedSegment,
  type MediaV2ProductionResult,
  produced,
  productionFinal,
} from './records';
import type { UploadBatches } from './upload-batches';

const LONGEST_WINDOW_MS = 2000;

type Step = IteratorResult<MediaV2ProducedSegment, MediaV2ProductionResult>;

type Uploads = Pick<UploadBatches, 'limit' | 'submit'>;

type ProductionConfig = {
  readonly plan: MediaV2Plan;
  readonly signal: AbortSignal;
  readonly timing: MediaTransferTrace | undefined;
  onSegment(segment: MediaV2ProducedSegment): void;
};

export type Production = ReturnType<typeof createProduction>;

/** Gathers what the producer yields into batches. The next segment is always asked for ahead. */
export function createProduction(
  steps: AsyncIterator<MediaV2ProducedSegment, MediaV2ProductionResult>,
  { plan, signal, timing, onSegment }: ProductionConfig,
) {
  let pending: Promise<Step> | undefined;
  let lastStepMs = 0;
  let heldBack: MediaV2ProducedSegment | undefined;
  let segments = 0;
  let clearBytes = 0;

  /** The next step, which stays the next one until it is taken. */
  function prefetch(): Promise<Step> {
    if (pending !== undefined) return pending;
    const begun = Date.now();
    const end = timing?.span('prepare');
    pending = steps
      .next()
      .then(step => {
        if (!step.done) lastStepMs = Date.now() - begun;
        return step;
      })
      .finally(() => end?.());
    // Whoever takes the step hears of its failure.
    pending.catch(() => {});
    return pending;
  }

  async function take(): Promise<Step> {
    const step = await raceAbort(prefetch(), signal, TRANSFER_CANCELLED);
    pending = undefined;
    return step;
  }

  function check(value: MediaV2ProducedSegment): MediaV2ProducedSegment {
    if (segments >= plan.maxSegments) throw new Error('Видео превысило число сегментов передачи.');
    return produced(value, segments);
  }

  function count(segment: MediaV2ProducedSegment): MediaV2ProducedSegment {
    segments++;
    clearBytes += segment.clearBytes;
    if (clearBytes > plan.reservedBytes) throw new Error('Видео превысило зарезервированный размер.');
    onSegment(segment);
    void prefetch();
    return segment;
  }

  const final = (value: unknown) => productionFinal(value, segments, clearBytes);

  /** Adds to the batch what comes in time. Gives the result when that was the end. */
  async function gather(
    batch: MediaV2ProducedSegment[],
    uploads: Uploads,
  ): Promise<MediaV2ProductionResult | undefined> {
    const end = Date.now() + flushWindow(lastStepMs);
    let size = batchBytes(batch);
    while (batch.length < MEDIA_V2_BATCH_MAX_SEGMENTS) {
      const step = await nextBefore(prefetch(), end - Date.now(), signal);
      if (!step) return undefined;
      pending = undefined;
      if (step.done) return final(step.value);
      const segment = check(step.value);
      size += SEGMENT_HEAD_BYTES + segment.wireBytes;
      if (size > uploads.limit) {
        heldBack = segment;
        return undefined;
      }
      batch.push(count(segment));
    }
    return undefined;
  }

  return {
    async run(uploads: Uploads): Promise<MediaV2ProductionResult> {
      for (;;) {
        let first = heldBack;
        heldBack = undefined;
        if (!first) {
          const step = await take();
          if (step.done) return final(step.value);
          first = check(step.value);
        }
        const batch = [count(first)];
        let result: MediaV2ProductionResult | undefined;
        if (first.index === 0) {
          // A receiver can play nothing before it has these two.
          const second = await take();
          if (second.done) throw new Error('Видео не содержит воспроизводимого сегмента.');
          batch.push(count(check(second.value)));
        } else {
          result = await gather(batch, uploads);
        }
        await uploads.submit(batch);
        if (result) return result;
      }
    },
    /** For a send that has failed: nothing more is asked for. */
    async end(): Promise<void> {
      await steps.return?.();
    },
  };
}

/** The step if it settles in time. One that doesn't can still be waited for later. */
export function nextBefore<Result>(
  step: Promise<Result>,
  milliseconds: number,
  signal: AbortSignal,
): Promise<Result | undefined> {
  return raceAbort(resultWithin(step, milliseconds), signal, TRANSFER_CANCELLED);
}

/** Long enough for the next segment at the producer's pace, unless that is very slow. */
function flushWindow(lastStepMs: number): number {
  const stretched = Math.ceil(lastStepMs * 1.15) + 100;
  return lastStepMs > MEDIA_V2_BATCH_FLUSH_MS && stretched <= LONGEST_WINDOW_MS ? stretched : MEDIA_V2_BATCH_FLUSH_MS;
}

function batchBytes(batch: readonly MediaV2ProducedSegment[]): number {
  return batch.reduce((size, { wireBytes }) => size + SEGMENT_HEAD_BYTES + wireBytes, BATCH_HEAD_BYTES);
}
