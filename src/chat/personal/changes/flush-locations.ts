/*
 * Sends pending changes of the user's live locations to the peer and then clears them from the
 * stored messages. Stops not yet stored are stored first, and each pending change is tried once
 * per run, with one failure not holding back the others. A change is settled only if it is still
 * the one that was sent.
 */
import { findMessage } from '@/model/messages/history-merge';
import { locationActive } from '@/model/messages/live-location';
import type { ChatMessage } from '@/model/messages/message-records';
import { isLegacyRecoveryCancelled } from '@/secure/lifecycle/cancellations';
import type { Conversation } from '../conversation/conversation';
import { removeStableEnvelopes } from './message-content';
import { eachOnce, tryAll } from './try-all';

export const flushLocationsOperations = {
  /** Tells the peer how the own live locations have changed. */
  async flushLocations(this: Conversation): Promise<void> {
    if (this.closed || !this.server) return;
    if (this.immediateLocationStops.size) await this.storeLocationStops();
    if (!this.pendingWork().locations.length) return;
    // Asked again as the run goes on; a closed chat gives an empty list, which ends the work.
    const waiting = () => (this.closed ? [] : this.pendingWork().locations);
    const unsent = eachOnce(waiting, ({ locationPending }) => locationPending!.id);
    await this.changeRuns('locations', () => tryAll(unsent, message => sendChange(this, message)));
  },
};

async function sendChange(chat: Conversation, message: ChatMessage): Promise<void> {
  const { id: messageId, deleted, status } = message;
  const change = message.locationPending!;
  const { id, time, stop, location } = change;
  if (await isLegacyRecoveryCancelled(chat.identity.publicKey, `${chat.historyKey}:location:${id}`)) return;
  // Finds the message anew, since a newer change with another id may have replaced this one during
  // the sending.
  const waiting = () => {
    const present = findMessage(chat.messages, message);
    return present?.locationPending?.id === id ? present : undefined;
  };
  try {
    // A location that has expired without a stop isn't sent, but is still settled below.
    if (stop || locationActive(location)) {
      // The message that carries the location is still pending, so it is retried before a change
      // that refers to it.
      if (location && !deleted && status === 'pending') await chat.retry(messageId);
      const data = stop ? { messageId, stop } : { messageId, location };
      await chat.transmit({ ...chat.packet('location', data, id), time });
      await chat.markLocationStopSent(message, change);
    }
    await chat.serialize(async () => {
      const present = waiting();
      if (!present) return;
      const { locationPending: _, ...settled } = present;
      await chat.commit([settled]);
    });
  } finally {
    // After a failed send the change is still waiting, and its envelopes are kept for the next
    // try.
    if (!waiting()) await removeStableEnvelopes(chat, [id]);
  }
}
