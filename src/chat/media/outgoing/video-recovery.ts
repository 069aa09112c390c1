/*
 * Settles streaming video transfers whose outcome has to be recovered from a stored resume record.
 * A finished one gets its final card after the sender's copy is checked, an unclear one is asked
 * about on the server, and a cancelled one is confirmed there, recorded, and then shown on the
 * message. Most steps await something, so the state of the chat is checked again before its result
 * is used. Ending a cancellation also frees the send queue that waited behind the video.
 */
import { followWithin } from '@/basics/abort';
import { isRecord } from '@/basics/record-checks';
import type { Attachment } from '@/core/formats/attachment';
import { findMessage } from '@/model/messages/history-merge';
import { type MediaV2Result, mediaV2FinalCard } from '@/model/messages/streaming-video-card';
import type { MediaV2StartReply } from '@/net/api/frames/media-v2-records';
import type { Conversation } from '../../personal/conversation/conversation';
import { MEDIA_V2_TERMINAL_CANCEL_TIMEOUT_MS } from '../transfer/limits';
import { guardTransfer } from '../transfer/transfer-guard';
import type { MediaV2OutgoingResume } from './resume-record';
import { NO_SERVER } from './video-binding';

type SentStatus = 'queued' | 'delivered';

export const videoRecoveryOperations = {
  /** The server has all of the video: its message shows what it became. */
  commitSentVideo(
    this: Conversation,
    id: string,
    provisional: Attachment,
    result: MediaV2Result,
    status: SentStatus,
  ): Promise<void> {
    // The final card's fields replace those of the stored card, and the status comes last so that
    // it wins. If a card is already 'delivered' and this is called with 'queued', it stays
    // 'delivered'.
    return this.changeMessage({ id, from: 'me' }, card => ({
      ...card,
      ...mediaV2FinalCard(provisional, result),
      // The receipt may have been faster.
      status: card.status === 'delivered' ? 'delivered' : status,
    }));
  },

  markVideoDelivered(this: Conversation, id: string): Promise<void> {
    return this.changeMessage({ id, from: 'me' }, card => ({ ...card, status: 'delivered' }));
  },

  /** The same from the stored record, once the sender's own copy was found. */
  async commitMediaV2ResumeFinal(
    this: Conversation,
    id: string,
    { attachment, final }: MediaV2OutgoingResume,
    status: SentStatus,
  ): Promise<void> {
    const runtime = this.hooks.mediaV2();
    // Without a runtime or a recorded result nothing is changed, and the message keeps its present
    // card.
    if (!runtime || !final) throw new Error('Локальный итог потокового видео недоступен.');
    const { digest, actualBytes: bytes } = final;
    const signal = this.historySignal();
    const copy = await runtime.resource({ transferId: id, direction: 'send', digest, bytes, signal });
    // The lookup took time, in which the chat may have been closed.
    this.assertOpen();
    // The copy must have a location and exactly the recorded length, or the card would promise a
    // video that this device can't show.
    if (!copy?.uri || copy.bytes !== bytes) throw new Error('Локальный итог потокового видео повреждён.');
    // Looked up only after the await, so a message deleted in the meantime isn't given a final
    // card.
    const card = findMessage(this.messages, { id, from: 'me' });
    if (!card || card.deleted) throw new Error('Локальная карточка потокового видео отсутствует.');
    await this.commitSentVideo(id, attachment, final, status);
  },

  /** Asks the server how far a transfer came. */
  async recoverMediaV2Outgoing(
    this: Conversation,
    id: string,
    { manifest, box }: MediaV2OutgoingResume,
    signal: AbortSignal,
  ): Promise<MediaV2StartReply> {
    const { server, peer } = this;
    if (!server) throw new Error(NO_SERVER);
    // Made before the request and called after it: a reply that comes once the connection or
    // profile has changed is thrown away.
    const check = guardTransfer(this, 'Подключение или профиль изменились. Откройте чат снова.');
    const reply = await server.recoverMediaV2(peer, id, manifest, box, signal);
    this.assertSending(signal);
    check();
    return reply;
  },

  /** Carries out a cancellation that was decided before, and shows it. */
  async finishMediaV2TerminalCancel(
    this: Conversation,
    id: string,
    record: MediaV2OutgoingResume,
    signal: AbortSignal,
  ): Promise<void> {
    // There are three cases. A pending cancellation goes to the server first, one already marked
    // cancelled only has its message updated, and a record with neither mark is an error. Running
    // this again after an interruption therefore continues where it stopped.
    if (record.terminalCancelPending) {
      await cancelOnServer(this, id, record, signal);
      // Runs only after the server's confirmation. If the request fails, the pending mark stays in
      // the record and the cancellation can be tried again.
      await this.changeMediaV2Resume(id, current => {
        // The record may have changed during the request, so the current one is checked, not the
        // one passed in.
        if (!current?.terminalCancelPending) throw new Error('Очередь отмены потокового видео изменилась.');
        // Takes the pending mark out of the record altogether, so that it never stands beside
        // `cancelled`.
        const { terminalCancelPending: _, ...rest } = current;
        return { ...rest, cancelled: true };
      });
    } else if (!record.cancelled) {
      throw new Error('Очередь отмены потокового видео отсутствует.');
    }
    await this.markMediaV2OutgoingCancelled(id);
  },

  /** The video will never be sent: its message says so. */
  async markMediaV2OutgoingCancelled(this: Conversation, id: string): Promise<void> {
    // Only a card that is still open is marked; one in another state is handed back as it is. The
    // job, the error and the place in the queue are cleared in either case.
    await this.changeMessage({ id, from: 'me' }, card =>
      card.mediaV2?.state === 'open' ? { ...card, mediaDownload: 'failed', mediaV2SendCancelled: true } : card,
    );
    this.mediaV2Jobs.delete(id);
    this.outgoingErrors.delete(id);
    freeLane(this, id);
  },
};

/** Photos and files no longer wait behind this video. */
export function freeLane(chat: Conversation, id: string): void {
  // The outbox is flushed only if the queue says that it cancelled something for this id.
  if (chat.messageSendQueue.cancelPending(id)) chat.flushOutbox();
}

async function cancelOnServer(
  chat: Conversation,
  id: string,
  { manifest, time, attachment, options }: MediaV2OutgoingResume,
  signal: AbortSignal,
): Promise<void> {
  const { checkpoint } = manifest;
  const { transport } = await chat.mediaV2OutgoingBinding({ checkpoint, time, attachment, options, signal });
  // Getting the binding is asynchronous, so nothing is sent to the server if sending has ended
  // meanwhile.
  chat.assertSending(signal);
  // This controller aborts after the time limit or together with the caller's signal, whichever is
  // first.
  const { controller, close } = followWithin(MEDIA_V2_TERMINAL_CANCEL_TIMEOUT_MS, signal);
  try {
    const address = { sender: chat.identity.publicKey, recipient: chat.peer, id, checkpoint };
    const reply = await transport.cancel({ ...address, signal: controller.signal });
    // Any reply but a record whose `cancelled` is exactly true counts as no confirmation.
    if (!isRecord(reply) || reply.cancelled !== true) throw new Error('Сервер не подтвердил отмену потокового видео.');
  } catch (error) {
    // If only the inner controller has aborted, the time ran out and the error says so; a stop by
    // the caller keeps its own error.
    const isLate = controller.signal.aborted && !signal.aborted;
    throw isLate ? new Error('Время отмены потокового видео истекло.') : error;
  } finally {
    close();
  }
  // Keeps a confirmation that arrives after sending has ended from going on to change the stored
  // record.
  chat.assertSending(signal);
}
