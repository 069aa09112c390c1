import { parseAttachment } from '@/core/formats/attachment';
import { MESSAGE_TEXT_LIMIT } from '@/core/formats/message-limits';
import {
  type PhotoPoint,
  parsePhotoPointComparisonCaption,
  parsePhotoPointPhotoCaption,
  parsePhotoPointQuote,
  photoPointQuestionContent,
} from '@/core/formats/photo-point';
import { parseMediaDownload } from '@/core/formats/progressive-preview';
import { parseProfileCover, parseStatusStory, validateSpecialContent } from '@/core/formats/special-content';
import type { AnyMessage } from '../../messages/message-records';
import { entryKey, isMessageId, isMessageRef, isPersonKey, refKey, type ToolEntry } from '../packet-text';
import { looksLikePhotoPointAction, type PhotoPointDecision, parsePhotoPointAction } from './texts';

/** What the quoted text of a reply says about a point. */
type QuotedText =
  | { kind: 'question' | 'done'; point: PhotoPoint }
  | { kind: 'decision'; decision: PhotoPointDecision }
  | { kind: 'plain' }
  /** It was meant as a decision, and isn't one. */
  | { kind: 'damaged' };

export type PhotoRole = {
  kind: 'photo';
  key: string;
  /** When the photo is a status: until then it can be talked about. */
  expiresAt: number;
  /** The point of the question in its caption. */
  asked?: PhotoPoint;
  /** The key of the photo that this one was sent to be compared with. */
  comparedWith?: string;
  forwarded: boolean;
};

export type ReplyRole = { kind: 'reply'; key: string; repliesTo: string; quoted: QuotedText };

/** What a message could be in a thread, as far as it shows by itself. */
export type MessageRole = PhotoRole | ReplyRole;

// Messages never change, and a chat asks again for all of them whenever one is added.
const known = new WeakMap<AnyMessage, { author: string; role: MessageRole | null }>();

export function messageRole(entry: ToolEntry): MessageRole | null {
  const held = known.get(entry.message);
  if (held?.author === entry.author) return held.role;
  const role = readRole(entry);
  known.set(entry.message, { author: entry.author, role });
  return role;
}

/** Whether threads can grow on the photo of this message. */
export function isPhotoPointRoot(entry: ToolEntry, now = Date.now()): boolean {
  const role = messageRole(entry);
  return role?.kind === 'photo' && role.expiresAt > now;
}

/** What the question of this message asks, without the line that names its point. */
export function photoPointEntryQuestion({ message }: ToolEntry): { topic?: string; text: string } {
  const caption = message.attachment && parsePhotoPointPhotoCaption(message.attachment.caption);
  if (!caption) return photoPointQuestionContent(message.text);
  const { topic, text } = caption;
  return topic === undefined ? { text } : { topic, text };
}

function readRole(entry: ToolEntry): MessageRole | null {
  const { message, author } = entry;
  if (
    !isMessageId(message.id) ||
    !isPersonKey(author) ||
    (message.from !== 'me' && message.from !== 'peer') ||
    !Number.isFinite(message.time) ||
    message.deleted ||
    message.voice ||
    message.location ||
    message.sharedContact ||
    message.frame
  ) {
    return null;
  }
  return message.attachment ? readPhoto(entry) : readReply(entry);
}

function readPhoto(entry: ToolEntry): PhotoRole | null {
  const { attachment, mediaDownload, statusStory, profileCover, forwarded } = entry.message;
  if (attachment?.kind !== 'image') return null;
  let expiresAt = Number.POSITIVE_INFINITY;
  try {
    parseAttachment(attachment);
    parseMediaDownload(mediaDownload);
    // Their times were held against the clock when they came; this clock may have gone back since.
    if (statusStory) expiresAt = parseStatusStory(statusStory, Number.POSITIVE_INFINITY).expiresAt;
    if (profileCover) parseProfileCover(profileCover, Number.POSITIVE_INFINITY);
    validateSpecialContent({ statusStory, profileCover }, 'attachment', attachment);
  } catch {
    return null;
  }
  const role: PhotoRole = { kind: 'photo', key: entryKey(entry), expiresAt, forwarded: Boolean(forwarded) };
  const asked = parsePhotoPointPhotoCaption(attachment.caption);
  const compared = parsePhotoPointComparisonCaption(attachment.caption);
  if (asked) role.asked = asked.point;
  if (compared) role.comparedWith = refKey(compared);
  return role;
}

function readReply(entry: ToolEntry): ReplyRole | null {
  const { text, replyTo, forwarded, statusStory, profileCover } = entry.message;
  if (!replyTo || forwarded || statusStory || profileCover || !text.trim() || text.length > MESSAGE_TEXT_LIMIT) {
    return null;
  }
  const { author, id } = replyTo;
  if (!isMessageRef({ author, id })) return null;
  return { kind: 'reply', key: entryKey(entry), repliesTo: refKey(replyTo), quoted: readQuoted(replyTo.text) };
}

function readQuoted(text: string): QuotedText {
  if (looksLikePhotoPointAction(text)) {
    const decision = parsePhotoPointAction(text);
    return decision ? { kind: 'decision', decision } : { kind: 'damaged' };
  }
  const quote = parsePhotoPointQuote(text);
  return quote ? { kind: quote.kind, point: quote.point } : { kind: 'plain' };
}
