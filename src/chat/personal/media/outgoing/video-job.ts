import { followSignals, isAbortError } from '@/basics/abort';
import { quietly } from '@/basics/quietly';
import { failureText } from '@/core/i18n/failure-text';
import { beginMediaTransferTrace } from '@/core/storage/media/transfer-diagnostics';
import { sameRecord } from '@/model/messages/history-lists';
import { findMessage } from '@/model/messages/history-merge';
import { parseMediaV2StartResponse } from '@/net/api/frames/media-v2-records';
import type { MediaV2SenderControl } from '../../../media/streaming/content-key';
import { MediaV2TerminalProducerError } from '../../../media/streaming/failures';
import type { MediaV2Producer } from '../../../media/streaming/native-side';
import type { MediaV2Plan } from '../../../media/streaming/records';
import type { MediaV2SendOptions, MediaV2SendResult } from '../../../media/streaming/send-options';
import { sendMediaV2 } from '../../../media/streaming/sender';
import type { MediaV2SenderTransport } from '../../../media/streaming/transport';
import { beginReelSendProgress, type ReelSendHandle } from '../../../media/transfer/send-progress';
import type { ChatCore } from '../../conversation/chat-core';
import type { OutgoingVideos, VideoSendingChat } from './outgoing-videos';
import {
  changeMediaV2Resume,
  loadMediaV2Resume,
  type MediaV2OutgoingResume,
  removeMediaV2Resume,
} from './resume-record';
import type { BoundVideo } from './video-binding';
import { commitMediaV2ResumeFinal, commitSentVideo, freeLane, markMediaV2OutgoingCancelled } from './video-recovery';

/** A video whose message is stored, with all that its transfer needs. */
export type OutgoingVideo = BoundVideo & {
  readonly plan: MediaV2Plan;
  readonly producer: MediaV2Producer;
  readonly crypto: MediaV2SenderControl;
  readonly transport: MediaV2SenderTransport;
  readonly signal: AbortSignal;
};

export type MediaV2Job = {
  /** One attempt to send the video. */
  run(): Promise<void>;
  /** The message is being deleted, or the chat closes: ends the attempt that is running. */
  cancel(): void;
  /** All of it has left, perhaps in an earlier attempt: what the device held for the sending goes. The own copy stays. */
  finish(): Promise<void>;
};

type CancelMark = Pick<MediaV2OutgoingResume, 'terminalCancelPending' | 'cancelled'>;

/** The sending of one video. It stays with the chat until it has succeeded or can't: a retry goes on where it stood. */
export function createMediaV2Job(videos: OutgoingVideos, video: OutgoingVideo): MediaV2Job {
  const { chat } = videos;
  const { id, signal } = video;
  let running: AbortController | undefined;
  let isDeleted = false;
  const kept = keptUntilDeleted(chat, video, () => isDeleted);
  const attempt = async () => {
    const { controller, close } = followSignals(signal, chat.historySignal());
    running = controller;
    try {
      await sendVideo(videos, kept, controller.signal);
    } finally {
      close();
      // It may have written something since.
      if (isDeleted) await chat.hooks.mediaV2()?.removeTransfer(id, 'send');
    }
  };
  return {
    run: attempt,
    cancel() {
      isDeleted = !chat.closed;
      running?.abort();
    },
    finish: () => quietly(() => video.producer.release?.(id)),
  };
}

async function sendVideo(videos: OutgoingVideos, video: OutgoingVideo, signal: AbortSignal): Promise<void> {
  const { chat } = videos;
  const { id, attachment } = video;
  const progress = beginReelSendProgress(chat, id, attachment.bytes);
  try {
    const result = await sendMediaV2(sendOptions(chat, video, signal, progress));
    chat.assertSending(signal);
    // A replaced message that couldn't be deleted at first: only the record knows of it, and that goes now.
    await videos.finishReplacements().catch(() => {});
    await storeResult(chat, video, result);
    await removeMediaV2Resume(chat, id);
    progress.finish();
    freeLane(chat, id);
    await videos.finish(id);
  } catch (error) {
    progress.fail();
    if (chat.departures.queue.deferPending(id)) chat.outbox.flushOutbox();
    if (isFinalFailure(error)) videos.forget(id);
    if (!chat.closed) await noteFailure(videos, id, error);
    throw error;
  }
}

