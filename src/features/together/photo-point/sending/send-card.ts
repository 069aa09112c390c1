import type { OpenChat } from '@/chat/open-chat';
import { hex } from '@/core/crypto/codecs';
import {
  normalizePhotoPoint,
  type PhotoPoint,
  photoPointComparisonCaption,
  photoPointPhotoCaption,
} from '@/core/formats/photo-point';
import { language } from '@/core/i18n/language';
import { entryRef } from '@/model/activities/packet-text';
import type { PhotoPointThread } from '@/model/activities/photo-point/thread-record';
import { saveToolMessage } from '@/model/activities/shared-cards/delivery';
import { randomBytes } from '@/platform/random';
import type { PreparedPhoto } from '../photo/prepared-photo';
import { photoRights } from '../thread/rights';
import { PHOTO_GONE } from './send-reply';

/** A photo with the question about it, and perhaps a second one to compare it with. */
export type PhotoPointCardContent = {
  photo: PreparedPhoto;
  comparison?: PreparedPhoto | undefined;
  point: PhotoPoint;
  text: string;
  topic: string;
};

/** Puts one such card into a chat. After a failure the next attempt goes on where this one stopped. */
export type CardSending = {
  /** The photo stands in the chat: what was said with it can't be changed any more. */
  readonly isPhotoSaved: boolean;
  /** Resolves when all of it is stored: from there on it leaves by itself. `isWanted` is asked before each step. */
  send(content: PhotoPointCardContent, isWanted: () => boolean): Promise<void>;
};

export function createCardSending(chat: OpenChat): CardSending {
  // Known in advance: so a photo is found that was stored although its sending failed.
  const [photo, comparison] = [hex(randomBytes(16)), hex(randomBytes(16))];
  const saved = new Set<string>();
  let audience: string | undefined;
  const stored = (id: string) => chat.messages.find(message => message.from === 'me' && message.id === id);

  const save = async (id: string, { meta, bytes }: PreparedPhoto, caption: string) => {
    const known = stored(id);
    if (!known && !saved.has(id)) {
      const place = chat.reserveOutgoing('media', { id });
      try {
        await saveToolMessage(told => chat.sendAttachment({ ...meta, caption }, bytes, undefined, told, place));
      } catch (failure) {
        place.cancel();
        // What fails once it is stored is the chat's business.
        if (!stored(id)) throw failure;
      }
    } else if (known?.attachment?.caption !== caption || known.attachment.digest !== meta.digest) {
      // It was deleted meanwhile.
      throw new Error(PHOTO_GONE);
    }
    saved.add(id);
  };

  return {
    get isPhotoSaved() {
      return saved.has(photo);
    },
    async send({ point, text, topic, ...photos }, isWanted) {
      const caption = photoPointPhotoCaption(normalizePhotoPoint(point), text, topic, language());
      if (point.photo && !photos.comparison) throw new Error(PHOTO_GONE);
      audience ??= audienceOf(chat);
      const check = () => {
        if (!isWanted() || chat.closed || chat.readOnly || audienceOf(chat) !== audience) throw new Error(PHOTO_GONE);
      };
      check();
      await save(photo, photos.photo, caption);
      if (!photos.comparison) return;
      check();
      const root = { author: chat.publicKey, id: photo };
      await save(comparison, photos.comparison, photoPointComparisonCaption(root));
    },
  };
}

/** Whoever is in a group now sees what is sent there. */
function audienceOf({ contextKey, summary }: OpenChat): string {
  const members = summary?.members.map(({ publicKey, epoch }) => `${publicKey}:${epoch}`).sort();
  return JSON.stringify([contextKey, summary?.revision, summary?.state, members]);
}

/** Adds a second photo to one that people talk about already. */
export async function sendComparison(chat: OpenChat, thread: PhotoPointThread, photo: PreparedPhoto): Promise<void> {
  const { isAuthor } = photoRights(thread, chat.publicKey);
  if (chat.closed || chat.readOnly || !isAuthor || thread.finished || thread.comparison) throw new Error(PHOTO_GONE);
  const caption = photoPointComparisonCaption(entryRef(thread.root));
  await saveToolMessage(saved => chat.sendAttachment({ ...photo.meta, caption }, photo.bytes, undefined, saved));
}
