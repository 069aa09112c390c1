import { isIntegerWithin } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import type { PeerPacket } from '@/core/crypto/sealed-packets';
import { findMessage } from '@/model/messages/history-merge';
import { applyLocationChange, type LocationUpdate } from '@/model/messages/live-location';
import type { HistoryRef } from '@/model/messages/message-records';
import { newerReaction, type Reaction } from '@/model/messages/reactions';
import type { Conversation } from '../conversation/conversation';
import { isDeletedHere } from './receive-message';
import { CLOCK_TOLERANCE_MS } from './receive-packet';
import { RefusedContentError } from './refused-content';

export const receiveChangesOperations = {
  /** Moves or stops a live location of the peer. False when its message has yet to come. */
  async receiveLocation(this: Conversation, update: LocationUpdate): Promise<boolean> {
    const ref: HistoryRef = { id: update.messageId, from: 'peer' };
    const isHandled = await this.serialize(async () => {
      const message = findMessage(this.messages, ref);
      if (!message) return isDeletedHere(this, ref);
      if (message.deleted || !message.location) return true;
      const location = applyLocationChange(message.location, update);
      if (location !== message.location) await this.commit([{ ...message, location }]);
      return true;
    });
    return isHandled || (update.location ?? update.stop).expiresAt <= sharedTime();
  },

  /** Puts the peer's reaction on a message of either side. False when the message has yet to come. */
  async receiveReaction(
    this: Conversation,
    { id, time }: Pick<PeerPacket, 'id' | 'time'>,
    { messageId, author, emoji }: Reaction,
  ): Promise<boolean> {
    if (!isIntegerWithin(time, 1, sharedTime() + CLOCK_TOLERANCE_MS))
      throw new RefusedContentError('Неверное время реакции.');
    const from = author === this.identity.publicKey ? 'me' : 'peer';
    return this.serialize(async () => {
      const message = findMessage(this.messages, { id: messageId, from });
      if (!message) return false;
      const held = message.reactions?.peer;
      const peer = newerReaction(held, { emoji, time, id });
      if (!message.deleted && peer !== held) {
        await this.commit([{ ...message, reactions: { ...message.reactions, peer } }]);
      }
      return true;
    });
  },
};
