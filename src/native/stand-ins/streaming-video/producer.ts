import { abortError } from '@/basics/abort';
import { createListeners, nextNotice } from '@/basics/listeners';
import { files } from '@/platform/files';
import type { ProducedSegment, ProducerStep, ProductionResult, StreamedVideoPlan } from '../../streaming-video';
import type { EncoderThread } from './encoder-thread';
import { SEAL_BYTES } from './limits';
import { finishedCopy, finishedFolder, type SegmentStore, type StoredSegment } from './segment-store';
import type { TransferKey } from './transfer-keys';

type Reason = 'encode' | 'budget' | 'segment';

function terminalFailure(reason: Reason): Error {
  const failure = new Error(`RIVU_APP_MEDIA_V2_TERMINAL_V1:next:${reason}`);
  return Object.assign(failure, { code: 'ERR_RIVU_MEDIA_V2_TERMINAL_PRODUCER' });
}

export type Producer = ReturnType<typeof createProducer>;

/**
 * One video on its way out. The encoder writes segments into `store` at its own pace, and each transfer takes them from
 * there, from the first one on: that is why a retry gets the very same ones. `encoder` is missing when all were encoded in
 * an earlier run of the page, of which `encoded` tells.
 */
export function createProducer(
  plan: StreamedVideoPlan,
  store: SegmentStore,
  encoder: EncoderThread | undefined,
  encoded: ProductionResult | undefined,
  onEncoded: (result: ProductionResult) => Promise<void>,
) {
  const news = createListeners();
  let isEncoding = false;
  let isWanted = false;
  let isDropped = false;
  let refusal: Error | undefined;
  let failure: Error | undefined;
  /** Why the next segment couldn't be stored. The encoder waits: once there is room, another transfer goes on with it. */
  let fullDisk: Error | undefined;
  let count = 0;
  let bytes = 0;
  /** What the transfer under way has taken. A new transfer has a new one: calls of the old one take nothing any more. */
  let transfer: (TransferKey & { taken: number }) | undefined;

  async function emit(clear: Uint8Array): Promise<void> {
    bytes += clear.length;
    if (bytes > plan.reservedBytes) refusal = terminalFailure('budget');
    else if (count >= plan.maxSegments) refusal = terminalFailure('segment');
    if (refusal) throw refusal;
    while (!(await isStored(clear))) {
      while (fullDisk) await nextNotice(news);
      if (isDropped) throw abortError('The video was dropped');
    }
    count++;
    news.notify();
  }

  async function isStored(clear: Uint8Array): Promise<boolean> {
    try {
      await store.add(count, clear);
      return true;
    } catch (error) {
      if (!isDropped) fullDisk = error as Error;
      news.notify();
      return false;
    }
  }

  async function go(): Promise<void> {
    isWanted = true;
    if (!encoder || isEncoding || encoded || failure) return;
    isEncoding = true;
    try {
      while (isWanted && !(await encoder.run(emit)));
      if (!isWanted) return;
      encoded = await store.measure();
      // It holds much memory, and the rest of a slow upload may take long.
      encoder.close();
      // It can still be sent when there is no room for a note of it.
      await onEncoded(encoded).catch(() => {});
    } catch {
      if (!isDropped) failure = refusal ?? terminalFailure('encode');
    } finally {
      isEncoding = false;
      news.notify();
    }
  }

  /** Waits until the segment is there. Nothing after the last one. */
  async function reach(index: number, check: () => void): Promise<StoredSegment | undefined> {
    for (;;) {
      check();
      const segment = store.get(index);
      if (segment) return segment;
      if (failure ?? fullDisk) throw failure ?? fullDisk;
      if (!encoded) await nextNotice(news);
      // The disk has damaged one since it was encoded.
      else if (index < encoded.actualSegments) throw terminalFailure('segment');
      else return undefined;
    }
  }

  return {
    plan,
    get transferId() {
      return transfer?.transferId;
    },
    /** Encodes ahead, before there is a transfer. */
    begin(): void {
      void go();
    },
    start(key: TransferKey): void {
      transfer = { ...key, taken: 0 };
      fullDisk = undefined;
      news.notify();
      void go();
    },
    async next(refOf: (index: number) => string): Promise<ProducerStep> {
      const own = transfer;
      if (!own) throw new Error('The video producer was not started');
      const segment = await reach(own.taken, () => {
        if (own !== transfer || !isWanted) throw abortError('The video transfer was stopped');
      });
      if (segment) {
        own.taken++;
        return {
          done: false,
          index: segment.index,
          kind: segment.index === 0 ? 'init' : 'media',
          clearBytes: segment.bytes,
          wireBytes: segment.bytes + SEAL_BYTES,
          clearDigest: segment.digest,
          sealedRef: refOf(segment.index),
        } satisfies { done: false } & ProducedSegment;
      }
      const value = encoded!;
      const copy = finishedCopy('send', own.transferId, value.digest);
      // A run that was killed as it wrote the copy has left an empty file.
      if ((await files.info(copy))?.size !== value.actualBytes) await store.join(copy);
      return { done: true, value };
    },
    /** A segment's content, without a transfer. Empty after the last one. */
    async fragment(index: number): Promise<Uint8Array> {
      const segment = await reach(index, () => {
        if (!isWanted) throw abortError('The video was dropped');
      });
      return segment ? store.read(index) : new Uint8Array();
    },
    /** What all segments are together. */
    result(): ProductionResult {
      if (!encoded) throw new Error('The video is still being encoded');
      return encoded;
    },
    /** A segment's content with the key of the transfer that it belongs to. */
    async segment(index: number) {
      const segment = store.get(index);
      if (!transfer || !segment) throw new Error('The video has no such segment');
      return { key: transfer.key, clear: await store.read(index), digest: segment.digest };
    },
    /** Whoever waits for a segment hears of it at once. */
    pause(): void {
      isWanted = false;
      encoder?.pause();
      news.notify();
    },
    /** Ends all work and deletes what it left, but for the finished copy of a video that was `sent`. */
    async drop(sent: boolean): Promise<void> {
      isWanted = false;
      isDropped = true;
      fullDisk = undefined;
      news.notify();
      encoder?.close();
      await store.remove();
      if (!sent && transfer) await files.remove(finishedFolder('send', transfer.transferId));
    },
  };
}
