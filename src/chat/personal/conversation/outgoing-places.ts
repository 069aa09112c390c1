import { hex } from '@/core/crypto/codecs';
import { promoteContact } from '@/model/contacts/contact-order';
import { randomBytes } from '@/platform/random';
import type { SendLane } from '../../message-send-queue';
import type { BegunMessage } from '../../open-chat';
import { type OutgoingIntent, timeAfter } from '../../outgoing-intent';
import type { Conversation } from './conversation';

export type OutgoingPlace = {
  phase: 'reserved' | 'saving' | 'committed' | 'cancelled';
  /** `cancel` came while the message was being stored. */
  cancelRequested: boolean;
};

export const outgoingPlacesOperations = {
  /** Holds the place of a message from the moment in which the user begins it. */
  reserveOutgoing(this: Conversation, lane: SendLane = 'media', begun?: Partial<BegunMessage>): OutgoingIntent {
    this.assertOpen();
    const { queue } = this.departures;
    this.outbox.holdPlaces();
    const id = begun?.id ?? hex(randomBytes(16));
    const time = begun?.time ?? timeAfter(this.outgoingTime, this.messages.at(-1)?.time);
    this.outgoingTime = begun?.time === undefined ? time : Math.max(this.outgoingTime, time);

    const place: OutgoingPlace = { phase: 'reserved', cancelRequested: false };
    const intent: OutgoingIntent = {
      id,
      time,
      cancel: () => {
        if (place.phase === 'saving') place.cancelRequested = true;
        if (place.phase !== 'reserved') return;
        place.phase = 'cancelled';
        queue.cancelPending(id);
        this.outbox.sendDue();
      },
      deferPreparationFailure: () => {
        if (place.phase === 'reserved' && queue.deferPending(id)) this.outbox.sendDue();
      },
    };
    this.outgoingIntents.set(intent, place);
    queue.reserve(id, lane);
    return intent;
  },

  /** What was written to the contact brings them to the front of the contact list. */
  async promoteOutgoingContact(this: Conversation): Promise<void> {
    if (!this.closed) await promoteContact(this.peer, this.identity.publicKey).catch(() => {});
  },
};
