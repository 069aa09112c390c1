import { sharedTime } from '@/basics/shared-time';
import { createSingleFlight } from '@/basics/single-flight';
import { eachOnce, tryAll } from '@/chat/try-all';
import { hex } from '@/core/crypto/codecs';
import { encryptLocal } from '@/core/crypto/local-sealing';
import type { PeerPacket } from '@/core/crypto/sealed-packets';
import { INVALID_MESSAGE_LENGTH, MESSAGE_TEXT_LIMIT } from '@/core/formats/message-limits';
import { failureText } from '@/core/i18n/failure-text';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { findMessage } from '@/model/messages/history-merge';
import {
  applyLocationChange,
  createSharedLocation,
  type GeoPoint,
  LOCATION_TEXT,
  type LocationStop,
  type LocationUpdate,
  locationActive,
  locationStop,
  type PendingLocationChange,
  parseGeoPoint,
  type SharedLocation,
} from '@/model/messages/live-location';
import type { ChatMessage, HistoryRef } from '@/model/messages/message-records';
import { noteSharedHere, readSharedHere } from '@/model/messages/shared-here';
import { keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';
import { isLegacyRecoveryCancelled } from '@/secure/lifecycle/cancellations';
import type { ChatCore } from '../conversation/chat-core';
import { blockedPeers } from '../polling/privacy-lists';
import { storeMessage } from '../sending/store-message';
import {
  type LocationStopMarker,
  locationStopKey,
  locationStopPrefix,
  messageOfStop,
  parseLocationStopMarker,
} from './location-stop-marks';
import { removeStableEnvelopes } from './message-content';

type SharingChat = ChatCore & {
  /** Replaced when a stop is to be seen before it is stored. */
  messages: readonly ChatMessage[];
};

/** The places that people share in a chat while they move. Those of the peer change with their messages. */
export class LiveLocations {
  /** Those that were stopped just now: they count before the history knows of it. */
  readonly immediateLocationStops = new Map<string, LocationStop>();
  /** The keys of stops whose marks are known to be stored. */
  private readonly persistedLocationStops = new Set<string>();
  private readonly runs = createSingleFlight<void>();
  private sharedHere: ReadonlySet<string> = new Set();
  /** What is on its way to the server: finding it may take long where the network is bad. */
  private readonly leaving = new Set<{ id: string; call: AbortController }>();

  /** The newest change of each location of the peer whose message has yet to come. */
  private readonly awaited = new Map<string, number>();

  constructor(private readonly chat: SharingChat) {}

  /** Comes before the first question about one of them. */
  async load(): Promise<void> {
    const { identity, peer } = this.chat;
    this.sharedHere = await readSharedHere(identity.publicKey, peer);
  }

  /** Whether this device is the one that the contact follows. */
  isSharedHere(id: string): boolean {
    return this.sharedHere.has(id);
  }

  /**
   * Shares the own position for `duration` milliseconds, in place of what ran before: whoever stops it isn't followed on an
   * older map. `onId` hears of the message as soon as it is stored.
   */
  async startLocation(point: GeoPoint, duration: number, text: string, onId?: (id: string) => void): Promise<string> {
    const location = createSharedLocation(point, duration);
    const words = text.trim() || LOCATION_TEXT;
    if (words.length > MESSAGE_TEXT_LIMIT) throw new Error(INVALID_MESSAGE_LENGTH);
    const id = hex(randomBytes(16));
    const message: ChatMessage = {
      id,
      from: 'me',
      text: words,
      time: location.startedAt,
      status: 'pending',
      location,
      locationInitial: location,
    };
    const { chat } = this;
    await noteSharedHere(chat.identity.publicKey, chat.peer, id, location.expiresAt);
    this.sharedHere = new Set([...this.sharedHere, id]);
    await storeMessage(chat, message);
    onId?.(id);
    await chat.serial(() => this.stopRunningLocations(chat.messages.filter(other => other.id !== id)));
    this.flushLocations().catch(() => {});
    await chat.retry(id);
    return id;
  }

  /** Sends a newer position, in place of one that still waits. Nothing happens when the location has ended. */
  async updateLocation(id: string, point: GeoPoint): Promise<void> {
    const { chat } = this;
    const position = parseGeoPoint(point);
    await chat.serial(async () => {
      const message = findMessage(chat.messages, { id, from: 'me' });
      const location = message?.location;
      if (!message || !location || !locationActive(location)) return;
      if (position.updatedAt < location.updatedAt || position.updatedAt > location.expiresAt) return;
      const next = { ...location, ...position, sequence: location.sequence + 1 };
      const locationPending = { id: hex(randomBytes(16)), time: sharedTime(), location: next };
      await chat.commit([{ ...message, location: next, locationPending }]);
      await forgetChange(chat, message);
    });
    await this.flushLocations();
  }

  /** Resolves as soon as the stop is sure to hold. The peer hears of it in the background. */
  async stopLocation(id: string): Promise<void> {
    const { chat } = this;
    chat.assertOpen();
    const message = findMessage(chat.messages, { id, from: 'me' });
    if (!message) return;
    const stopped = stoppedLocationMessage(message);
    if (stopped === message) return;
    this.immediateLocationStops.set(id, stopped.locationPending!.stop!);
    try {
      await this.persistLocationStops([stopped]);
    } catch (failure) {
      // It runs on, so that the user can stop it again.
      this.immediateLocationStops.delete(id);
      throw failure;
    }
    chat.assertOpen();
    chat.messages = this.overlayImmediateStops(chat.messages);
    chat.publishMessages();
    this.takeOverStop(message).catch(failure => {
      if (chat.closed) return;
      chat.hooks.error(failureText(failure, 'Не удалось сохранить остановку геопозиции.'));
    });
  }

  /** The peer must hear that a location has ended, also when its message is deleted. */
  async stopRunningLocations(messages: readonly ChatMessage[]): Promise<void> {
    const running = messages.filter(({ from, location }) => from === 'me' && locationActive(location));
    if (running.length) await this.chat.commit(running.map(stoppedLocationMessage));
  }

  /** Tells the peer how the own live locations have changed. */
  async flushLocations(): Promise<void> {
    const { chat } = this;
    if (chat.closed || !chat.server) return;
    if (this.immediateLocationStops.size) await this.storeLocationStops();
    if (!chat.pendingWork().locations.length) return;
    const waiting = () => (chat.closed ? [] : chat.pendingWork().locations);
    const unsent = eachOnce(waiting, ({ locationPending }) => locationPending!.id);
    await this.runs('', () => tryAll(unsent, message => sendChange(chat, message)));
  }

  /** Nobody in this chat follows the user any more. */
  async stopAll(): Promise<void> {
    await this.chat.serial(() => this.stopRunningLocations(this.chat.messages));
    this.flushLocations().catch(() => {});
  }

  /** No position of a live location leaves after its stop, or once its time is over. */
  async locationPacketAllowed(packet: PeerPacket): Promise<boolean> {
    const position = positionIn(packet);
    if (!position) return true;
    const { ref, expiresAt } = position;
    if (expiresAt <= sharedTime() || this.immediateLocationStops.has(ref.id)) return false;
    const { historyKey, identity } = this.chat;
    const stop = await keyValueStore.getItem(locationStopKey(historyKey, ref));
    if (stop === null) return true;
    parseLocationStopMarker(stop, ref, identity);
    return false;
  }

  /** Sends a packet. One with a position is called back when that location ends while it is still on its way. */
  async sendWhileShared(packet: PeerPacket, send: (signal?: AbortSignal) => Promise<unknown>): Promise<void> {
    const position = positionIn(packet);
    if (!position) return void (await send());
    const call = new AbortController();
    const one = { id: position.ref.id, call };
    this.leaving.add(one);
    const timer = setTimeout(() => call.abort(), position.expiresAt - sharedTime());
    try {
      const isBlocked = await isBlockedByNow(this.chat, call.signal);
      if (!isBlocked && (await this.locationPacketAllowed(packet))) await send(call.signal);
    } catch (failure) {
      if (!call.signal.aborted) throw failure;
    } finally {
      clearTimeout(timer);
      this.leaving.delete(one);
    }
  }

  /** Lays over `messages` the locations that were stopped in this run. The same list when nothing changes. */
  overlayImmediateStops(messages: readonly ChatMessage[]): readonly ChatMessage[] {
    const stops = this.immediateLocationStops;
    if (!stops.size) return messages;
    const result = messages.map(message => {
      const stop = message.from === 'me' && message.location && stops.get(message.id);
      if (!stop) return message;
      const location = applyLocationChange(message.location!, { stop });
      return location === message.location ? message : { ...message, location };
    });
    return result.some((message, place) => message !== messages[place]) ? result : messages;
  }

  /** Marks the stopped locations among these messages. Before they are stored: a stop must hold whatever comes between. */
  async persistLocationStops(messages: readonly ChatMessage[]): Promise<void> {
    const { chat, persistedLocationStops } = this;
    for (const message of messages) {
      const stop = stopOf(message);
      if (!stop) continue;
      for (const { id, call } of this.leaving) if (id === message.id) call.abort();
      const key = locationStopKey(chat.historyKey, message);
      if (persistedLocationStops.has(key)) continue;
      const { id, from, locationPending: pending } = message;
      const isWaiting = from === 'me' && pending?.stop !== undefined;
      const marker: LocationStopMarker = {
        v: 1,
        id,
        from,
        stop,
        ...(isWaiting ? { pending: { id: pending.id, time: pending.time } } : { sent: true }),
      };
      await socialLetterStorage.changeRevocation(key, stored => {
        chat.assertOpen();
        if (stored === null) return encryptLocal(marker, chat.identity, randomBytes);
        parseLocationStopMarker(stored, message, chat.identity);
        return stored;
      });
      persistedLocationStops.add(key);
    }
  }

  /** Tombstones for own messages that the history has lost while the peer has yet to hear of their stop. */
  async lostLocationStops(): Promise<ChatMessage[]> {
    const { historyKey, identity, messages } = this.chat;
    const keys = await keyValueStore.getKeys(locationStopPrefix(historyKey));
    const lost = keys.filter(key => {
      const message = messageOfStop(historyKey, key);
      return message.from === 'me' && !findMessage(messages, message);
    });
    if (!lost.length) return [];
    return (await keyValueStore.multiGet(lost)).flatMap(([key, sealed]): ChatMessage[] => {
      if (sealed === null) return [];
      const marker = parseLocationStopMarker(sealed, messageOfStop(historyKey, key), identity);
      const { id, from, stop, pending, sent } = marker;
      if (!pending || sent) return [];
      const locationPending = { ...pending, stop };
      return [{ id, from, time: stop.startedAt, text: '', status: 'queued', deleted: true, locationPending }];
    });
  }

  /**
   * Whether nobody needs a change of the peer any more whose message isn't here. Of all positions the newest is enough: a phone
   * that never had the message would leave them at the server, where they hold up whatever the peer says after them.
   */
  isPast({ messageId, location, stop }: LocationUpdate): boolean {
    const { sequence, expiresAt } = location ?? stop;
    const newest = Math.max(sequence, this.awaited.get(messageId) ?? 0);
    this.awaited.set(messageId, newest);
    return expiresAt <= sharedTime() || (location !== undefined && sequence < newest);
  }

  private async takeOverStop(before: ChatMessage): Promise<void> {
    await this.storeLocationStops();
    await forgetChange(this.chat, before);
    // Offline it waits for a later poll.
    this.flushLocations().catch(() => {});
  }

  /** Takes the stops of this run over into the history, which knows them by their marks. */
  private async storeLocationStops(): Promise<void> {
    const { chat, immediateLocationStops, persistedLocationStops } = this;
    await chat.serial(async () => {
      const marked = [...immediateLocationStops.keys()].filter(id =>
        persistedLocationStops.has(locationStopKey(chat.historyKey, { id, from: 'me' })),
      );
      if (marked.length) await chat.commit([]);
      for (const id of marked) immediateLocationStops.delete(id);
    });
  }
}

/** The message with its own live location stopped, and the stop waiting to be sent; any other message as it is. */
function stoppedLocationMessage(message: ChatMessage): ChatMessage {
  const { from, location } = message;
  if (from !== 'me' || !location || location.stoppedAt !== undefined) return message;
  const stop = locationStop(location);
  return {
    ...message,
    location: applyLocationChange(location, { stop }),
    locationPending: { id: hex(randomBytes(16)), time: sharedTime(), stop },
  };
}

/** The live location whose place a packet tells; nothing for any other packet. */
function positionIn({ type, id, data }: PeerPacket): { ref: HistoryRef; expiresAt: number } | undefined {
  const location = data.location as SharedLocation | undefined;
  const isPosition = type === 'location' || (type === 'text' && location?.stoppedAt === undefined);
  if (!location || !isPosition) return undefined;
  return { ref: { id: type === 'location' ? String(data.messageId) : id, from: 'me' }, expiresAt: location.expiresAt };
}

/** Of a block on another device this one hears later. */
async function isBlockedByNow({ server, peer }: ChatCore, signal: AbortSignal): Promise<boolean> {
  const peers = blockedPeers(await server!.blocklist(signal));
  return Array.isArray(peers) && peers.includes(peer);
}

/** Nothing for a location whose time is over: it can't run again. */
function stopOf({ location, locationPending }: ChatMessage): LocationStop | undefined {
  if (locationPending?.stop) return locationPending.stop;
  if (location?.stoppedAt === undefined || location.expiresAt <= sharedTime()) return undefined;
  const { startedAt, expiresAt, stoppedAt, sequence } = location;
  return { startedAt, expiresAt, stoppedAt, sequence };
}

async function sendChange(chat: ChatCore, message: ChatMessage): Promise<void> {
  const { id: messageId, deleted, status } = message;
  const change = message.locationPending!;
  const { id, time, stop, location } = change;
  if (await isLegacyRecoveryCancelled(chat.identity.publicKey, `${chat.historyKey}:location:${id}`)) return;
  const waiting = () => {
    const present = findMessage(chat.messages, message);
    return present?.locationPending?.id === id ? present : undefined;
  };
  try {
    if (stop || locationActive(location)) {
      if (location && !deleted && status === 'pending') await chat.retry(messageId);
      const data = stop ? { messageId, stop } : { messageId, location };
      await chat.transmit({ ...chat.packet('location', data, id), time });
      await markLocationStopSent(chat, message, change);
    }
    await chat.serial(async () => {
      const present = waiting();
      if (!present) return;
      const { locationPending: _, ...settled } = present;
      await chat.commit([settled]);
    });
  } finally {
    if (!waiting()) await removeStableEnvelopes(chat, [id]);
  }
}

/** The peer knows of the stop: nobody sends it again. */
async function markLocationStopSent(
  { historyKey, identity }: ChatCore,
  message: HistoryRef,
  change: PendingLocationChange,
): Promise<void> {
  if (!change.stop) return;
  await socialLetterStorage.changeRevocation(locationStopKey(historyKey, message), stored => {
    if (stored === null) throw new Error('Не найдена отметка остановки геопозиции.');
    const marker = parseLocationStopMarker(stored, message, identity);
    if (marker.pending?.id !== change.id || marker.sent) return stored;
    return encryptLocal({ ...marker, sent: true }, identity, randomBytes);
  });
}

/** A change that a newer one has replaced is never sent again. */
async function forgetChange(chat: ChatCore, { locationPending }: ChatMessage): Promise<void> {
  if (locationPending) await removeStableEnvelopes(chat, [locationPending.id]);
}