function sendOptions(
  chat: VideoSendingChat,
  { id, time, checkpoint, plan, producer, crypto, transport }: OutgoingVideo,
  signal: AbortSignal,
  progress: ReelSendHandle,
): MediaV2SendOptions {
  const { identity, peer, hooks } = chat;
  const change = (text: string, next: (record: MediaV2OutgoingResume) => MediaV2OutgoingResume | undefined) =>
    changeMediaV2Resume(chat, id, record => {
      const changed = record && next(record);
      if (!changed) throw new Error(text);
      return changed;
    });
  const changeCancel = (isExpected: (record: MediaV2OutgoingResume) => boolean, mark: CancelMark) =>
    change('Очередь отмены потокового видео потеряна.', record => {
      const { terminalCancelPending: _, ...rest } = record;
      return !record.final && !record.cancelled && isExpected(record) ? { ...rest, ...mark } : undefined;
    });
  return {
    sender: identity.publicKey,
    recipient: peer,
    id,
    checkpoint,
    producer,
    crypto,
    transport: sentToItsEnd(chat, id, plan, transport),
    signal,
    assertCurrent: () => chat.assertSending(signal),
    assertCancelCurrent: () => chat.assertOpen(),
    adaptiveUploadBatches: hooks.mediaV2()?.adaptiveUploadBatches ?? false,
    timing: beginMediaTransferTrace('send'),
    onOpen: ({ manifest, box }) =>
      change('Очередь потокового видео относится к другой отправке.', record => {
        const isSame = record.time === time && sameRecord([record.manifest, record.box], [manifest, box]);
        return isSame && !record.terminalCancelPending && !record.cancelled ? record : undefined;
      }),
    async onPublished() {
      freeLane(chat, id);
      // It is sent all the same where that can't be noted.
      await change('Очередь потокового видео потеряна.', record => ({ ...record, isBegun: true })).catch(() => {});
    },
    onFinalPrepared: ({ manifest, box }) =>
      change('Очередь потокового видео потеряна.', record => ({ ...record, final: manifest, finalBox: box })),
    onTerminalCancelIntent: () => changeCancel(() => true, { terminalCancelPending: true }),
    onTerminalCancelled: () => changeCancel(record => !!record.terminalCancelPending, { cancelled: true }),
    onProgress({ phase, uploadedBytes }) {
      if (phase === 'finalizing') progress.publishing();
      else if (uploadedBytes > 0) progress.update(Math.min(plan.reservedBytes, uploadedBytes));
    },
  };
}

/**
 * Whoever deletes a video that still comes in has it, as far as the server knows. Its sender needs the rest for their own
 * message: that is encoded, and nothing more of it is uploaded.
 */
function sentToItsEnd(
  chat: ChatCore,
  id: string,
  { maxSegments }: MediaV2Plan,
  transport: MediaV2SenderTransport,
): MediaV2SenderTransport {
  const uploaded = Array.from({ length: maxSegments }, (_, index) => index);
  const read = async (value: unknown) => {
    const reply = parseMediaV2StartResponse(value);
    const isWhole = !reply.delivered || isEncoded(chat, id) || (await loadMediaV2Resume(chat, id))?.final !== undefined;
    return isWhole ? reply : { ...reply, delivered: false, state: 'open', uploaded };
  };
  const { start, recover } = transport;
  return {
    ...transport,
    start: async request => read(await start(request)),
    ...(recover && { recover: async request => read(await recover(request)) }),
  };
}

const isEncoded = ({ messages }: ChatCore, id: string) =>
  findMessage(messages, { id, from: 'me' })?.mediaV2?.state === 'final';

/**
 * A transfer that ends, whyever, takes nothing along: what the device holds may be the only copy of the video, and it goes with
 * its message. A chat that closes also keeps the key, with which a later run of the app goes on.
 */
function keptUntilDeleted(chat: ChatCore, video: OutgoingVideo, isDeleted: () => boolean): OutgoingVideo {
  const { plan, producer, crypto } = video;
  return {
    ...video,
    producer: {
      inspect: async () => plan,
      produce: options => producer.produce(options),
      pause: async id => producer.pause?.(id),
      async cancel(id) {
        if (isDeleted()) await producer.cancel?.(id);
      },
      release: async id => producer.release?.(id),
    },
    crypto: {
      begin: (...start) => crypto.begin(...start),
      finish: (...end) => crypto.finish(...end),
      release: (handle, keep) => crypto.release(handle, keep || chat.closed),
    },
  };
}

async function storeResult(chat: ChatCore, video: OutgoingVideo, result: MediaV2SendResult): Promise<void> {
  const { id, plan, attachment } = video;
  const record = await loadMediaV2Resume(chat, id);
  if ('actualBytes' in result) {
    const status = record?.received ? 'delivered' : 'queued';
    return commitSentVideo(chat, id, attachment, { ...plan, ...result }, status);
  }
  if (result.delivered && isEncoded(chat, id)) {
    return chat.changeMessage({ id, from: 'me' }, card => ({ ...card, status: 'delivered' }));
  }
  if (!record?.final) {
    throw new Error(
      result.delivered
        ? 'Видео доставлено, но локальный итог не сохранился.'
        : 'Сервер принял видео, но локальный итог не сохранился.',
    );
  }
  await commitMediaV2ResumeFinal(chat, id, record, result.delivered ? 'delivered' : 'queued');
}

/** With such a failure the transfer is over: a retry has to begin with the stored record. */
function isFinalFailure(error: unknown): boolean {
  const isRestart = error instanceof Error && error.name === 'MediaV2RestartRequired';
  return isAbortError(error) || isRestart || error instanceof MediaV2TerminalProducerError;
}

async function noteFailure(videos: OutgoingVideos, id: string, error: unknown): Promise<void> {
  const { chat } = videos;
  const record = await loadMediaV2Resume(chat, id);
  if (record?.cancelled) await markMediaV2OutgoingCancelled(videos, id);
  else if (record?.terminalCancelPending) videos.forget(id);
  else chat.departures.errors.set(id, failureText(error));
}
