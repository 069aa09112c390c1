/*
 * Takes over a video that the share sheet has already uploaded by itself, so that the chat shows
 * it as an own message without sending it again. The raw record is first parsed and its pieces are
 * checked against each other; then it is matched with the open chat, a local copy of the video is
 * asked for, and the message is committed. The chat is searched for the message before the copy is
 * fetched and once more inside the queue, which makes a repeated import harmless.
 */
import { isExactRecord, isIdentifier, isIntegerWithin, isTextWithin } from '@/basics/record-checks';
import { type Attachment, attachmentLabel } from '@/core/formats/attachment';
import { MESSAGE_TEXT_LIMIT } from '@/core/formats/message-limits';
import { parseProgressiveAttachment } from '@/core/formats/progressive-preview';
import { findMessage } from '@/model/messages/history-merge';
import type { ChatMessage } from '@/model/messages/message-records';
import { mediaV2FinalCard, mediaV2ProvisionalAttachment } from '@/model/messages/streaming-video-card';
import {
  isFinalOf,
  type MediaV2FinalManifest,
  type MediaV2OpenManifest,
  parseMediaV2FinalManifest,
  parseMediaV2OpenManifest,
} from '../../../media/streaming/records';
import { mediaV2PairEpoch } from '../../../media/transfer/transfer-guard';
import type { ChatCore } from '../../conversation/chat-core';
import { withAudience } from '../../sending/audience';
import { promoteOutgoingContact } from '../../sending/store-message';

/** A video that another app has shared, and that the system's share sheet has sent by itself. */
export type SystemShareMediaV2Completion = {
  readonly v: 2;
  readonly owner: string;
  /** The share sheet's own name of the file. */
  readonly fileId: string;
  /**
   * Has to agree with the recipient and, for a 'pair-v2' checkpoint, with the epoch in the open
   * manifest.
   */
  readonly target: { readonly id: string; readonly epoch: string };
  /** The message has this id. */
  readonly transferId: string;
  readonly time: number;
  readonly caption: string;
  readonly open: MediaV2OpenManifest;
  readonly final: MediaV2FinalManifest;
  /**
   * Carries the transfer id and the digest of the final video, so that a frame of another video is
   * noticed.
   */
  readonly poster?: { readonly v: 1; readonly id: string; readonly digest: string; readonly image: string };
};

const KEYS = ['v', 'owner', 'fileId', 'target', 'transferId', 'time', 'caption', 'open', 'final'];
const DAMAGED = 'Повреждён итог системной отправки видео.';
const TAKEN = 'Идентификатор отправки уже занят.';

/**
 * Throws unless all pieces tell of the same video from this owner. The result is built anew from
 * the checked fields.
 */
export function parseSystemShareMediaV2Completion(raw: unknown, owner: string): SystemShareMediaV2Completion {
  if (!isExactRecord(raw, KEYS, ['poster']) || raw.v !== 2 || !isIdentifier(owner, 64) || raw.owner !== owner) {
    throw new Error(DAMAGED);
  }
  const { fileId, target, transferId, time, caption } = raw;
  // A caption may be empty and a time must be at least 1. The owner can't be the target as well.
  if (
    !isIdentifier(fileId, 32) ||
    !isExactRecord(target, ['id', 'epoch']) ||
    !isIdentifier(target.id, 64) ||
    target.id === owner ||
    !isIdentifier(target.epoch, 32) ||
    !isIdentifier(transferId, 32) ||
    !isIntegerWithin(time, 1) ||
    !isTextWithin(caption, 0, MESSAGE_TEXT_LIMIT)
  ) {
    throw new Error(DAMAGED);
  }
  const open = parseMediaV2OpenManifest(raw.open);
  const final = parseMediaV2FinalManifest(raw.final);
  const { id, sender, recipient, checkpoint } = open;
  const isAddressed = id === transferId && sender === owner && recipient === target.id;
  // Only a 'pair-v2' checkpoint has an epoch to compare. For the others `messageOf` reads the
  // checkpoint as an audience.
  const isOfPair = checkpoint.protocol !== 'pair-v2' || checkpoint.epoch === target.epoch;
  if (!isAddressed || !isOfPair || !isFinalOf(final, open)) {
    throw new Error('Итог системной отправки относится к другому видео.');
  }
  const poster = raw.poster === undefined ? undefined : parsePoster(raw.poster, transferId, final.digest);
  // Without a poster the key is left out altogether instead of being set to undefined.
  return {
    ...{ v: 2, owner, fileId, transferId, time, caption, open, final },
    target: { id: target.id, epoch: target.epoch },
    ...(poster && { poster }),
  };
}

