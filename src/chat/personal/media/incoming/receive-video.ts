import { followSignals } from '@/basics/abort';
import { readableNetworkError, readableStorageError, STORAGE_FULL_NOTICE } from '@/core/i18n/readable-errors';
import {
  beginMediaReceiveProgress,
  type MediaReceiveHandle,
  readMediaReceiveProgress,
} from '@/core/storage/media/receive-progress';
import { beginMediaTransferTrace } from '@/core/storage/media/transfer-diagnostics';
import { mediaV2FinalCard } from '@/model/messages/streaming-video-card';
import { ServerRequestError } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import type { MediaV2Runtime } from '../../../media/runtime/native-runtime';
import { createMediaV2ReceiverEngine } from '../../../media/streaming/content-key';
import { MediaV2ReceiveWaiting } from '../../../media/streaming/failures';
import { assertSameMediaV2Manifest, type MediaV2ReceiveJournal } from '../../../media/streaming/receive-journal';
import type { MediaV2ReceiveProgress, MediaV2ReceiveResult } from '../../../media/streaming/receive-options';
import { receiveMediaV2 } from '../../../media/streaming/receiver';
import type { IncomingVideos } from './incoming-videos';
import { addressOf, bindReceiver } from './receiver-binding';
import { incomingCard, isAwaited, isComplete, tellProcessed } from './video-card';

/** How long nothing may come of a video that its sender is still encoding. */
const IDLE_MS = 15_000;
const PATIENT_IDLE_MS = 30_000;

export type RunningReceive = {
  /** Settles when nothing of it is written any more. It never fails. */
  readonly work: Promise<void>;
  cancel(): void;
};

/** Fetches a video behind its message, which shows how it goes. */
export function startReceiving(
  videos: IncomingVideos,
  runtime: MediaV2Runtime,
  server: ServerClient,
  journal: MediaV2ReceiveJournal,
): void {
  const { controller, close } = followSignals(videos.chat.historySignal());
  const { id } = journal;
  const work = receiveToEnd(videos, runtime, server, journal, controller.signal)
    .catch(() => {})
    .finally(() => {
      close();
      // Not before its failure is noted: another attempt could have begun by then.
      videos.mediaV2Receives.delete(id);
    });
  videos.mediaV2Receives.set(id, { work, cancel: () => controller.abort() });
}

async function receiveToEnd(
  videos: IncomingVideos,
  runtime: MediaV2Runtime,
  server: ServerClient,
  journal: MediaV2ReceiveJournal,
  signal: AbortSignal,
): Promise<void> {
  const { chat } = videos;
  const { id, manifest } = journal;
  const reference = { id, from: 'peer' };
  const progress = beginMediaReceiveProgress(chat, reference, manifest.reservedBytes, manifest.maxSegments);
  try {
    await receive(videos, runtime, journal, progress, signal);
    // The headers of others come again by themselves.
    if (journal.kind === 'secure') videos.reconcileNow(server);
  } catch (error) {
    if (signal.aborted) {
      runtime.forgetPlayable(id);
      progress.fail();
    } else await noteFailure(videos, runtime, server, journal, progress, error);
  } finally {
    // The message was deleted while its video came in: that may have written something since.
    if (signal.aborted && !chat.closed) await runtime.removeTransfer(id, 'receive');
  }
}

async function receive(
  videos: IncomingVideos,
  runtime: MediaV2Runtime,
  journal: MediaV2ReceiveJournal,
  progress: MediaReceiveHandle,
  signal: AbortSignal,
): Promise<void> {
  const { chat } = videos;
  const { id } = journal;
  const { transport, authenticated, assertCurrent } = bindReceiver(chat, runtime, journal);
  const isPatient = runtime.fastReceiveReconcile || runtime.receiver.contiguousOnly;
  const result = await receiveMediaV2({
    ...addressOf(chat, journal),
    box: journal.kind === 'pair' ? journal.box : journal.descriptor.control,
    engine: createMediaV2ReceiverEngine({ authenticated, native: { ...runtime.keys, ...runtime.receiver } }),
    transport,
    signal,
    assertCurrent,
    openIdleMs: runtime.fastReceiveReconcile ? PATIENT_IDLE_MS : IDLE_MS,
    ...(isPatient && { firstDataIdleMs: PATIENT_IDLE_MS }),
    timing: beginMediaTransferTrace('receive'),
    onOpen: manifest => assertSameMediaV2Manifest(manifest, journal.manifest),
    onProgress: progressReporter(progress),
    onPlayable(uri) {
      runtime.rememberPlayable(id, uri);
      chat.publishMessages();
    },
  });
  if (await commitMediaV2Receive(videos, journal, runtime, result, progress)) await tellProcessed(chat, id);
}

