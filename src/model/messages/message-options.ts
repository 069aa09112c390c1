import {
  isExactRecord,
  isHex,
  isIdentifier,
  isOneOf,
  isRecord,
  isTextWithin,
  type UnknownRecord,
} from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { MESSAGE_TEXT_LIMIT } from '@/core/formats/message-limits';
import { shownName } from '@/core/formats/plain-name';
import { parseProgressiveAttachment } from '@/core/formats/progressive-preview';
import { parseProfileCover, parseStatusStory } from '@/core/formats/special-content';
import { parseSharedLocation } from './live-location';
import {
  type LegacyFrame,
  type MessageOptions,
  REPLY_TEXT_LIMIT,
  type ReplyReference,
  type TogetherEnvelopeRef,
} from './message-records';

const CONTACT_NAME_LIMIT = 40;

/**
 * The optional parts of a message, as a fresh record of those that are there. With `members`, the people it names must be
 * among them. `now` refuses markers from the future: for stored messages hand in `Infinity`.
 */
export function parseMessageOptions(
  value: UnknownRecord,
  members?: readonly string[],
  now = sharedTime(),
): MessageOptions {
  const { togetherInvite, frame, statusStory, profileCover, location, sharedContact, replyTo, forwarded } = value;
  const hasContent = Boolean(statusStory || profileCover || location || sharedContact || replyTo);
  const options: MessageOptions = {};
  if (togetherInvite !== undefined) {
    const welcome = validTogetherEnvelopeCall(togetherInvite) && isMember(togetherInvite.owner, members);
    if (!welcome || hasContent || frame || forwarded) throw new Error('Неверное приглашение в конверт.');
    options.togetherInvite = { owner: togetherInvite.owner, id: togetherInvite.id };
  }
  if (frame !== undefined) {
    const parsed = parseLegacyFrameMetadata(frame);
    if (hasContent || forwarded || !isMember(parsed.creator, members) || !isMember(parsed.partner, members)) {
      throw new Error('Повреждённый проект кадра.');
    }
    options.frame = parsed;
  }
  if ([statusStory, profileCover, location].filter(part => part !== undefined).length > 1) {
    throw new Error('Несовместимые данные сообщения.');
  }
  const contact = sharedContact === undefined ? undefined : parseSharedContact(sharedContact);
  if (forwarded !== undefined && typeof forwarded !== 'boolean') throw new Error('Неверная отметка пересылки.');
  const reply = replyTo === undefined ? undefined : parseReply(replyTo, members);

  if (statusStory !== undefined) options.statusStory = parseStatusStory(statusStory, now);
  if (profileCover !== undefined) options.profileCover = parseProfileCover(profileCover, now);
  if (location !== undefined) options.location = parseSharedLocation(location, now);
  if (contact) options.sharedContact = contact;
  if (reply) options.replyTo = reply;
  if (forwarded) options.forwarded = true;
  return options;
}

/** A text that a person wrote, as it was typed, with its options. */
export function parseTextMessage(value: unknown, members?: readonly string[]): { text: string } & MessageOptions {
  if (!isRecord(value) || !isTextWithin(value.text, 1, MESSAGE_TEXT_LIMIT) || !value.text.trim()) {
    throw new Error('Неверное текстовое сообщение.');
  }
  return { text: value.text, ...parseMessageOptions(value, members) };
}

export function validTogetherEnvelopeCall(value: unknown): value is TogetherEnvelopeRef {
  return isExactRecord(value, ['id', 'owner']) && isHex(value.id, 32) && isIdentifier(value.owner, 64);
}

const frameKeys = ['v', 'project', 'scene', 'creator', 'partner', 'kind'];

export function parseLegacyFrameMetadata(value: unknown): LegacyFrame {
  if (!isLegacyFrame(value)) throw new Error('Повреждённый проект кадра.');
  return { ...value };
}

function isLegacyFrame(value: unknown): value is LegacyFrame {
  if (
    !isRecord(value) ||
    value.v !== 1 ||
    !isHex(value.project, 32) ||
    !isOneOf(value.scene, ['high-five', 'toast', 'generations']) ||
    !isIdentifier(value.creator, 64) ||
    !isIdentifier(value.partner, 64) ||
    value.creator === value.partner
  ) {
    return false;
  }
  switch (value.kind) {
    case 'invite':
    case 'clip':
      return isExactRecord(value, frameKeys);
    case 'result':
      return (
        isExactRecord(value, [...frameKeys, 'first', 'second', 'digest']) &&
        isHex(value.first, 32) &&
        isHex(value.second, 32) &&
        isIdentifier(value.digest, 64)
      );
    case 'approve':
      return (
        isExactRecord(value, [...frameKeys, 'result', 'digest']) &&
        isHex(value.result, 32) &&
        isIdentifier(value.digest, 64)
      );
    default:
      return false;
  }
}

function parseSharedContact(value: unknown): { name: string; publicKey: string } {
  if (
    !isRecord(value) ||
    !isTextWithin(value.name, 1, CONTACT_NAME_LIMIT) ||
    !value.name.trim() ||
    !isIdentifier(value.publicKey, 64)
  ) {
    throw new Error('Неверная карточка контакта.');
  }
  return { name: shownName(value.name) || value.publicKey.slice(0, 12), publicKey: value.publicKey };
}

function parseReply(value: unknown, members: readonly string[] | undefined): ReplyReference {
  if (
    !isRecord(value) ||
    !isHex(value.id, 32) ||
    !isIdentifier(value.author, 64) ||
    !isMember(value.author, members) ||
    !isTextWithin(value.text, 1, REPLY_TEXT_LIMIT) ||
    !value.text.trim() ||
    (value.story !== undefined && value.story !== true) ||
    (value.mediaKind !== undefined && value.mediaKind !== 'image' && value.mediaKind !== 'video') ||
    (value.thumbnail !== undefined && value.mediaKind === undefined) ||
    (value.wireId !== undefined && !isHex(value.wireId, 32)) ||
    (value.deleted !== undefined && value.deleted !== true)
  ) {
    throw new Error('Неверная цитата сообщения.');
  }
  const reply: ReplyReference = { id: value.id, author: value.author, text: value.text };
  if (value.story) reply.story = true;
  if (value.wireId !== undefined) reply.wireId = value.wireId;
  if (value.deleted) reply.deleted = true;
  if (value.thumbnail !== undefined) {
    reply.thumbnail = parseProgressiveAttachment({ v: 1, preview: value.thumbnail }).preview;
    reply.mediaKind = value.mediaKind as ReplyReference['mediaKind'];
  }
  return reply;
}

function isMember(key: string, members: readonly string[] | undefined): boolean {
  return !members || members.includes(key);
}

/** Fails for what never comes with a video that is sent while it is being encoded. */
export function assertStreamable(options: MessageOptions): void {
  const { statusStory, profileCover, location, sharedContact, frame } = options;
  if (statusStory || profileCover || location || sharedContact || frame) {
    throw new Error('Для этого вида сообщения потоковое видео не используется.');
  }
}
