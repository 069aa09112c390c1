import { isOutage } from '@/basics/outage';
import { failureText } from '@/core/i18n/failure-text';
import { findMessage } from '@/model/messages/history-merge';
import type { ChatMessage } from '@/model/messages/message-records';
import { isRefusal, isSentBefore, statusOf } from '@/net/api/client/request-errors';
import { beginProgress } from '../../media/transfer/send-progress';
import { laneOf } from '../../message-send-queue';
import { removeStableEnvelopes } from '../changes/message-content';
import type { ChatCore } from '../conversation/chat-core';
import type { Conversation } from '../conversation/conversation';
import { lateAudience, withAudience } from './audience';
import { sendWaiting } from './send-waiting';

/** A chat from which messages leave. */
type SendingChat = ChatCore & Pick<Conversation, 'departures' | 'outgoingVideos' | 'publications' | 'locations'>;

/** The two are no contacts yet. */
const NO_CONTACT = 409;
/** The message was taken back. */
const GONE = 410;

/** The own messages of the history that wait to be sent. They leave by themselves, in the order of their places. */
export class Outbox {
  /** Files that the server has refused for good: only the user tries again. */
  private readonly refusedFiles = new Set<string>();
  /** Files that the peer has confirmed while they are still being uploaded. */
  private readonly earlyReceipts = new Set<string>();

  constructor(private readonly chat: SendingChat) {}

  /** Sends a message that waits, or joins the attempt that is running. Nothing for one that needs no sending. */
  retry(id: string): Promise<void> {
    const { chat } = this;
    const streamed = findMessage(chat.messages, { id, from: 'me' });
    if (streamed?.mediaV2 && !streamed.deleted) return chat.outgoingVideos.retry(streamed);
    return chat.departures.attempt(id, async () => {
      const message = this.find(id);
      if (!message) return;
      this.refusedFiles.delete(id);
      const isPublication = chat.pendingWork().publications.includes(message);
      await (isPublication ? chat.publications.publish(id) : this.sendInTurn(message));
    });
  }

  /** Starts what is due: the next message of each lane, and files and videos whose upload broke off. */
  flushOutbox(): void {
    const { chat, refusedFiles } = this;
    if (chat.closed || !chat.server) return;
    this.holdPlaces();
    const { departures } = chat;
    const { outbox, films } = chat.pendingWork();
    const isDue = ({ id }: ChatMessage) => !refusedFiles.has(id) && departures.isDue(id);
    const due = outbox.filter(isDue);
    const announced = due.filter(({ id }) => departures.queue.isPublished(id));
    const others = due.filter(({ id }) => !departures.queue.isPublished(id));
    const next = (['text', 'media'] as const).map(lane => others.find(message => laneOf(message) === lane));
    // One at a time: they are large.
    const film = films.some(({ id }) => departures.attempts.has(id)) ? undefined : films.find(isDue);
    for (const message of [...announced, ...next, film]) if (message) this.start(message);
  }

  /** The two are contacts, perhaps only now: what was refused because they weren't is tried once more. */
  retryRefused(): void {
    const { pauses } = this.chat.departures;
    for (const [id, until] of pauses) if (!Number.isFinite(until)) pauses.delete(id);
    this.flushOutbox();
  }

  /** Gives the messages that wait their places: whatever begins later leaves after them. */
  holdPlaces(): void {
    const { queue } = this.chat.departures;
    const { outbox, settled } = this.chat.pendingWork();
    queue.cancelSettled(settled);
    for (const message of outbox) queue.reserve(message.id, laneOf(message));
  }

  /** One attempt. `published` is called once the peer can see the message, while its file still uploads. */
  async transmitMessage(id: string, signal?: AbortSignal, published?: () => void): Promise<void> {
    const { chat } = this;
    chat.assertSending(signal);
    const waiting = this.find(id);
    if (!waiting || (await chat.publications.isOver(waiting))) return;
    const audience = await lateAudience(chat, waiting);
    if (audience) await chat.changeMessage(waiting, held => withAudience(held, audience));
    const message = withAudience(waiting, audience);
    const progress = beginProgress(chat, message);
    try {
      const isDelivered = await sendWaiting(chat, message, signal, published, progress).catch(failure => {
        if (isSentBefore(failure)) return false;
        throw failure;
      });
      chat.assertSending(signal);
      await chat.serial(async () => {
        // The receipt may have been faster.
        const sent = this.find(id);
        const isConfirmed = this.earlyReceipts.delete(id) || isDelivered;
        if (sent) await chat.commit([{ ...sent, status: isConfirmed ? 'delivered' : 'queued' }]);
        if (isConfirmed) await removeStableEnvelopes(chat, [id]);
      });
      progress?.finish();
    } catch (error) {
      progress?.fail();
      throw error;
    }
  }

  /**
   * The peer has confirmed these messages. Gives those whose file is still being uploaded: whoever deletes one that comes in has
   * it, and for its sender it stays one that can go on until it is whole, for the peer may have other devices.
   */
  keepEarlyReceipts(ids: readonly string[]): string[] {
    const { outbox } = this.chat.pendingWork();
    const isUploading = (message: ChatMessage) => isOrdinaryFile(message) && !this.refusedFiles.has(message.id);
    const kept = outbox.filter(message => ids.includes(message.id) && isUploading(message)).map(({ id }) => id);
    for (const id of kept) this.earlyReceipts.add(id);
    return kept;
  }

  /** Whether the peer has confirmed a file that is still being uploaded. */
  isConfirmedEarly(id: string): boolean {
    return this.earlyReceipts.has(id);
  }

  private find(id: string): ChatMessage | undefined {
    const { outbox, publications } = this.chat.pendingWork();
    return [...outbox, ...publications].find(message => message.id === id);
  }

  private start({ id }: ChatMessage): void {
    this.retry(id).catch(error => {
      // What waits for the server says so by itself, and no longer once it has left.
      if (!this.chat.closed && !isOutage(error)) this.chat.hooks.error(failureText(error));
    });
  }

  /** Messages of a lane leave in the order of their places. One that fails lets the others pass. */
  private async sendInTurn(message: ChatMessage): Promise<void> {
    const { id } = message;
    const { departures } = this.chat;
    this.holdPlaces();
    try {
      await departures.queue.run(id, laneOf(message), async (signal, release) => {
        await this.transmitMessage(id, signal, () => {
          release();
          this.flushOutbox();
        });
        if (this.find(id)) throw new Error('Не удалось проверить очередь отправки.');
      });
    } catch (error) {
      if (!this.chat.closed) this.keepFailure(message, error);
      throw error;
    }
  }

  private keepFailure(message: ChatMessage, failure: unknown): void {
    const { errors, pauses, queue } = this.chat.departures;
    const status = isRefusal(failure) ? statusOf(failure) : undefined;
    const isRefused = status === NO_CONTACT || status === GONE;
    errors.set(message.id, failureText(failure));
    pauses.set(message.id, isRefused ? Number.POSITIVE_INFINITY : Date.now() + queue.retryDelay(message.id, failure));
    if (status === GONE && isOrdinaryFile(message)) this.refusedFiles.add(message.id);
  }
}

/** The peer can see such a file, and confirm it, before the server has all of it. */
function isOrdinaryFile({ attachment, secureCheckpoint }: ChatMessage): boolean {
  return attachment !== undefined && !secureCheckpoint;
}
