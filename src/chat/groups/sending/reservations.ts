import { hex } from '@/core/crypto/codecs';
import { type GroupPeople, groupAudience, type Stay } from '@/model/messages/groups/group-record';
import type { SendLane } from '../../message-send-queue';
import type { BegunMessage } from '../../open-chat';
import { type OutgoingIntent, timeAfter } from '../../outgoing-intent';
import type { GroupConversation } from '../conversation/group-conversation';
import type { GroupOutgoingState, RestoredOutgoing } from './wire-records';

export const reservationsOperations = {
  /** Takes the place of a new message, or again that of one that has been begun. */
  createOutgoing(this: GroupConversation, lane: SendLane, preset?: Partial<RestoredOutgoing>): OutgoingIntent {
    this.assertSending();
    this.outbox.holdPlaces();
    const { hub, publicKey, epoch, lastIntentTime } = this;
    const { queue } = this.departures;
    const id = preset?.id ?? hex(hub.random(16));
    const time = preset?.time ?? timeAfter(lastIntentTime, this.messages.at(-1)?.time);
    this.lastIntentTime = preset?.time === undefined ? time : Math.max(lastIntentTime, time);
    const { recipients, recipientEpochs } = { ...audienceOf(this.summary, publicKey), ...preset };

    const state: GroupOutgoingState = {
      id,
      time,
      owner: publicKey,
      historyKey: hub.identity.historyKey,
      epoch,
      recipients,
      recipientEpochs,
      committed: false,
      saving: false,
      cancelled: false,
    };
    const intent: OutgoingIntent = Object.freeze({
      id,
      time,
      cancel: () => {
        if (state.committed || state.cancelled) return;
        state.cancelled = true;
        // Whoever is saving it gives the place up in the end.
        if (state.saving) return;
        queue.cancelPending(id);
        this.outbox.sendDue();
      },
      deferPreparationFailure: () => {
        const isHeld = !state.committed && !state.saving && !state.cancelled;
        if (isHeld && queue.deferPending(id)) this.outbox.sendDue();
      },
    });
    this.outgoing.set(intent, state);
    queue.reserve(id, lane);
    return intent;
  },

  /** Holds the place of a message from the moment in which the user begins it. */
  reserveOutgoing(
    this: GroupConversation,
    lane: SendLane = 'media',
    { epochs, ...begun }: Partial<BegunMessage> = {},
  ): OutgoingIntent {
    if (!epochs) return this.createOutgoing(lane, begun);
    const known = new Set(epochs);
    const { recipientEpochs } = audienceOf(this.summary, this.publicKey);
    const meant = Object.entries(recipientEpochs).filter(([, epoch]) => known.has(epoch));
    return this.createOutgoing(lane, { ...begun, recipientEpochs: Object.fromEntries(meant) });
  },

  /** Fails for a place that was given up, or taken in another membership or profile. */
  outgoingState(this: GroupConversation, intent: OutgoingIntent): GroupOutgoingState {
    this.assertSending();
    const state = this.outgoing.get(intent);
    const isCurrent =
      state &&
      !state.cancelled &&
      state.owner === this.publicKey &&
      state.historyKey === this.hub.identity.historyKey &&
      state.epoch === this.epoch;
    if (!isCurrent) throw new Error('Общий чат закрыт.');
    return state;
  },
};

/** Whom a message of the own profile is for, when these are the people of the group. Nobody waits for the invited ones. */
export function audienceOf(group: GroupPeople, ownKey: string) {
  const others = (stays: readonly Stay[]) => stays.filter(({ publicKey }) => publicKey !== ownKey);
  return {
    recipients: others(group.members).map(({ publicKey }) => publicKey),
    recipientEpochs: Object.fromEntries(others(groupAudience(group)).map(({ publicKey, epoch }) => [publicKey, epoch])),
  };
}
