/*
 * Settles an outgoing streamed video after the fact, working from its stored resume record. A
 * video the server has in full gets its final card, though a record is first checked against the
 * sender's local copy. For an unsettled one the server is asked how far it came, or told to cancel
 * it. Each path ends in the chat's message or in a reply for the caller, and the chat is checked
 * again after waits, since it may have closed or changed meanwhile. A cancellation runs in a fixed
 * order: server first, then the record, then the card and the queue.
 */
import { followWithin } from '@/basics/abort';
import { isRecord } from '@/basics/record-checks';
import type { Attachment } from '@/core/formats/attachment';
import { findMessage } from '@/model/messages/history-merge';
import { type MediaV2Result, mediaV2FinalCard } from '@/model/messages/streaming-video-card';
import type { MediaV2StartReply } from '@/net/api/frames/media-v2-records';
import { MEDIA_V2_TERMINAL_CANCEL_TIMEOUT_MS } from '../../../media/streaming/limits';
import { guardTransfer } from '../../../media/transfer/transfer-guard';
import type { ChatCore } from '../../conversation/chat-core';
import type { OutgoingVideos, VideoSendingChat } from './outgoing-videos';
import { changeMediaV2Resume, type MediaV2OutgoingResume } from './resume-record';
import { mediaV2OutgoingBinding, NO_SERVER } from './video-binding';

type SentStatus = 'queued' | 'delivered';

/** The server has all of the video: its message shows what it became. */
export function commitSentVideo(
  chat: ChatCore,
  id: string,
  provisional: Attachment,
  result: MediaV2Result,
  status: SentStatus,
): Promise<void> {
  // The spread order matters: the final card overrides the old fields, and the status comes last
  // so that nothing before it can set it. A card already 'delivered' stays so even when 'queued'
  // is passed.
  return chat.changeMessage({ id, from: 'me' }, card => ({
    ...card,
    ...mediaV2FinalCard(provisional, result),
    // The receipt may have been faster.
    status: card.status === 'delivered' ? 'delivered' : status,
  }));
}

/** The same from the stored record, once the sender's own copy was found. */
export async function commitMediaV2ResumeFinal(
  chat: ChatCore,
  id: string,
  { attachment, final, received }: MediaV2OutgoingResume,
  status: SentStatus,
): Promise<void> {
  const runtime = chat.hooks.mediaV2();
  // A record without `final` has no digest or size to look the copy up by, so nothing can be
  // committed from it.
  if (!runtime || !final) throw new Error('Локальный итог потокового видео недоступен.');
  const { digest, actualBytes: bytes } = final;
  const signal = chat.historySignal();
  const copy = await runtime.resource({ transferId: id, direction: 'send', digest, bytes, signal });
  chat.assertOpen();
  // A copy of any other length than the record names is refused before the message is touched.
  if (!copy?.uri || copy.bytes !== bytes) throw new Error('Локальный итог потокового видео повреждён.');
  const card = findMessage(chat.messages, { id, from: 'me' });
  if (!card || card.deleted) throw new Error('Локальная карточка потокового видео отсутствует.');
  // A record marked `received` wins over the caller's status: 'queued' becomes 'delivered'.
  await commitSentVideo(chat, id, attachment, final, received ? 'delivered' : status);
}

/** Asks the server how far a transfer came. */
export async function recoverMediaV2Outgoing(
  chat: ChatCore,
  id: string,
  { manifest, box, time, attachment, options }: MediaV2OutgoingResume,
  signal: AbortSignal,
): Promise<MediaV2StartReply> {
  const { checkpoint } = manifest;
  // This protocol goes through a transport bound to the transfer, the others through the chat's
  // own server connection, which therefore has to exist only for them.
  if (checkpoint.protocol === 'secure-v3') {
    const { transport } = await mediaV2OutgoingBinding(chat, { id, checkpoint, time, attachment, options, signal });
    const reply = await transport.recover!({ ...manifest, box, signal });
    chat.assertSending(signal);
    return reply as MediaV2StartReply;
  }
  const { server, peer } = chat;
  if (!server) throw new Error(NO_SERVER);
  // Made before the request and called after it, so that a reply which crossed a change of
  // connection or profile is thrown away.
  const check = guardTransfer(chat, 'Подключение или профиль изменились. Откройте чат снова.');
  const reply = await server.recoverMediaV2(peer, id, manifest, box, signal);
  chat.assertSending(signal);
  check();
  return reply;
}

/** Carries out a cancellation that was decided before, and shows it. */
export async function finishMediaV2TerminalCancel(
  videos: OutgoingVideos,
  id: string,
  record: MediaV2OutgoingResume,
  signal: AbortSignal,
): Promise<void> {
  const { chat } = videos;
  // A pending cancellation still has to reach the server. One already marked `cancelled` skips
  // that and only repeats the local steps, so a run that broke off after the record was changed
  // can be finished by another.
  if (record.terminalCancelPending) {
    await cancelOnServer(chat, id, record, signal);
    await changeMediaV2Resume(chat, id, current => {
      // The record is looked at again inside the change, because it may have been replaced while
      // the server was answering.
      if (!current?.terminalCancelPending) throw new Error('Очередь отмены потокового видео изменилась.');
      const { terminalCancelPending: _, ...rest } = current;
      return { ...rest, cancelled: true };
    });
  } else if (!record.cancelled) {
    throw new Error('Очередь отмены потокового видео отсутствует.');
  }
  await markMediaV2OutgoingCancelled(videos, id);
}

/** The video will never be sent: its message says so. */
export async function markMediaV2OutgoingCancelled(videos: OutgoingVideos, id: string): Promise<void> {
  const { chat } = videos;
  // Only a card that is still open is marked; one that has reached another state is returned as it
  // was.
  await chat.changeMessage({ id, from: 'me' }, card =>
    card.mediaV2?.state === 'open' ? { ...card, mediaDownload: 'failed', mediaV2SendCancelled: true } : card,
  );
  videos.forget(id);
  chat.departures.errors.delete(id);
  freeLane(chat, id);
}

/** Photos and files no longer wait behind this video. */
export function freeLane(chat: VideoSendingChat, id: string): void {
  // The outbox is flushed only if the queue really had this video pending.
  if (chat.departures.queue.cancelPending(id)) chat.outbox.flushOutbox();
}

async function cancelOnServer(
  chat: ChatCore,
  id: string,
  { manifest, time, attachment, options }: MediaV2OutgoingResume,
  signal: AbortSignal,
): Promise<void> {
  const { checkpoint } = manifest;
  const { transport } = await mediaV2OutgoingBinding(chat, { id, checkpoint, time, attachment, options, signal });
  chat.assertSending(signal);
  // The request gets a signal of its own, which ends with the caller's or when the time is up.
  const { controller, close } = followWithin(MEDIA_V2_TERMINAL_CANCEL_TIMEOUT_MS, signal);
  try {
    const address = { sender: chat.identity.publicKey, recipient: chat.peer, id, checkpoint };
    const reply = await transport.cancel({ ...address, signal: controller.signal });
    if (!isRecord(reply) || reply.cancelled !== true) throw new Error('Сервер не подтвердил отмену потокового видео.');
  } catch (error) {
    // Tells the two ends apart: if only the inner signal is aborted, the time ran out. If the
    // caller's is aborted too, the original error goes on.
    const isLate = controller.signal.aborted && !signal.aborted;
    throw isLate ? new Error('Время отмены потокового видео истекло.') : error;
  } finally {
    close();
  }
  // The caller may have stopped just as the reply came; then the record keeps its pending mark.
  chat.assertSending(signal);
}
