/*
 * Moves sealed segments between the device's module and a server, either batch by batch or as one
 * long download. An exchange runs under an id made here, by which an abort reaches the module. A
 * batch that arrives after the abort is discarded, since the device would go on holding it.
 * Uploads and reads leave this to `request`; a download keeps one id from open to close and looks
 * after it itself.
 */
import { isRecord } from '@/basics/record-checks';
import { hex } from '@/core/crypto/codecs';
import { randomBytes } from '@/platform/random';
import type { MediaV2Wire, MediaV2WireBatch } from '../streaming/native-side';
import { offered, required, throwIfCancelled } from './native-operations';

type Upload = Parameters<MediaV2Wire['upload']>[0];
type Read = Parameters<MediaV2Wire['read']>[0];
type Download = Parameters<NonNullable<MediaV2Wire['download']>>[0];

const newRequestId = () => hex(randomBytes(16));
/**
 * Takes the place of a signal that the caller didn't give, so that the code below needs no second
 * path.
 */
const never = new AbortController().signal;

/** Sends sealed segments. Gives the server's reply, unread. */
export async function uploadBatch({
  origin,
  path,
  headers,
  transferId,
  segments,
  signal,
  timing,
}: Upload): Promise<unknown> {
  const endSpan = timing?.span('upload-native');
  try {
    const reply: unknown = await request(signal, id =>
      required('mediaV2UploadBatch')(id, origin, path, headers, transferId, segments),
    );
    // The module may give the reply as JSON text or as a value that is already parsed.
    return typeof reply === 'string' ? parseReply(reply) : reply;
  } finally {
    endSpan?.();
  }
}

/** Fetches sealed segments, which the device then holds. */
export function readBatch({ origin, path, headers, transferId, indices, signal }: Read): Promise<MediaV2WireBatch> {
  return request(
    signal,
    id => required('mediaV2ReadBatch')(id, origin, path, headers, transferId, indices),
    batch => discard(batch),
  );
}

/** One download of many segments, in pieces. Each piece is gone when the next one is asked for. */
export async function* downloadBatches({
  origin,
  path,
  headers,
  transferId,
  from,
  end,
  signal = never,
  onActivity,
}: Download): AsyncGenerator<MediaV2WireBatch, void> {
  throwIfCancelled(signal);
  const id = newRequestId();
  const missing = 'Поток загрузки видео недоступен.';
  // All three are looked up before anything is opened, so a module that lacks one fails without
  // leaving a download behind.
  const open = required('mediaV2OpenDownload', missing);
  const next = required('mediaV2NextDownload', missing);
  const close = required('mediaV2CloseDownload', missing);
  // While the loop waits in `next` it can't look at the signal, so the listener has to close the
  // download from outside.
  const stop = () => void close(id).catch(() => {});
  signal.addEventListener('abort', stop);
  // Listens before the download opens, so that no early news is missed. The events carry a request
  // id because they may belong to another download.
  const activity =
    onActivity && offered('mediaV2DownloadActivitySupported')?.()
      ? required('addListener')('onMediaV2DownloadActivity', event => {
          if (event.requestId === id && !signal.aborted) onActivity();
        })
      : undefined;
  try {
    await open(id, origin, path, headers, transferId, from, end);
    throwIfCancelled(signal);
    for (let batch = await next(id); batch; batch = await next(id)) {
      try {
        throwIfCancelled(signal);
        yield batch;
      } finally {
        // Runs when the consumer asks for the next batch, and also when it leaves its loop early.
        // Whatever it needs from the batch must be done by then.
        await discard(batch);
      }
      throwIfCancelled(signal);
    }
  } finally {
    signal.removeEventListener('abort', stop);
    activity?.remove();
    // Reached after a failed open and after `stop`, too, so an id can be closed twice. A failure
    // here must not hide the one that ended the download.
    await close(id).catch(() => {});
  }
}

/** Runs one exchange under an id of its own, by which an abort ends it. What still comes then goes to `drop`. */
async function request<Reply>(
  signal: AbortSignal = never,
  exchange: (id: string) => Promise<Reply>,
  drop?: (reply: Reply) => Promise<void>,
): Promise<Reply> {
  throwIfCancelled(signal);
  const id = newRequestId();
  const cancel = () => void offered('mediaV2CancelNetwork')?.(id).catch(() => {});
  signal.addEventListener('abort', cancel);
  try {
    const reply = await exchange(id);
    // Must come before the throw, after which nobody would know the batch's reference any more.
    if (signal.aborted) await drop?.(reply);
    throwIfCancelled(signal);
    return reply;
  } finally {
    signal.removeEventListener('abort', cancel);
  }
}

async function discard(batch: unknown): Promise<void> {
  if (!isRecord(batch) || typeof batch.ref !== 'string') return;
  await offered('mediaV2DiscardReadBatch')?.(batch.ref).catch(() => {});
}

function parseReply(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new Error('Нативный модуль вернул повреждённый ответ.');
  }
}
