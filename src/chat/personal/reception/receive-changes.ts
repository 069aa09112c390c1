import { isIntegerWithin } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import type { PeerPacket } from '@/core/crypto/sealed-packets';
import { CLOCK_TOLERANCE_MS } from '@/model/messages/arrival-time';
import { findMessage } from '@/model/messages/history-merge';
import { applyLocationChange, type LocationUpdate } from '@/model/messages/live-location';
import type { HistoryRef } from '@/model/messages/message-records';
import { newerReaction, type Reaction } from '@/model/messages/reactions';
import type { ChatCore } from '../conversation/chat-core';
import type { Conversation } from '../conversation/conversation';
import { isDeletedHere } from './receive-message';
import { RefusedContentError } from './refused-content';

/** Moves or stops a live location of the peer. False when its message has yet to come. */
export async function receiveLocation(chat: Conversation, update: LocationUpdate): Promise<boolean> {
  const ref: HistoryRef = { id: update.messageId, from: 'peer' };
  const isHandled = await chat.serial(async () => {
    const message = findMessage(chat.messages, ref);
    if (!message) return isDeletedHere(chat, ref);
    if (message.deleted || !message.location) return true;
    const location = applyLocationChange(message.location, update);
    if (location !== message.location) await chat.commit([{ ...message, location }]);
    return true;
  });
  return isHandled || chat.locations.isPast(update);
}

/** Puts the peer's reaction on a message of either side. False when the message has yet to come. */
export async function receiveReaction(
  chat: ChatCore,
  { id, time }: Pick<PeerPacket, 'id' | 'time'>,
  { messageId, author, emoji }: Reaction,
): Promise<boolean> {
  if (!isIntegerWithin(time, 1, sharedTime() + CLOCK_TOLERANCE_MS))
    throw new RefusedContentError('Неверное время реакции.');
  const ref: HistoryRef = { id: messageId, from: author === chat.identity.publicKey ? 'me' : 'peer' };
  return chat.serial(async () => {
    const message = findMessage(chat.messages, ref);
    if (!message) return isDeletedHere(chat, ref);
    const held = message.reactions?.peer;
    const peer = newerReaction(held, { emoji, time, id });
    if (!message.deleted && peer !== held) {
      await chat.commit([{ ...message, reactions: { ...message.reactions, peer } }]);
    }
    return true;
  });
}

/** A message that comes at all is here before a reaction to it is so old: an older backup lacks what came before. */
const LATE_MS = 3_600_000;

/** Whether a message that isn't here never comes. An own one was written on another device. */
export function isPastReaction(
  { identity }: ChatCore,
  { time }: Pick<PeerPacket, 'time'>,
  { author }: Reaction,
): boolean {
  return author === identity.publicKey || time + LATE_MS < sharedTime();
}
