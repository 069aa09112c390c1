import { quietly } from '@/basics/quietly';
import { isExactRecord, isIntegerWithin } from '@/basics/record-checks';
import {
  MEDIA_V2_BATCH_MAX_BYTES,
  type MediaV2StatusReply,
  parseMediaV2Status,
} from '@/net/api/frames/media-v2-records';
import type { MediaV2WireBatch } from './native-side';
import type { MediaV2ReceiveOptions, MediaV2ReceiveProgress } from './receive-options';
import { receiveRequest } from './receive-request';
import { isReference, type MediaV2OpenManifest, statusMatches, stored } from './records';
import type { MediaV2Request } from './transport';

/** How long a request may take that the server or the device should answer at once. */
export const QUICK_REQUEST_MS = 30_000;
export const SLOW_REQUEST_MS = 120_000;
/** How long a request for several segments may take, where fewer would do. */
export const BATCH_REQUEST_MS = 25_000;
/** Bytes a second. */
export const SLOW_RATE = 1_000_000;
/** A batch shouldn't take longer. */
const BATCH_SECONDS = 12;
export const SMALL_BATCH_BYTES = 1_048_576;

export type Reception = ReturnType<typeof createReception>;

/** One video that arrives: what is stored of it, and what its connection can do. */
export function createReception(
  { engine, transport, onPlayable, onProgress, pollMs = 125, timing }: MediaV2ReceiveOptions,
  address: MediaV2Request,
  handle: string,
  manifest: MediaV2OpenManifest,
  assertCurrent: () => Promise<void>,
) {
  const { signal } = address;
  const held = new Set<number>();
  let clearBytes = 0;
  let wireBytes = 0;
  let contiguous = 0;
  let playableSegments = 0;
  let status: MediaV2StatusReply | undefined;

  function record(value: unknown, index: number): void {
    const segment = stored(value, index, manifest);
    if (held.has(index)) throw new Error('Повреждён сегмент видео.');
    clearBytes += segment.clearBytes;
    if (clearBytes > manifest.reservedBytes) throw new Error('Видео превысило зарезервированный размер.');
    wireBytes += segment.wireBytes;
    held.add(index);
    while (held.has(contiguous)) contiguous++;
  }

  const reception = {
    transport,
    address,
    timing,
    assertCurrent,
    /** How large a batch may be. */
    batchLimit: MEDIA_V2_BATCH_MAX_BYTES,
    /** One small read after the other. */
    isSlow: false,
    /** How many reads run at once. */
    readsAtOnce: transport.finalReadConcurrency ?? 2,
    /** How often the whole may still be fetched as one stream. */
    streamsLeft: transport.download ? 2 : 0,
    lastProgress: Date.now(),
    pollMs,

    get segments() {
      return held.size;
    },
    /** How many segments there are from the first one on without a gap. */
    get contiguous() {
      return contiguous;
    },
    get clearBytes() {
      return clearBytes;
    },
    /** What the server still has to send. */
    bytesToCome: (of: MediaV2StatusReply) => of.wireBytes - wireBytes,

    async readStatus(after: number, within = signal): Promise<MediaV2StatusReply> {
      const end = timing?.span('read');
      const reply = await receiveRequest(within, QUICK_REQUEST_MS, async own =>
        parseMediaV2Status(await transport.status({ ...address, after, signal: own })),
      ).finally(() => end?.());
      statusMatches(reply, manifest);
      status = reply;
      return reply;
    },

    /** Those that the server has and can be stored now. */
    missing({ available, contiguousSegments }: MediaV2StatusReply): number[] {
      return available.filter(index => !held.has(index) && (!engine.contiguousOnly || index < contiguousSegments));
    },

    report(phase: MediaV2ReceiveProgress['phase']): void {
      const progress: MediaV2ReceiveProgress = {
        phase,
        receivedSegments: held.size,
        contiguousSegments: contiguous,
        receivedBytes: clearBytes,
        wireBytes: status?.wireBytes ?? 0,
        ...(status?.state === 'final' && { actualSegments: status.actualSegments, actualBytes: status.actualBytes }),
      };
      void quietly(() => onProgress?.(progress));
    },

    /** What an earlier attempt has stored. */
    async restore(): Promise<void> {
      if (!engine.snapshot) return;
      const end = timing?.span('receive-resume');
      const segments: unknown = await engine.snapshot(handle, signal).finally(() => end?.());
      await assertCurrent();
      if (!Array.isArray(segments) || segments.length > manifest.maxSegments) {
        throw new Error('Повреждён журнал получения видео.');
      }
      for (const segment of segments) record(segment, segment?.index);
    },

    /** Stores a batch of exactly these segments. One that fails before it is stored is freed. */
    async accept(batch: MediaV2WireBatch, indices: readonly number[]): Promise<void> {
      let accepted: unknown;
      try {
        await assertCurrent();
        if (!isBatchOf(batch, indices)) throw new Error('Повреждён пакет сегментов видео.');
        sampleDownload(batch);
        const end = timing?.span('cache');
        accepted = await engine.accept(handle, batch, indices, signal).finally(() => end?.());
      } catch (error) {
        await reception.discard(batch);
        throw error;
      }
      await assertCurrent();
      if (!Array.isArray(accepted) || accepted.length !== indices.length) {
        throw new Error('Не удалось сохранить сегменты видео.');
      }
      for (const [place, segment] of accepted.entries()) record(segment, indices[place]!);
      reception.lastProgress = Date.now();
      reception.pollMs = pollMs;
      reception.report('receiving');
      await reception.publishPlayable();
    },

    discard: (batch: MediaV2WireBatch) => quietly(() => transport.discardBatch?.(batch.ref)),

    /** Once there is something to play; again only where the device makes ever longer copies. */
    async publishPlayable(): Promise<void> {
      if (contiguous < 2) return;
      if (playableSegments > 0 && !(engine.refreshPlayable && contiguous > playableSegments)) return;
      const segments = contiguous;
      const uri = await engine.playable(handle, segments, signal);
      await assertCurrent();
      if (uri === undefined) return;
      if (!isReference(uri)) throw new Error('Неверная временная копия видео.');
      playableSegments = segments;
      reception.report('playable');
      void quietly(() => onPlayable?.(uri));
    },

    get isPlayable() {
      return playableSegments > 0;
    },
  };
  return reception;

  function sampleDownload({ downloadTiming: times }: MediaV2WireBatch): void {
    if (!times || !timing) return;
    timing.sample('download-headers', Math.round(times.headersMs));
    timing.sample('download-body', Math.round(times.bodyMs));
    if (times.readMs !== undefined) timing.sample('download-read', Math.round(times.readMs));
    if (times.writeMs !== undefined) timing.sample('download-write', Math.round(times.writeMs));
    timing.sample('download-stage', Math.round(times.stageMs));
  }
}

/** The largest batch that `readers` at once can each fetch in good time. */
export function batchLimitAt(bytesPerSecond: number, readers: number): number {
  const bytes = Math.floor((bytesPerSecond * BATCH_SECONDS) / readers);
  return Math.max(SMALL_BATCH_BYTES, Math.min(MEDIA_V2_BATCH_MAX_BYTES, bytes));
}

function isBatchOf(batch: unknown, indices: readonly number[]): boolean {
  return (
    isExactRecord(batch, ['indices', 'wireBytes', 'ref'], ['downloadTiming']) &&
    Array.isArray(batch.indices) &&
    batch.indices.join() === indices.join() &&
    isIntegerWithin(batch.wireBytes, 16, MEDIA_V2_BATCH_MAX_BYTES) &&
    isReference(batch.ref)
  );
}
