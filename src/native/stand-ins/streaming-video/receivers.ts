import { createListeners, type Listeners, nextNotice } from '@/basics/listeners';
import { isIntegerWithin, type UnknownRecord } from '@/basics/record-checks';
import { createSingleFlight } from '@/basics/single-flight';
import { files } from '@/platform/files';
import type { ProductionResult, ReceivedSegment } from '../../streaming-video';
import { discardBatch, heldBatch } from './held-batches';
import { MAX_SEGMENTS, SEAL_BYTES, VIDEO_MAX_BYTES } from './limits';
import { finishedCopy, openSegmentStore, type SegmentStore, type StoredSegment, VIDEOS } from './segment-store';
import { openSegment } from './segment-thread';
import { holdReceiverKey, keyOf } from './transfer-keys';

/** A video that arrives. `finished` is its file, once it is whole. */
export type IncomingVideo = {
  store: SegmentStore;
  durationMs: number;
  maxSegments: number;
  reservedBytes: number;
  finished?: string;
  news: Listeners<[]>;
};

export const RECEIVING = `${VIDEOS}receiving/`;
const folderOf = (transferId: string) => `${RECEIVING}${transferId}/`;

const incoming = new Map<string, IncomingVideo>();
const opening = createSingleFlight<SegmentStore>();

export const incomingVideo = (transferId: string) => incoming.get(transferId);

/** The files of those that came whole and were forgotten since. */
const finishedFiles = new Map<string, string>();

export const finishedVideo = (transferId: string) => finishedFiles.get(transferId);

export async function installReceiver(transferId: string, keyHex: string, manifest: UnknownRecord): Promise<string> {
  const { durationMs, maxSegments, reservedBytes } = manifest;
  const isKnown =
    isIntegerWithin(durationMs, 1) &&
    isIntegerWithin(maxSegments, 2, MAX_SEGMENTS) &&
    isIntegerWithin(reservedBytes, 1, VIDEO_MAX_BYTES);
  if (!isKnown) throw new Error('Invalid video manifest');
  const handle = holdReceiverKey(transferId, keyHex);
  if (!incoming.has(transferId)) {
    const store = await opening(transferId, () => openSegmentStore(folderOf(transferId)));
    // Somebody else may have waited for it, too.
    if (!incoming.has(transferId)) {
      incoming.set(transferId, { store, durationMs, maxSegments, reservedBytes, news: createListeners() });
    }
  }
  return handle;
}

function receiverOf(handle: string) {
  const { transferId, key } = keyOf(handle);
  const video = incoming.get(transferId);
  if (!video) throw new Error('The video was released');
  return { transferId, key, video };
}

const received = ({ index, bytes, digest, uri }: StoredSegment): ReceivedSegment => ({
  index,
  kind: index === 0 ? 'init' : 'media',
  clearBytes: bytes,
  wireBytes: bytes + SEAL_BYTES,
  clearDigest: digest,
  localRef: uri,
});

export const receivedSegments = (handle: string) => receiverOf(handle).video.store.inOrder().map(received);

export async function acceptSegments(
  handle: string,
  batchRef: string,
  indices: readonly number[],
): Promise<ReceivedSegment[]> {
  const { transferId, key, video } = receiverOf(handle);
  const batch = heldBatch(batchRef, transferId);
  const accepted: ReceivedSegment[] = [];
  for (const index of indices) {
    const sealed = batch.find(segment => segment.index === index);
    if (!sealed || index >= video.maxSegments) throw new Error('The batch holds other video segments');
    const clear = await openSegment(key, sealed);
    const others = video.store.inOrder().reduce((sum, each) => sum + (each.index === index ? 0 : each.bytes), 0);
    if (others + clear.length > video.reservedBytes) throw new Error('The video is larger than announced');
    accepted.push(received(await video.store.add(index, clear)));
    video.news.notify();
  }
  // After a failure it is still the reader's to discard, or to accept once more.
  discardBatch(batchRef);
  return accepted;
}

export async function finishReceiving(handle: string, { actualBytes, actualSegments, digest }: ProductionResult) {
  const { transferId, video } = receiverOf(handle);
  const whole = await video.store.measure();
  if (whole.digest !== digest || whole.actualBytes !== actualBytes || whole.actualSegments !== actualSegments) {
    throw new Error('The received video differs from the one that was sent');
  }
  const localUri = finishedCopy('receive', transferId, digest);
  await video.store.join(localUri);
  video.finished = localUri;
  video.news.notify();
  return { localUri, actualBytes, digest };
}

/** Deletes the segments. Whoever is playing them goes on in the finished file. */
export async function forgetReceived(transferId: string): Promise<void> {
  const video = incoming.get(transferId);
  if (video?.finished) finishedFiles.set(transferId, video.finished);
  incoming.delete(transferId);
  // What an earlier run of the page has left, too.
  await (video ? video.store.remove() : files.remove(folderOf(transferId)));
}

/** The content from the first byte on, as it arrives, until the video is whole. */
export async function* growingContent(
  video: IncomingVideo,
  signal: AbortSignal,
): AsyncGenerator<Uint8Array<ArrayBuffer>> {
  let at = 0;
  for (let index = 0; !signal.aborted; ) {
    const { finished } = video;
    if (finished) {
      const piece = await files.read(finished, at, 2 ** 20);
      if (!piece.length) return;
      at += piece.length;
      yield piece;
    } else if (video.store.get(index)) {
      const piece = await video.store.read(index).catch((error: unknown) => {
        if (!video.finished) throw error;
      });
      // It has just become part of the finished file.
      if (!piece) continue;
      index++;
      at += piece.length;
      yield piece;
    } else {
      await nextNotice(video.news, signal);
    }
  }
}
