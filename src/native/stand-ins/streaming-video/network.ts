import { concatBytes } from '@noble/ciphers/utils.js';
import { followWithin } from '@/basics/abort';
import { createListeners } from '@/basics/listeners';
import { streamingFetch } from '@/platform/http';
import type { HeldBatch } from '../../streaming-video';
import { holdBatch } from './held-batches';
import { decodeBatch, encodeBatch } from './segment-batch';
import type { SealedSegment } from './segment-sealing';

const SHORTEST_UPLOAD = 120_000;
/** A server waits no longer than five minutes for a request. */
const LONGEST_UPLOAD = 280_000;
const LONGEST_REPLY = 65_536;

type Headers = Readonly<Record<string, string>>;

/** Told for each piece of a download that arrives. */
export const downloadActivity = createListeners<[{ requestId: string }]>();

const running = new Map<string, AbortController>();

export function cancelRequest(requestId: string): void {
  running.get(requestId)?.abort();
}

const send = (url: string, headers: Headers, signal: AbortSignal, body?: Uint8Array<ArrayBuffer>) =>
  streamingFetch(url, {
    method: body ? 'POST' : 'GET',
    headers,
    body,
    signal,
    // A token goes to the server that it was given for, and nowhere else.
    redirect: 'error',
    credentials: 'omit',
    cache: 'no-store',
  });

/** Where the network is too slow for a batch, the next ones have more time: otherwise none would ever get through. */
let uploadTime = SHORTEST_UPLOAD;

const uploadFailure = (reason: string) => new Error(`RIVU_APP_MEDIA_V2_UPLOAD_V1:${reason}`);

/** Callers decide by the reason in the failure whether to try again. */
export async function uploadBatch(
  requestId: string,
  url: string,
  headers: Headers,
  transferId: string,
  seal: () => Promise<SealedSegment[]>,
): Promise<string> {
  const control = new AbortController();
  running.set(requestId, control);
  const { controller: limited, close } = followWithin(uploadTime, control.signal);
  const begun = performance.now();
  const stopped = () => (control.signal.aborted ? 'cancelled' : limited.signal.aborted ? 'timeout' : undefined);
  try {
    const batch = await seal()
      .then(segments => encodeBatch(transferId, segments))
      .catch(() => Promise.reject(uploadFailure('local')));
    if (stopped()) throw uploadFailure(stopped()!);
    const reply = await send(url, headers, limited.signal, batch).catch(() =>
      Promise.reject(uploadFailure(stopped() ?? 'network')),
    );
    if (reply.status >= 400 && reply.status < 600) throw uploadFailure(`http-${reply.status}`);
    const text = await reply.text().catch(() => Promise.reject(uploadFailure(stopped() ?? 'network')));
    if (!reply.ok || text.length > LONGEST_REPLY) throw uploadFailure('response');
    if (performance.now() - begun < SHORTEST_UPLOAD / 2) uploadTime = SHORTEST_UPLOAD;
    return text;
  } finally {
    if (stopped() === 'timeout') uploadTime = LONGEST_UPLOAD;
    close();
    running.delete(requestId);
  }
}

type Download = {
  transferId: string;
  end: number;
  reader: ReadableStreamDefaultReader<Uint8Array>;
  waiting: Uint8Array;
  headersMs: number;
};

const downloads = new Map<string, Download>();

export async function openDownload(
  requestId: string,
  url: string,
  headers: Headers,
  transferId: string,
  end: number,
): Promise<void> {
  const control = new AbortController();
  running.set(requestId, control);
  const start = performance.now();
  try {
    const response = await send(url, headers, control.signal);
    if (!response.ok || !response.body) throw new Error(`The server answered ${response.status}`);
    downloads.set(requestId, {
      transferId,
      end,
      reader: response.body.getReader(),
      waiting: new Uint8Array(),
      headersMs: performance.now() - start,
    });
  } catch (error) {
    running.delete(requestId);
    throw error;
  }
}

/** The next batch of the stream, or null at its end. */
export async function nextBatch(requestId: string): Promise<HeldBatch | null> {
  const download = downloads.get(requestId);
  if (!download) throw new Error('The download was closed');
  const start = performance.now();
  for (;;) {
    const batch = decodeBatch(download.waiting, download.transferId);
    if (batch) {
      download.waiting = download.waiting.subarray(batch.length);
      if (batch.segments.some(({ index }) => index >= download.end)) throw new Error('Invalid video segment batch');
      const bodyMs = performance.now() - start;
      const { headersMs } = download;
      download.headersMs = 0;
      return { ...holdBatch(download.transferId, batch.segments), downloadTiming: { headersMs, bodyMs, stageMs: 0 } };
    }
    const pieces = [download.waiting];
    let length = download.waiting.length;
    // Several pieces at once: they are small, and each joining copies all that waits.
    const enough = length + Math.max(65_536, length);
    while (length < enough) {
      const { done, value } = await download.reader.read();
      if (done) {
        if (!length) return null;
        if (pieces.length === 1) throw new Error('The video download broke off');
        break;
      }
      pieces.push(value);
      length += value.length;
      downloadActivity.notify({ requestId });
    }
    download.waiting = concatBytes(...pieces);
  }
}

export function closeDownload(requestId: string): void {
  running.get(requestId)?.abort();
  running.delete(requestId);
  downloads
    .get(requestId)
    ?.reader.cancel()
    .catch(() => {});
  downloads.delete(requestId);
}

/** One batch by itself: exactly `indices`, in that order. */
export async function readBatch(
  requestId: string,
  url: string,
  headers: Headers,
  transferId: string,
  indices: readonly number[],
): Promise<HeldBatch> {
  try {
    await openDownload(requestId, url, headers, transferId, Number.POSITIVE_INFINITY);
    const batch = await nextBatch(requestId);
    if (batch?.indices.join() !== indices.join()) throw new Error('The server sent other video segments');
    return batch;
  } finally {
    closeDownload(requestId);
  }
}
