/*
 * Seals the end of a live location in a record of its own, stored beside the history under a key
 * made of the history key, the side and the message id. The key functions build such a key and
 * take it apart again, and the parser opens a record and checks it against the message it was
 * asked for. The marks object ties this to the history: it tells which keys matter for a message,
 * finds the message of a key, and lays the opened marks over a list of messages.
 */
import { isRecord } from '@/basics/record-checks';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal } from '@/core/crypto/local-sealing';
import { sameRecord } from '@/model/messages/history-lists';
import { findMessage } from '@/model/messages/history-merge';
import {
  applyLocationChange,
  type LocationStop,
  parseLocationUpdate,
  parsePendingLocation,
} from '@/model/messages/live-location';
import type { ChatMarks } from '@/model/messages/local/chat-marks';
import { type ChatMessage, type HistoryRef, historyKey as nameOf } from '@/model/messages/message-records';
import { isHistoryRef } from '@/model/messages/tombstones';

/** Makes the end of a live location final, whatever a later copy of its message says. */
export type LocationStopMarker = HistoryRef & {
  v: 1;
  stop: LocationStop;
  /** The packet that tells the peer of an own stop. */
  pending?: { id: string; time: number };
  /** Nothing is left to be sent. */
  sent?: true;
};

// A marker was sound when it was written. A device whose clock went back must still read it.
const STORED = Number.POSITIVE_INFINITY;

const DAMAGED = 'Повреждена отметка остановки геопозиции.';

export function locationStopPrefix(historyKey: string): string {
  return `${historyKey}:location-stop:`;
}

export function locationStopKey(historyKey: string, message: HistoryRef): string {
  return locationStopPrefix(historyKey) + nameOf(message);
}

/** The message that the marker under this key is about. */
export function messageOfStop(historyKey: string, key: string): HistoryRef {
  // With history key "H", the key "H:location-stop:me:0a1b" leaves "me:0a1b", so from is "me" and
  // id is "0a1b".
  const [from, id] = key.slice(locationStopPrefix(historyKey).length).split(':');
  const message = { from, id } as HistoryRef;
  if (!isHistoryRef(message)) throw new Error(DAMAGED);
  return message;
}

export function parseLocationStopMarker(
  sealed: string,
  { id, from }: HistoryRef,
  identity: Identity,
): LocationStopMarker {
  try {
    const value = decryptLocal(sealed, identity);
    // The record repeats the side and id of its message, so one that lies under the key of another
    // message is refused.
    const isOfMessage = isRecord(value) && value.v === 1 && value.id === id && value.from === from;
    if (!isOfMessage || !(value.sent === undefined || typeof value.sent === 'boolean')) throw new Error();
    const stop = parseLocationUpdate({ messageId: id, stop: value.stop }, STORED).stop!;
    const marker: LocationStopMarker = { v: 1, id, from, stop };
    if (value.pending !== undefined) {
      const { pending } = value as { pending: object };
      // The stop is stored once, at the top of the marker. It is put back here because a pending
      // change is parsed together with what it changes.
      const change = parsePendingLocation({ ...pending, stop }, STORED);
      marker.pending = { id: change.id, time: change.time };
    }
    if (value.sent) marker.sent = true;
    return marker;
  } catch {
    // A failed decryption and a failed check end in the same error, so a broken marker stops the
    // caller and doesn't pass for a missing one.
    throw new Error(DAMAGED);
  }
}

/** Live locations that have been stopped, and the own stops that the peer has yet to hear of. */
export function locationStopMarks(historyKey: string, identity: Identity): ChatMarks {
  return {
    prefixes: [locationStopPrefix(historyKey)],
    keysOf(message) {
      const { location, locationPending } = message;
      // A location that has already stopped and has nothing pending needs no lookup: a marker
      // could change nothing about it.
      const isRunning = location !== undefined && location.stoppedAt === undefined;
      return isRunning || locationPending ? [locationStopKey(historyKey, message)] : [];
    },
    find(key, messages) {
      const message = findMessage(messages, messageOfStop(historyKey, key));
      return message ? [message] : [];
    },
    apply(messages, marks, before) {
      return messages.map((message, place) => {
        const sealed = marks.get(locationStopKey(historyKey, message));
        // The lists run in parallel: before[place] must be the earlier copy of the same message,
        // or undefined.
        return sealed ? withStop(message, parseLocationStopMarker(sealed, message, identity), before[place]) : message;
      });
    },
  };
}

function withStop(message: ChatMessage, marker: LocationStopMarker, stored: ChatMessage | undefined): ChatMessage {
  const { location: current, locationPending, ...rest } = message;
  const { stop, pending, sent } = marker;
  // Start and end times identify the sharing; a marker of another one must not end this one.
  if (current && (current.startedAt !== stop.startedAt || current.expiresAt !== stop.expiresAt)) {
    throw new Error('Геопозиция не соответствует отметке остановки.');
  }
  // If the earlier copy is already stopped, its location is the base, so an incoming copy that
  // still runs can't replace it.
  const known = stored?.location?.stoppedAt === undefined ? current : stored.location;
  const stopped: ChatMessage = { ...rest };
  if (current && known) stopped.location = applyLocationChange(known, { stop }, STORED);
  // Any pending change of the message was taken out above. Only an own stop that is still unsent
  // comes back, so a waiting position is dropped.
  if (message.from === 'me' && pending && !sent) stopped.locationPending = { ...pending, stop };
  // An unchanged message keeps its object identity.
  return sameRecord(message, stopped) ? message : stopped;
}
