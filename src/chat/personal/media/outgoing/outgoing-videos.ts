import { createSingleFlight } from '@/basics/single-flight';
import { failureText } from '@/core/i18n/failure-text';
import { sameRecord } from '@/model/messages/history-lists';
import { findMessage } from '@/model/messages/history-merge';
import type { ChatMessage, HistoryRef } from '@/model/messages/message-records';
import { assertFewAttempts } from '../../../media/prepare/attempts';
import type { MediaV2Runtime } from '../../../media/runtime/native-runtime';
import type { MediaV2SenderControl } from '../../../media/streaming/content-key';
import {
  type MediaV2FinalManifest,
  type MediaV2Plan,
  parseMediaV2FinalManifest,
  parseMediaV2OpenManifest,
  parseMediaV2Plan,
} from '../../../media/streaming/records';
import { isPassing, retryMediaV2Finalize } from '../../../media/streaming/retry';
import type { MediaV2AuthenticatedControl } from '../../../media/streaming/sealed-headers';
import type { ChatCore } from '../../conversation/chat-core';
import type { Conversation } from '../../conversation/conversation';
import { loadMediaV2Resume, type MediaV2OutgoingResume, removeMediaV2Resume, restartsOf } from './resume-record';
import type { StreamingVideoRequest } from './streaming-video';
import { boundToPairing, mediaV2OutgoingBinding } from './video-binding';
import { createMediaV2Job, type MediaV2Job, type OutgoingVideo } from './video-job';
import { commitMediaV2ResumeFinal, finishMediaV2TerminalCancel, recoverMediaV2Outgoing } from './video-recovery';

/** An attempt has tried several times itself. */
const PAUSE_MS = 10_000;

/** A chat that sends videos: beside its outbox, with whose messages they share the places, the attempts and the failures. */
export type VideoSendingChat = ChatCore &
  Pick<Conversation, 'departures' | 'outbox'> & {
    sendStreamingVideo(request: StreamingVideoRequest): Promise<void>;
    deleteMessages(messages: readonly HistoryRef[], scope: 'all'): Promise<void>;
  };

/** The own streamed videos, until the server has all of them. */
export class OutgoingVideos {
  /** Those that are being sent, or could go on at once. */
  private readonly jobs = new Map<string, MediaV2Job>();
  private readonly resumes = createSingleFlight<void>();

  constructor(readonly chat: VideoSendingChat) {}

  /** Goes on where a video stood; after a restart of the app from what is stored of it. */
  async retry({ id, mediaV2, mediaV2SendCancelled }: ChatMessage): Promise<void> {
    if (mediaV2SendCancelled) throw new Error('Не доставлено');
    if (mediaV2?.state !== 'open') return;
    const job = this.jobs.get(id);
    if (job || this.chat.departures.attempts.has(id)) await this.attempt(id, async () => job?.run());
    else await this.resumes(id, () => this.withPause(id, () => resume(this, id)));
  }

  /** Sends a video whose message is stored. */
  send(video: OutgoingVideo): Promise<void> {
    const job = createMediaV2Job(this, video);
    this.jobs.set(video.id, job);
    return job.run();
  }

  /** Sends a video, or joins the attempt that is running. */
  async attempt(id: string, send: () => Promise<void>): Promise<void> {
    try {
      await this.chat.departures.attempt(id, () => this.withPause(id, send));
    } finally {
      this.finishDeliveredVideos();
    }
  }

  /** What breaks off for want of the server goes on by itself. */
  private async withPause(id: string, send: () => Promise<void>): Promise<void> {
    try {
      await send();
    } catch (error) {
      this.chat.departures.pauses.set(id, isPassing(error) ? Date.now() + PAUSE_MS : Number.POSITIVE_INFINITY);
      throw error;
    }
  }

  /**
   * The receipt of the peer may come when the server's answer was lost, or the app has ended before it. Such a video has
   * nothing left to be sent, and nobody would press a button for it.
   */
  finishDeliveredVideos(): void {
    const { chat } = this;
    for (const { id, from, deleted, status, mediaV2 } of chat.messages) {
      const isStuck = from === 'me' && !deleted && status === 'delivered' && mediaV2?.state === 'open';
      if (isStuck && !chat.departures.attempts.has(id)) {
        this.resumes(id, () => finishDelivered(this, id)).catch(() => {});
      }
    }
  }

  /** Deletes messages whose videos have begun anew as others: the app may have ended before it could. */
  async finishReplacements(): Promise<void> {
    const { chat } = this;
    const isWaiting = ({ from, deleted, status, mediaV2 }: ChatMessage) =>
      from === 'me' && !deleted && status === 'pending' && mediaV2?.state === 'open';
    for (const { id } of chat.messages.filter(isWaiting)) {
      const replaced = (await loadMediaV2Resume(chat, id))?.replaces;
      const old = replaced && findMessage(chat.messages, { id: replaced, from: 'me' });
      if (old && isWaiting(old)) await chat.deleteMessages([old], 'all');
    }
  }

  /** All of a video has left, perhaps in an earlier attempt. */
  async finish(id: string): Promise<void> {
    const job = this.jobs.get(id);
    this.forget(id);
    await job?.finish();
  }

  /** A video can't go on at once: a retry begins with its stored record. */
  forget(id: string): void {
    this.jobs.delete(id);
  }

  /** Its message is being deleted. */
  cancel(id: string): void {
    this.jobs.get(id)?.cancel();
    this.jobs.delete(id);
  }

