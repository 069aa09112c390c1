import { pauseLeft } from '@/basics/pause';
import { mergeGroupMessages } from '@/model/messages/groups/group-merge';
import type { GroupMessage } from '@/model/messages/message-records';
import { statusOf } from '@/net/api/client/request-errors';
import { LONGEST_PAUSE_MS, laneOf } from '../../message-send-queue';
import { errorText, GroupAudienceChangedError } from '../conversation/errors';
import { addressAnew } from './address-anew';
import { sendWaiting } from './send-waiting';
import type { SendingChat } from './sending-chat';
import { findOwnMessage, isStillWaiting, isWaiting } from './waiting-messages';

/** The server will never take this message. */
const GONE = 410;

/** The own messages of the history that wait to be sent. They leave by themselves, in the order of their places. */
export class GroupOutbox {
  /** Those that hold a place. */
  private readonly placed = new Set<string>();
  /** Those that are being deleted. */
  private readonly withheld = new Set<string>();
  private wake?: ReturnType<typeof setTimeout> | undefined;
  /** The failure of which people read last, and its message. */
  private told?: { readonly id: string; readonly text: string } | undefined;

  constructor(private readonly chat: SendingChat) {}

  /** Joins the attempt that is running, or starts one. One that waits for the user then is for the members of now. */
  retry(id: string): Promise<void> {
    if (this.withheld.has(id)) return Promise.reject(new Error('Отправка отменена.'));
    return this.chat.departures.attempt(id, () => this.sendInTurn(id));
  }

  /** Starts what is due. */
  flushOutbox(): void {
    this.pause();
    const { chat, withheld } = this;
    if (chat.closed || chat.hub.closed || chat.readOnly) return;
    this.takeFailureBack();
    this.reservePending();
    const { pauses, attempts } = chat.departures;
    for (const id of pauses.keys()) if (!isStillWaiting(chat, id)) pauses.delete(id);

    let pause = Number.POSITIVE_INFINITY;
    for (const { id, retryBlocked } of chat.pendingWork().outbox) {
      if (retryBlocked || attempts.has(id) || withheld.has(id)) continue;
      const left = pauseLeft(pauses.get(id) ?? 0, LONGEST_PAUSE_MS);
      if (left > 0) pause = Math.min(pause, left);
      else this.retry(id).catch(() => {});
    }
    if (Number.isFinite(pause)) this.wake = setTimeout(() => this.flushOutbox(), pause);
  }

  /** Nothing begins by itself until `flushOutbox`. */
  pause(): void {
    clearTimeout(this.wake);
    this.wake = undefined;
  }

  /** Gives the messages that wait their places: whatever begins later leaves after them. */
  reservePending(): void {
    const { chat, placed, withheld } = this;
    if (chat.closed || chat.hub.closed || chat.readOnly) return;
    const { queue, pauses } = chat.departures;
    const { outbox } = chat.pendingWork();
    if (!outbox.length && !placed.size) return;
    const waiting = new Set(outbox.map(({ id }) => id));
    for (const id of placed) {
      if (waiting.has(id) || !(queue.cancelPending(id) || queue.state(id) === undefined)) continue;
      placed.delete(id);
      pauses.delete(id);
    }
    for (const message of outbox) {
      const { id, retryBlocked } = message;
      if (withheld.has(id)) continue;
      if (queue.state(id) === undefined) {
        queue.reserve(id, laneOf(message));
        if (retryBlocked) queue.deferPending(id);
      }
      placed.add(id);
    }
  }

  /** Keeps what is still unsent of these messages from leaving while `work` deletes them. */
  async withPendingDeletion<Result>(messages: readonly GroupMessage[], work: () => Promise<Result>): Promise<Result> {
    const { withheld } = this;
    const { queue, attempts } = this.chat.departures;
    const own = messages.filter(({ from }) => from === 'me');
    const unsent = own.filter(({ status }) => status === 'pending');
    if (unsent.some(({ id }) => withheld.has(id))) throw new Error('Отправка отменена.');
    for (const { id } of unsent) withheld.add(id);
    try {
      // One that has just left is deleted at the server like any other, or refused there when it arrives later.
      for (const { id } of unsent) if (!queue.abortRunning(id)) queue.cancelPending(id);
      await Promise.allSettled(own.map(({ id }) => attempts.get(id)));
      return await work();
    } finally {
      for (const { id } of unsent) withheld.delete(id);
      this.flushOutbox();
    }
  }

  /** Messages of a lane leave in the order of their places. One that fails lets the others pass. */
  private async sendInTurn(id: string): Promise<void> {
    const { chat } = this;
    try {
      const asked = findOwnMessage(chat, id);
      if (asked?.retryBlocked) {
        await addressAnew(chat, asked);
        // The user was asked for the last one: the others go first.
        this.flushOutbox();
      }
      await chat.departures.queue.run(id, laneOf(findOwnMessage(chat, id) ?? {}), async (signal, release) => {
        await sendWaiting(chat, id, signal, release);
        const message = findOwnMessage(chat, id);
        if (message && !message.deleted && message.status === 'pending') {
          throw new Error('Не удалось проверить очередь отправки.');
        }
      });
    } catch (failure) {
      if (!chat.closed && !chat.hub.closed && !this.withheld.has(id) && isStillWaiting(chat, id)) {
        await this.keepFailure(id, failure);
      }
      throw failure;
    }
  }

  /** A message that was written for other people, or that the server has refused for good, waits for the user. */
  private async keepFailure(id: string, failure: unknown): Promise<void> {
    const { chat } = this;
    const isForOthers = failure instanceof GroupAudienceChangedError;
    const isBlocked = isForOthers || statusOf(failure) === GONE;
    const { pauses, errors, queue } = chat.departures;
    pauses.set(id, isBlocked ? Number.POSITIVE_INFINITY : Date.now() + queue.retryDelay(id, failure));
    const text = errorText(failure);
    errors.set(id, text);
    // The user is asked about that.
    if (!isForOthers) {
      chat.say(text);
      this.told = { id, text };
    }
    chat.hub.emit();
    if (!isBlocked) return;
    const block = () =>
      chat.change(record => {
        const message = findOwnMessage({ messages: record.messages, publicKey: chat.publicKey }, id);
        if (!message || !isWaiting(message) || message.retryBlocked) return record;
        return { ...record, messages: mergeGroupMessages(record.messages, [{ ...message, retryBlocked: true }]) };
      });
    // Until the next start it is blocked in any case.
    await chat.serial(block).catch(() => {});
  }

  /** Nobody can do anything about a message that is deleted, or has left after all. */
  private takeFailureBack(): void {
    const { chat, told } = this;
    if (!told || isStillWaiting(chat, told.id)) return;
    this.told = undefined;
    chat.takeBack(told.text);
    chat.hub.emit();
  }
}
