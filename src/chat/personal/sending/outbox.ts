import { isOutage } from '@/basics/outage';
import { failureText } from '@/core/i18n/failure-text';
import { loadVoiceForSend } from '@/core/storage/media/voice-store';
import { findMessage } from '@/model/messages/history-merge';
import { locationWords } from '@/model/messages/live-location';
import { parseMessageOptions } from '@/model/messages/message-options';
import type { ChatMessage } from '@/model/messages/message-records';
import { isRefusal, isSentBefore, statusOf } from '@/net/api/client/request-errors';
import { beginProgress, type ReelSendHandle } from '../../media/transfer/send-progress';
import { laneOf } from '../../message-send-queue';
import { removeStableEnvelopes } from '../changes/message-content';
import type { Conversation } from '../conversation/conversation';
import { lateAudience, withAudience } from './store-own-message';

/** The server won't take this message: the two are no contacts yet, or it was taken back. */
const REFUSED = [409, 410];

export const outboxOperations = {
  /** Sends an own message that waits, or joins the attempt that is running. Nothing for one that needs no sending. */
  retry(this: Conversation, id: string): Promise<void> {
    const streamed = findMessage(this.messages, { id, from: 'me' });
    if (streamed?.mediaV2 && !streamed.deleted) return this.outgoingVideos.retry(streamed);
    return this.departures.attempt(id, async () => {
      const message = waitingMessage(this, id);
      if (!message) return;
      this.pausedUploads.delete(id);
      const isPublication = this.pendingWork().publications.includes(message);
      await (isPublication ? this.publications.publish(id) : sendInTurn(this, message));
    });
  },

  /** One attempt. `published` lets the next message of the lane start while a file still uploads. */
  async transmitMessage(this: Conversation, id: string, signal?: AbortSignal, published?: () => void): Promise<void> {
    this.assertSending(signal);
    const waiting = waitingMessage(this, id);
    if (!waiting || (await this.publications.isOver(waiting))) return;
    const audience = await lateAudience(this, waiting);
    if (audience) await this.changeMessage(waiting, held => withAudience(held, audience));
    const message = withAudience(waiting, audience);
    const progress = beginProgress(this, message);
    try {
      const isDelivered = await transmit(this, message, signal, published, progress).catch(failure => {
        if (isSentBefore(failure)) return false;
        throw failure;
      });
      this.assertSending(signal);
      await this.serialize(async () => {
        // The receipt may have been faster.
        const sent = waitingMessage(this, id);
        const isConfirmed = this.earlyReceipts.delete(id) || isDelivered;
        if (sent) await this.commit([{ ...sent, status: isConfirmed ? 'delivered' : 'queued' }]);
        if (isConfirmed) await removeStableEnvelopes(this, [id]);
      });
      progress?.finish();
    } catch (error) {
      progress?.fail();
      throw error;
    }
  },

  /** The two are contacts, perhaps only now: what was refused because they weren't is tried once more. */
  retryRefused(this: Conversation): void {
    const { pauses } = this.departures;
    for (const [id, until] of pauses) if (!Number.isFinite(until)) pauses.delete(id);
    this.flushOutbox();
  },

  /** Starts what is due: the next message of each lane, and files and videos whose upload broke off. */
  flushOutbox(this: Conversation): void {
    if (this.closed || !this.server) return;
    const queue = this.outgoingQueue();
    const { departures, pausedUploads } = this;
    const isDue = ({ id }: ChatMessage) => !pausedUploads.has(id) && departures.isDue(id);
    const due = this.ordinaryOutbox().filter(isDue);
    const announced = due.filter(({ id }) => queue.isPublished(id));
    const others = due.filter(({ id }) => !queue.isPublished(id));
    const next = (['text', 'media'] as const).map(lane => others.find(message => laneOf(message) === lane));
    // One at a time: they are large.
    const { films } = this.pendingWork();
    const film = films.some(({ id }) => departures.attempts.has(id)) ? undefined : films.find(isDue);
    for (const message of [...announced, ...next, film]) if (message) startDue(this, message);
  },
};

function waitingMessage(chat: Conversation, id: string): ChatMessage | undefined {
  const { outbox, publications } = chat.pendingWork();
  return [...outbox, ...publications].find(message => message.id === id);
}

function startDue(chat: Conversation, { id }: ChatMessage): void {
  chat.retry(id).catch(error => {
    // What waits for the server says so by itself, and no longer once it has left.
    if (!chat.closed && !isOutage(error)) chat.hooks.error(failureText(error));
  });
}

/** Messages of a lane leave in the order of their places. One that fails lets the others pass. */
async function sendInTurn(chat: Conversation, message: ChatMessage): Promise<void> {
  const { id } = message;
  const queue = chat.outgoingQueue();
  try {
    await queue.run(id, laneOf(message), async (signal, published) => {
      await chat.transmitMessage(id, signal, published);
      if (waitingMessage(chat, id)) throw new Error('Не удалось проверить очередь отправки.');
    });
  } catch (error) {
    if (!chat.closed) {
      const isRefused = isRefusal(error) && REFUSED.includes(statusOf(error)!);
      const pause = isRefused ? Number.POSITIVE_INFINITY : queue.retryDelay(id, error);
      chat.departures.errors.set(id, failureText(error));
      chat.departures.pauses.set(id, Date.now() + pause);
    }
    throw error;
  }
}

/** True when the peer has it already. */
async function transmit(
  chat: Conversation,
  message: ChatMessage,
  signal: AbortSignal | undefined,
  published: (() => void) | undefined,
  progress: ReelSendHandle | undefined,
): Promise<boolean> {
  const { id, time, text, voice, attachment, locationInitial } = message;
  const options = parseMessageOptions(message, undefined, Number.POSITIVE_INFINITY);
  if (attachment) {
    const packet = { ...chat.packet('attachment', { attachment, ...options }, id), time };
    return chat.uploadFile(message, packet, signal, published, progress);
  }
  progress?.publishing();
  if (locationInitial) options.location = locationInitial;
  const recording = voice && (await loadVoiceForSend(chat.identity, chat.peer, 'me', id, signal));
  const packet = recording
    ? chat.packet('voice', { voice: recording, ...options }, id)
    : chat.packet('text', { text, ...options }, id);
  await chat.transmit({ ...packet, time }, signal);
  // A place doesn't leave after its end. What was written with it still does.
  if (locationInitial && locationWords(text) && !(await chat.locations.locationPacketAllowed(packet))) {
    const { location: _, ...others } = options;
    await removeStableEnvelopes(chat, [id]);
    await chat.transmit({ ...chat.packet('text', { text, ...others }, id), time }, signal);
  }
  return false;
}