/** A video is here whole: its message shows it, and then its sender and the server hear. False when it was deleted. */
async function commitMediaV2Receive(
  videos: IncomingVideos,
  { id, attachment }: MediaV2ReceiveJournal,
  runtime: MediaV2Runtime,
  { manifest, actualBytes, acknowledge }: MediaV2ReceiveResult,
  progress: MediaReceiveHandle,
): Promise<boolean> {
  const { chat } = videos;
  const trace = beginMediaTransferTrace('receive', actualBytes);
  const timed = async (phase: 'receive-history' | 'receive-ack', work: () => Promise<void>) => {
    const end = trace.span(phase);
    await work().finally(() => end());
  };
  try {
    await timed('receive-history', () =>
      chat.changeMessage({ id, from: 'peer' }, ({ mediaDownload: _, mediaV2NativeOnly: __, ...card }) =>
        card.mediaV2Unavailable ? undefined : { ...card, ...mediaV2FinalCard(attachment, manifest) },
      ),
    );
    const card = incomingCard(chat, id);
    if (!card || !isComplete(card)) {
      trace.finish('cancelled');
      return false;
    }
    progress.finish();
    await timed('receive-ack', () => videos.acknowledgeFinalMediaV2(id, () => acknowledge(chat.historySignal())));
    runtime.forgetPlayable(id);
    trace.finish('ok');
    return true;
  } catch (error) {
    trace.finish('error');
    throw error;
  }
}

function progressReporter(progress: MediaReceiveHandle): (report: MediaV2ReceiveProgress) => void {
  let received = 0;
  let reports = 0;
  return ({ phase, receivedBytes, actualBytes }) => {
    if (actualBytes !== undefined) progress.setTotal(actualBytes);
    if (phase === 'awaiting') progress.waiting();
    else if (phase === 'verifying') progress.verifying();
    else if (receivedBytes > received) progress.part(reports++, receivedBytes - received);
    received = receivedBytes;
  };
}

async function noteFailure(
  videos: IncomingVideos,
  runtime: MediaV2Runtime,
  server: ServerClient,
  journal: MediaV2ReceiveJournal,
  progress: MediaReceiveHandle,
  error: unknown,
): Promise<void> {
  const { chat } = videos;
  const { id } = journal;
  if (error instanceof MediaV2ReceiveWaiting) {
    const isPatient = runtime.fastReceiveReconcile || runtime.receiver.contiguousOnly;
    return videos.rememberMediaV2Waiting(id, error.segmentCount, isPatient ? server : undefined);
  }
  runtime.forgetPlayable(id);
  const card = incomingCard(chat, id);
  const isHere = card !== undefined && isComplete(card);
  if (isHere) progress.finish();
  else progress.fail();
  if (!card) return;
  const isGone = isTransferGone(error) && (await videos.confirmedMediaV2TerminalStatus(journal, server));
  // Deleted since: nobody waits for it.
  if (!incomingCard(chat, id)) return;
  const text = isGone ? 'Медиа больше недоступно.' : textOf(error as Error, journal);
  const isDiskFull = !isHere && readableStorageError(text) === STORAGE_FULL_NOTICE;
  const received = readMediaReceiveProgress(chat, { id, from: 'peer' })?.received ?? 0;
  // Its segments and the file that is made of them lie here together for a moment.
  const room = isDiskFull ? 2 * journal.manifest.reservedBytes : 0;
  const isNews = videos.failed.note(id, { text, received, room });
  // Where the whole video is here, only the server has forgotten it.
  if (isNews && !(isGone && isHere)) chat.hooks.error(text);
  if (isGone) return videos.end(id);
  // Its beginning would take the room of all else that comes.
  if (isDiskFull) await runtime.removeTransfer(id, 'receive').catch(() => {});
  await chat.changeMessage({ id, from: 'peer' }, current =>
    isAwaited(current) && current.mediaDownload === 'pending' ? { ...current, mediaDownload: 'failed' } : undefined,
  );
}

/** The server no longer knows the transfer, as far as one request can tell. */
export function isTransferGone(error: unknown): boolean {
  return error instanceof ServerRequestError && (error.status === 404 || error.status === 410);
}

/** What the device's module says of its failures is for developers, unless screens know what it means. */
function textOf({ message }: Error, { kind }: MediaV2ReceiveJournal): string {
  if (/[а-яё]/i.test(readableStorageError(readableNetworkError(message)))) return message;
  return kind === 'pair' ? 'Не удалось получить потоковое видео.' : 'Не удалось получить защищённое потоковое видео.';
}