function parsePoster(poster: unknown, id: string, digest: string): SystemShareMediaV2Completion['poster'] {
  if (isExactRecord(poster, ['v', 'id', 'digest', 'image'])) {
    const { v, image } = poster;
    const isOwn = v === 1 && poster.id === id && poster.digest === digest;
    if (isOwn && typeof image === 'string' && isPreview(image)) return { v, id, digest, image };
  }
  throw new Error('Локальный кадр относится к другому видео.');
}

function isPreview(image: string): boolean {
  try {
    // The parsed preview must equal the image exactly, so one that the parser would change or drop
    // is refused, as is one on which it throws.
    return parseProgressiveAttachment({ v: 1, preview: image }).preview === image;
  } catch {
    return false;
  }
}

/** Takes a video over that was shared into this chat and has left already: once, and not again after it was deleted. */
export async function importSystemShareMediaV2(chat: ChatCore, raw: unknown): Promise<void> {
  chat.assertOpen();
  const video = parseSystemShareMediaV2Completion(raw, chat.identity.publicKey);
  const { target, transferId, open, final } = video;
  const { checkpoint } = open;
  // The parser has compared the epochs within the record. This compares them with the chat's
  // present pairing, so a video from an earlier one is not taken over.
  const isOfPair = checkpoint.protocol !== 'pair-v2' || target.epoch === mediaV2PairEpoch(chat);
  if (target.id !== chat.peer || !isOfPair) throw new Error('Итог системной отправки относится к другой беседе.');
  if (isKnown(chat, video)) return;

  const runtime = chat.hooks.mediaV2();
  if (!runtime) throw new Error('Локальная копия потокового видео недоступна.');
  const { digest, actualBytes: bytes } = final;
  const signal = chat.historySignal();
  const copy = await runtime.resource({ transferId, direction: 'send', digest, bytes, signal });
  chat.assertOpen();
  // For 6000 bytes in the final manifest the copy must have exactly 6000, and it needs a place to
  // be played from. Otherwise no message is made.
  if (!copy?.uri || copy.bytes !== bytes) throw new Error('Локальная копия потокового видео повреждена.');

  const message = messageOf(video);
  await chat.serial(async () => {
    chat.assertOpen();
    // Another import of the same video may have been committed while this one waited for the copy
    // or for its turn.
    if (isKnown(chat, video)) return;
    await chat.commit([message]);
    // Not awaited, so the import does not depend on how it ends.
    void promoteOutgoingContact(chat);
  });
}

/** Whether the chat has its message. It fails where another one has the id. */
function isKnown({ messages }: ChatCore, { transferId: id, time, final }: SystemShareMediaV2Completion): boolean {
  const own = findMessage(messages, { id, from: 'me' });
  if (!own) {
    // Own and received messages are looked up separately, so an id that the peer has used already
    // must be caught here.
    if (findMessage(messages, { id, from: 'peer' })) throw new Error(TAKEN);
    return false;
  }
  const { mediaV2, attachment, deleted } = own;
  const isSame =
    mediaV2?.state === 'final' &&
    mediaV2.digest === final.digest &&
    mediaV2.actualBytes === final.actualBytes &&
    attachment?.name === final.name;
  // A deleted message is compared by its time alone, as its card may be gone. It still counts as
  // known, and that keeps a deleted video from coming back. A message that is there must also
  // match in digest, size and name.
  if (own.time !== time || (!deleted && !isSame)) throw new Error('Локальная отправка видео отличается от журнала.');
  return true;
}

function messageOf({ transferId, time, caption, open, final, poster }: SystemShareMediaV2Completion): ChatMessage {
  const { name, reservedBytes, checkpoint } = open;
  // The final card is made from a provisional one, as for a video that starts in the chat. The
  // poster goes in first, as its preview.
  const provisional: Attachment = {
    ...mediaV2ProvisionalAttachment({ name, reservedBytes, caption }),
    ...(poster && { delivery: { v: 1, preview: poster.image } }),
  };
  const { attachment, mediaV2 } = mediaV2FinalCard(provisional, final);
  // The status is 'queued' from the start, because the upload is over and only the peer's receipt
  // is still to come.
  const message: ChatMessage = {
    ...{ id: transferId, from: 'me', time, status: 'queued' },
    text: attachmentLabel(attachment),
    attachment,
    mediaV2,
  };
  if (checkpoint.protocol === 'pair-v2') return message;
  // Everything in the checkpoint but its protocol is the audience.
  const { protocol: _, ...audience } = checkpoint;
  return withAudience(message, audience);
}
