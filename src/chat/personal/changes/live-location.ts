import { sharedTime } from '@/basics/shared-time';
import { hex } from '@/core/crypto/codecs';
import { findMessage } from '@/model/messages/history-merge';
import {
  applyLocationChange,
  createSharedLocation,
  type GeoPoint,
  locationActive,
  locationStop,
  parseGeoPoint,
} from '@/model/messages/live-location';
import { type ChatMessage, MESSAGE_TEXT_LIMIT } from '@/model/messages/message-records';
import { randomBytes } from '@/platform/random';
import type { Conversation } from '../conversation/conversation';
import { removeStableEnvelopes } from './message-content';

// untranslated: it travels, and both sides know it by its letters
/** Stands for no text: it isn't shown. */
const LOCATION_TEXT = '📍 Геопозиция';

export const liveLocationOperations = {
  /** Shares the own position for `duration` milliseconds. `onId` hears of the message as soon as it is stored. */
  async startLocation(
    this: Conversation,
    point: GeoPoint,
    duration: number,
    text: string,
    onId?: (id: string) => void,
  ): Promise<string> {
    const location = createSharedLocation(point, duration);
    const words = text.trim() || LOCATION_TEXT;
    if (words.length > MESSAGE_TEXT_LIMIT) throw new Error('Сообщение должно содержать от 1 до 4 000 символов.');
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
    await this.persistText(message, undefined, false);
    onId?.(id);
    await this.retry(id);
    return id;
  },

  /** Sends a newer position, in place of one that still waits. Nothing happens when the location has ended. */
  async updateLocation(this: Conversation, id: string, point: GeoPoint): Promise<void> {
    const position = parseGeoPoint(point);
    await this.serialize(async () => {
      const message = findMessage(this.messages, { id, from: 'me' });
      const location = message?.location;
      if (!message || !location || !locationActive(location)) return;
      if (position.updatedAt < location.updatedAt || position.updatedAt > location.expiresAt) return;
      const next = { ...location, ...position, sequence: location.sequence + 1 };
      const locationPending = { id: hex(randomBytes(16)), time: sharedTime(), location: next };
      await this.commit([{ ...message, location: next, locationPending }]);
      await forgetChange(this, message);
    });
    await this.flushLocations();
  },

  /** Resolves as soon as the stop is sure to hold. The peer hears of it in the background. */
  async stopLocation(this: Conversation, id: string): Promise<void> {
    this.assertOpen();
    const message = findMessage(this.messages, { id, from: 'me' });
    if (!message) return;
    const stopped = this.stoppedLocationMessage(message);
    if (stopped === message) return;
    this.immediateLocationStops.set(id, stopped.locationPending!.stop!);
    try {
      await this.persistLocationStops([stopped]);
    } catch (failure) {
      // It runs on, so that the user can stop it again.
      this.immediateLocationStops.delete(id);
      throw failure;
    }
    this.assertOpen();
    this.messages = this.overlayImmediateStops(this.messages);
    this.publishMessages();
    takeOverStop(this, message).catch(failure => {
      if (this.closed) return;
      this.hooks.error(failure instanceof Error ? failure.message : 'Не удалось сохранить остановку геопозиции.');
    });
  },

  /** The message with its own live location stopped, and the stop waiting to be sent; any other message as it is. */
  stoppedLocationMessage(this: Conversation, message: ChatMessage): ChatMessage {
    const { from, location } = message;
    if (from !== 'me' || !location || location.stoppedAt !== undefined) return message;
    const stop = locationStop(location);
    return {
      ...message,
      location: applyLocationChange(location, { stop }),
      locationPending: { id: hex(randomBytes(16)), time: sharedTime(), stop },
    };
  },
};

async function takeOverStop(chat: Conversation, before: ChatMessage): Promise<void> {
  await chat.storeLocationStops();
  await forgetChange(chat, before);
  // Offline it waits for a later poll.
  chat.flushLocations().catch(() => {});
}

/** A change that a newer one has replaced is never sent again. */
async function forgetChange(chat: Conversation, { locationPending }: ChatMessage): Promise<void> {
  if (locationPending) await removeStableEnvelopes(chat, [locationPending.id]);
}
