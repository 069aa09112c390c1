/*
 * Writes, reads and updates the marks that make a stop outlast the history's own copy of a
 * message. A stop is first marked, then taken into the history by a commit, and its mark is set to
 * sent once the peer has been told. Two collections on the conversation go with this: the keys
 * known to be marked, and the stops of this run that the history may not hold yet. If the history
 * loses a message before its stop was sent, the mark alone is enough to rebuild what must go out.
 */
import { sharedTime } from '@/basics/shared-time';
import { encryptLocal } from '@/core/crypto/local-sealing';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { findMessage } from '@/model/messages/history-merge';
import type { LocationStop, PendingLocationChange } from '@/model/messages/live-location';
import type { ChatMessage, HistoryRef } from '@/model/messages/message-records';
import { keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';
import type { Conversation } from '../conversation/conversation';
import {
  type LocationStopMarker,
  locationStopKey,
  locationStopPrefix,
  messageOfStop,
  parseLocationStopMarker,
} from './location-stop-marks';

export const locationStopsOperations = {
  locationStopKey(this: Conversation, message: HistoryRef): string {
    return locationStopKey(this.historyKey, message);
  },

  parseLocationStopMarker(this: Conversation, sealed: string, message: HistoryRef): LocationStopMarker {
    return parseLocationStopMarker(sealed, message, this.identity);
  },

  /** Marks the stopped locations among these messages. Before they are stored: a stop must hold whatever comes between. */
  async persistLocationStops(this: Conversation, messages: readonly ChatMessage[]): Promise<void> {
    for (const message of messages) {
      const stop = stopOf(message);
      if (!stop) continue;
      const key = this.locationStopKey(message);
      // A key gets in here only after its write has succeeded, so a failed write is tried again at
      // the next call.
      if (this.persistedLocationStops.has(key)) continue;
      const { id, from, locationPending: pending } = message;
      // A stop of the peer, or an own one with no stop pending, is marked as sent from the start,
      // because nobody has to be told.
      const isWaiting = from === 'me' && pending?.stop !== undefined;
      const marker: LocationStopMarker = {
        v: 1,
        id,
        from,
        stop,
        ...(isWaiting ? { pending: { id: pending.id, time: pending.time } } : { sent: true }),
      };
      // The first marker stays. An existing one is opened only to make sure that it is readable,
      // and a damaged one throws instead of being overwritten. The chat may have closed before
      // this callback runs, hence the check inside it.
      await socialLetterStorage.changeRevocation(key, stored => {
        this.assertOpen();
        if (stored === null) return encryptLocal(marker, this.identity, randomBytes);
        this.parseLocationStopMarker(stored, message);
        return stored;
      });
      this.persistedLocationStops.add(key);
    }
  },

  /** Takes the stops of this run over into the history, which knows them by their marks. */
  async storeLocationStops(this: Conversation): Promise<void> {
    await this.serialize(async () => {
      // An id enters the map before its mark is written, so one may be here without a mark. It
      // stays until it has one.
      const marked = [...this.immediateLocationStops.keys()].filter(id =>
        this.persistedLocationStops.has(this.locationStopKey({ id, from: 'me' })),
      );
      // The ids go only after the commit. If that fails, they still cover the stop in memory and a
      // later call can try again.
      if (marked.length) await this.commit([]);
      for (const id of marked) this.immediateLocationStops.delete(id);
    });
  },

  /** Tombstones for own messages that the history has lost while the peer has yet to hear of their stop. */
  async lostLocationStops(this: Conversation): Promise<ChatMessage[]> {
    const keys = await keyValueStore.getKeys(locationStopPrefix(this.historyKey));
    const lost = keys.filter(key => {
      const message = messageOfStop(this.historyKey, key);
      return message.from === 'me' && !findMessage(this.messages, message);
    });
    if (!lost.length) return [];
    return (await keyValueStore.multiGet(lost)).flatMap(([key, sealed]): ChatMessage[] => {
      // The mark was removed between listing the keys and reading them.
      if (sealed === null) return [];
      const { id, from, stop, pending, sent } = this.parseLocationStopMarker(
        sealed,
        messageOfStop(this.historyKey, key),
      );
      if (!pending || sent) return [];
      const locationPending = { ...pending, stop };
      // It carries no text and no location, only the pending stop, and takes the start of the
      // sharing as its time.
      return [{ id, from, time: stop.startedAt, text: '', status: 'queued', deleted: true, locationPending }];
    });
  },

  /** The peer knows of the stop: nobody sends it again. */
  async markLocationStopSent(this: Conversation, message: HistoryRef, change: PendingLocationChange): Promise<void> {
    // A change that only moves the position has no mark to update.
    if (!change.stop) return;
    await socialLetterStorage.changeRevocation(this.locationStopKey(message), stored => {
      if (stored === null) throw new Error('Не найдена отметка остановки геопозиции.');
      const marker = this.parseLocationStopMarker(stored, message);
      // The mark is left alone if it waits with another packet or was already sent, so a late
      // confirmation can't settle a different change.
      if (marker.pending?.id !== change.id || marker.sent) return stored;
      return encryptLocal({ ...marker, sent: true }, this.identity, randomBytes);
    });
  },
};

/** Nothing for a location whose time is over: it can't run again. */
function stopOf({ location, locationPending }: ChatMessage): LocationStop | undefined {
  // A pending stop counts even after the location has expired, since the check of the time comes
  // later. Without one, a location that expires at 1000 gives nothing from 1000 on.
  if (locationPending?.stop) return locationPending.stop;
  if (location?.stoppedAt === undefined || location.expiresAt <= sharedTime()) return undefined;
  const { startedAt, expiresAt, stoppedAt, sequence } = location;
  return { startedAt, expiresAt, stoppedAt, sequence };
}