  /** Resolves when the attempts have ended that run now. */
  async idle(): Promise<void> {
    const { attempts } = this.chat.departures;
    await Promise.allSettled([...this.jobs.keys()].map(id => attempts.get(id)));
  }

  close(): void {
    for (const job of this.jobs.values()) job.cancel();
    this.jobs.clear();
  }
}

async function finishDelivered(videos: OutgoingVideos, id: string): Promise<void> {
  const { chat } = videos;
  const record = await loadMediaV2Resume(chat, id);
  if (!record?.final) return;
  await finishEncoded(chat, id, { ...record, final: record.final });
  await videos.finish(id);
}

/** What can't go on begins anew as another message, in the place of this one. */
async function resume(videos: OutgoingVideos, id: string): Promise<void> {
  const { chat } = videos;
  const runtime = chat.hooks.mediaV2();
  const message = findMessage(chat.messages, { id, from: 'me' });
  if (!runtime || !message?.mediaV2 || !message.attachment || message.deleted) {
    throw new Error('Обновите Rivu: очередь потокового видео недоступна.');
  }
  const record = await loadMediaV2Resume(chat, id);
  // As after the restore of a backup: only the phone that was sending it could go on.
  if (!record) return cannotGoOn(chat, id, new Error('Исходное видео больше не хранится. Выберите его ещё раз.'));
  const signal = chat.historySignal();
  const { final, attachment, options, time } = record;
  if (record.terminalCancelPending || record.cancelled) {
    return finishMediaV2TerminalCancel(videos, id, record, signal);
  }
  if (final) return finishEncoded(chat, id, { ...record, final });

  const open = async () => {
    const opened = await runtime.resumeOutgoing({ transferId: id, signal });
    // Whoever has been told of it decides.
    if (opened.mode === 'restart' && !chat.departures.errors.has(id)) assertFewAttempts(restartsOf(record));
    return opened;
  };
  const { mode, producer } = await open().catch(error => cannotGoOn(chat, id, error));
  chat.assertOpen();
  if (mode === 'restart') {
    const { caption, delivery } = attachment;
    return chat.sendStreamingVideo({ source: producer, caption, delivery, options, replaces: id });
  }
  const plan = parseMediaV2Plan(await producer.inspect(signal));
  if (!sameRecord(plan, planOf(record))) throw new Error('Нативная очередь видео изменилась после перезапуска.');
  const present = await boundToPairing(chat, runtime, record, producer);
  const { checkpoint } = present.manifest;
  const video = { id, time, checkpoint, attachment, options, signal };
  const { transport, authenticated } = await mediaV2OutgoingBinding(chat, video);
  const crypto = reopenedControl(runtime, present, authenticated);
  await videos.attempt(id, () => videos.send({ ...video, plan, producer, crypto, transport }));
}

/** Its source may be gone: the message says so. */
function cannotGoOn(chat: VideoSendingChat, id: string, failure: unknown): never {
  chat.departures.errors.set(id, failureText(failure));
  chat.publishMessages();
  throw failure;
}

function planOf({ manifest }: MediaV2OutgoingResume): MediaV2Plan {
  const { v, id, sender, recipient, kind, checkpoint, ...plan } = manifest;
  return parseMediaV2Plan(plan);
}

/** All was uploaded: what may be missing is that the server knows it. */
async function finishEncoded(
  chat: ChatCore,
  id: string,
  record: MediaV2OutgoingResume & { final: MediaV2FinalManifest },
): Promise<void> {
  let isDelivered = false;
  if (record.finalBox) {
    const reply = await recoverMediaV2Outgoing(chat, id, record, chat.historySignal());
    isDelivered = reply.delivered;
    if (!reply.delivered && reply.state === 'open') await finalize(chat, id, record);
  }
  await commitMediaV2ResumeFinal(chat, id, record, isDelivered ? 'delivered' : 'queued');
  await removeMediaV2Resume(chat, id);
}

async function finalize(
  chat: ChatCore,
  id: string,
  { manifest, time, attachment, options, final, finalBox }: MediaV2OutgoingResume & { final: MediaV2FinalManifest },
): Promise<void> {
  const { checkpoint, sender, recipient } = manifest;
  const signal = chat.historySignal();
  const { transport } = await mediaV2OutgoingBinding(chat, { id, checkpoint, time, attachment, options, signal });
  const { actualBytes, actualSegments } = final;
  const request = { sender, recipient, id, checkpoint, actualBytes, actualSegments, box: finalBox!, signal };
  await retryMediaV2Finalize(() => transport.finalize(request), signal);
}

/** The key that the transfer began with, and the header that was sealed then: the peer may have that already. */
function reopenedControl(
  { keys }: MediaV2Runtime,
  { manifest, box }: MediaV2OutgoingResume,
  authenticated: MediaV2AuthenticatedControl,
): MediaV2SenderControl {
  let reopened: string | undefined;
  return {
    async begin(given, signal) {
      if (!sameRecord(parseMediaV2OpenManifest(given), manifest)) {
        throw new Error('Описание возобновлённого видео изменилось.');
      }
      reopened = await keys.reopenSenderKey({ transferId: manifest.id, signal });
      return { handle: reopened, box };
    },
    async finish(handle, final, signal) {
      if (handle !== reopened) throw new Error('Ключ возобновлённого видео изменился.');
      return authenticated.sealFinal({ v: 2, manifest: parseMediaV2FinalManifest(final) }, signal);
    },
    release: (handle, keep) => keys.release(handle, keep),
  };
}
