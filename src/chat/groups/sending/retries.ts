import { pauseLeft } from '@/basics/pause';
import { findGroupMessage, mergeGroupMessages } from '@/model/messages/groups/group-merge';
import type { GroupMessage } from '@/model/messages/message-records';
import { statusOf } from '@/net/api/client/request-errors';
import { prepareSecureChat } from '@/secure/protocol/chat/sending';
import { LONGEST_PAUSE_MS, laneOf } from '../../message-send-queue';
import { errorText, GroupAudienceChangedError } from '../conversation/errors';
import type { GroupConversation } from '../conversation/group-conversation';
import type { GroupHistoryRecord } from '../conversation/history-record';
import { audienceOf } from './reservations';
import { transmit } from './transmit';
import { findOwnMessage, isStillWaiting, isWaiting, writtenForOthers } from './waiting-messages';

/** The server will never take this message. */
const GONE = 410;
/** What the sending has said of a chat last, and of which message. */
const told = new WeakMap<GroupConversation, { readonly id: string; readonly text: string }>();

export const retriesOperations = {
  /** Joins the attempt that is running, or starts one. One that waits for the user then is for the members of now. */
  retry(this: GroupConversation, id: string): Promise<void> {
    if (this.deletingMedia.has(id)) return Promise.reject(new Error('Отправка отменена.'));
    return this.departures.attempt(id, () => sendInTurn(this, id));
  },

  /** The network is back: nothing that it cut off waits for its next turn. */
  goOnAfterOutage(this: GroupConversation): void {
    this.departures.goOn();
    this.incomingFiles.goOn();
  },

  /** Starts what is due of the own messages that wait. */
  kickPending(this: GroupConversation): void {
    clearTimeout(this.sendWake);
    this.sendWake = undefined;
    if (this.closed || this.hub.closed || this.readOnly) return;
    takeFailureBack(this);
    this.reservePending();
    const { deletingMedia } = this;
    const { pauses, attempts } = this.departures;
    for (const id of pauses.keys()) if (!isStillWaiting(this, id)) pauses.delete(id);

    let pause = Number.POSITIVE_INFINITY;
    for (const { id, retryBlocked } of this.pendingWork().outbox) {
      if (retryBlocked || attempts.has(id) || deletingMedia.has(id)) continue;
      const left = pauseLeft(pauses.get(id) ?? 0, LONGEST_PAUSE_MS);
      if (left > 0) pause = Math.min(pause, left);
      else this.retry(id).catch(() => {});
    }
    if (Number.isFinite(pause)) this.sendWake = setTimeout(() => this.kickPending(), pause);
  },
};

/** Messages of a lane leave in the order of their places. One that fails lets the others pass. */
async function sendInTurn(chat: GroupConversation, id: string): Promise<void> {
  const { departures, hub } = chat;
  try {
    const asked = findOwnMessage(chat, id);
    if (asked?.retryBlocked) await addressAnew(chat, asked);
    await departures.queue.run(id, laneOf(findOwnMessage(chat, id) ?? {}), async (signal, release) => {
      await transmit(chat, id, signal, release);
      const message = findOwnMessage(chat, id);
      if (message && !message.deleted && message.status === 'pending') {
        throw new Error('Не удалось проверить очередь отправки.');
      }
    });
  } catch (failure) {
    if (!chat.closed && !hub.closed && !chat.deletingMedia.has(id) && isStillWaiting(chat, id)) {
      await keepFailure(chat, id, failure);
    }
    throw failure;
  }
}

/** The user wants the members of now to have what was refused. */
async function addressAnew(chat: GroupConversation, message: GroupMessage): Promise<void> {
  const forOthers = writtenForOthers(chat);
  const asked = forOthers.includes(message) ? forOthers : [message];
  // What was sealed for those of then is not sent again.
  for (const one of asked) await chat.removeOutbox(one);
  const isSecure = asked.some(one => one.secureCheckpoint);
  const secureCheckpoint = isSecure ? await prepareSecureChat(chat.publicKey, chat.secureTarget) : undefined;
  const audience = { ...audienceOf(chat.summary, chat.publicKey), retryBlocked: false };
  const secured = (one: GroupMessage) => one.secureCheckpoint && { secureCheckpoint, secureMedia: undefined };
  const anew = (record: GroupHistoryRecord) => {
    const waiting = asked.flatMap(one => findGroupMessage(record.messages, one) ?? []).filter(isWaiting);
    const messages = mergeGroupMessages(
      record.messages,
      waiting.map(one => ({ ...one, ...audience, ...secured(one) }) as GroupMessage),
    );
    return { ...record, messages };
  };
  await chat.serial(() => chat.change(anew));
  for (const { id } of asked) {
    chat.departures.errors.delete(id);
    chat.departures.pauses.delete(id);
  }
  // The user was asked for the last one: the others go first.
  chat.kickPending();
}

/** Nobody can do anything about a message that is deleted, or has left after all. */
function takeFailureBack(chat: GroupConversation): void {
  const last = told.get(chat);
  if (!last || isStillWaiting(chat, last.id)) return;
  told.delete(chat);
  if (chat.error !== last.text) return;
  chat.say('');
  chat.hub.emit();
}

/** A message that was written for other people, or that the server has refused for good, waits for the user. */
async function keepFailure(chat: GroupConversation, id: string, failure: unknown): Promise<void> {
  const isForOthers = failure instanceof GroupAudienceChangedError;
  const isBlocked = isForOthers || statusOf(failure) === GONE;
  const { pauses, errors, queue } = chat.departures;
  pauses.set(id, isBlocked ? Number.POSITIVE_INFINITY : Date.now() + queue.retryDelay(id, failure));
  const text = errorText(failure);
  errors.set(id, text);
  // The user is asked about that.
  if (!isForOthers) {
    chat.say(text);
    told.set(chat, { id, text });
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
