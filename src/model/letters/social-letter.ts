import { isHex, isIdentifier, isOneOf, isRecord, isTextWithin, type UnknownRecord } from '@/basics/record-checks';
import { type Attachment, parseAttachment } from '@/core/formats/attachment';
import { parseSecureChatCheckpoint, type SecureCheckpoint } from '@/core/formats/secure-checkpoint';
import { parseSecureMedia, type SecureMedia } from '@/core/formats/secure-media';
import { parseVoice, parseVoiceMetadata, type VoiceMessage, type VoiceMetadata } from '@/core/formats/voice-message';
import { sameRecord } from '../messages/history-lists';
import { type HistoryRef, SECURE_FAILURES, type SecureFailure } from '../messages/message-records';
import { isBoolean, isEpochTime, isOptional } from './envelope-checks';
import { parseSocialBundle, type SocialBundleItem } from './social-bundle';

/** Letters of one profile, sent and received together. */
export const SOCIAL_LETTER_LIMIT = 500;

export const TITLE_LIMIT = 80;
export const TEXT_LIMIT = 4000;
const MODES = ['support', 'together'] as const;
/** By how far a letter has come. */
const STATUSES = ['pending', 'queued', 'delivered'] as const;

/** Names a letter that was exchanged with `peer`. */
export type LetterRef = HistoryRef & { peer: string };

export type LetterStatus = (typeof STATUSES)[number];

type WrittenContent = {
  title: string;
  text: string;
  /** The recipient opens a "support" letter alone; a "together" letter both open at the same moment. */
  mode: (typeof MODES)[number];
  /** One photo or video, or the file that holds all of `bundle`. */
  attachment?: Attachment;
  /** Of an attachment in a secure chat. */
  secureMedia?: SecureMedia;
  bundle?: SocialBundleItem[];
};

/** A letter as it travels: with an attachment, a recording or neither. */
export type SocialContent = WrittenContent & { voice?: VoiceMessage };

/** A letter as both sides keep it. Its file and its recording lie in the media stores. */
export type SocialLetter = LetterRef &
  WrittenContent & {
    /** The secure room and the sending device, always both. */
    secureRoom?: string;
    secureSender?: string;
    /** The audience pinned for an own secure letter. */
    secureCheckpoint?: SecureCheckpoint;
    /** An own letter that its sender has taken back, or the server has hidden. */
    senderCopyHidden?: true;
    favorite?: true;
    time: number;
    status: LetterStatus;
    /** Why an own secure letter can't be sent. */
    secureFailure?: SecureFailure;
    openedAt?: number;
    recipientOpenedAt?: number;
    /** When the recipient saw a letter to open together, still closed. */
    recipientSeenAt?: number;
    /** This profile saw such a letter, and the server has yet to hear of it. */
    seenPending?: boolean;
    homeNoticeSeen?: boolean;
    declinedAt?: number;
    voice?: VoiceMetadata;
  };

export function socialLetterRef({ peer, from, id }: LetterRef): string {
  return `${peer}:${from}:${id}`;
}

export function mailboxOpened({ mode, from, openedAt, recipientOpenedAt }: SocialLetter): boolean {
  if (mode === 'together') return openedAt !== undefined || recipientOpenedAt !== undefined;
  return (from === 'me' ? recipientOpenedAt : openedAt) !== undefined;
}

/** Whether the home screen still has to tell of this letter. */
export function socialHomeNotice({ homeNoticeSeen, from, mode, recipientSeenAt }: SocialLetter): boolean {
  return !homeNoticeSeen && (from === 'peer' || (mode === 'together' && recipientSeenAt !== undefined));
}

/** Whether a letter to open together has come of which the user doesn't know yet. */
export function togetherNoticeUnread(letter: SocialLetter): boolean {
  const { mode, from, homeNoticeSeen, recipientSeenAt, openedAt, declinedAt } = letter;
  return mode === 'together' && from === 'peer' && !homeNoticeSeen && !recipientSeenAt && !openedAt && !declinedAt;
}

export function parseSocialContent(value: unknown): SocialContent {
  const content: SocialContent = parseWritten(value);
  const { voice } = value as UnknownRecord;
  if (voice !== undefined) content.voice = parseVoice(voice);
  return content;
}

export function parseSocialLetters(value: unknown): SocialLetter[] {
  if (!Array.isArray(value) || value.length > SOCIAL_LETTER_LIMIT) throw new Error('Повреждённое хранилище конвертов.');
  const letters = value.map(parseSocialLetter);
  if (new Set(letters.map(socialLetterRef)).size < letters.length) {
    throw new Error('Повторяющиеся сохранённые конверты.');
  }
  return letters;
}

/** A fresh record, its members always in the same order. */
export function parseSocialLetter(value: unknown): SocialLetter {
  const { title, text, mode, attachment, secureMedia, bundle } = parseWritten(value);
  const { id, peer, from, time, status, ...stored } = value as UnknownRecord;
  const { openedAt, recipientOpenedAt, recipientSeenAt, declinedAt, seenPending, homeNoticeSeen } = stored;
  if (
    !isHex(id, 32) ||
    !isIdentifier(peer, 64) ||
    !(from === 'me' || from === 'peer') ||
    !isEpochTime(time) ||
    !isOneOf(status, STATUSES) ||
    !isOptional(openedAt, isEpochTime) ||
    !isOptional(recipientOpenedAt, isEpochTime) ||
    !isOptional(recipientSeenAt, isEpochTime) ||
    !isOptional(declinedAt, isEpochTime) ||
    !isOptional(seenPending, isBoolean) ||
    !isOptional(homeNoticeSeen, isBoolean)
  ) {
    throw new Error('Повреждённый сохранённый конверт.');
  }
  const { secureRoom, secureSender, secureCheckpoint, secureFailure, voice } = stored;
  if (
    !isOptional(secureRoom, isRoom) ||
    !isOptional(secureSender, isDevice) ||
    (secureRoom === undefined) !== (secureSender === undefined)
  ) {
    throw new Error('Повреждённый источник защищённого конверта.');
  }
  const mayFail = from === 'me' && secureRoom !== undefined && status === 'pending';
  if (!isOptional(secureFailure, isSecureFailure) || (secureFailure !== undefined && !mayFail)) {
    throw new Error('Повреждён статус неотправленного конверта.');
  }
  if (
    secureMedia &&
    (secureMedia.id !== id || secureMedia.room !== secureRoom || secureMedia.senderDevice !== secureSender)
  ) {
    throw new Error('Защищённое вложение относится к другому конверту.');
  }
  return {
    id,
    peer,
    from,
    secureRoom,
    secureSender,
    secureCheckpoint: secureCheckpoint === undefined ? undefined : parseSecureChatCheckpoint(secureCheckpoint),
    title,
    text,
    mode,
    attachment,
    secureMedia,
    bundle,
    senderCopyHidden: from === 'me' && stored.senderCopyHidden === true ? true : undefined,
    favorite: stored.favorite === true ? true : undefined,
    time,
    status,
    secureFailure,
    openedAt,
    recipientOpenedAt,
    recipientSeenAt,
    seenPending,
    homeNoticeSeen,
    declinedAt,
    voice: voice === undefined ? undefined : parseRecording(voice),
  };
}

/**
 * Adds a letter, or what another copy knows of one that is there: its content never changes, its status never goes back,
 * and the times that were noted first stay.
 */
export function mergeSocialLetter(letters: readonly SocialLetter[], letter: SocialLetter): SocialLetter[] {
  const copy = parseSocialLetter(letter);
  const ref = socialLetterRef(copy);
  const stored = letters.find(each => socialLetterRef(each) === ref);
  if (stored) return letters.map(each => (each === stored ? mergeCopies(stored, copy) : each));
  if (letters.length >= SOCIAL_LETTER_LIMIT) throw new Error('Достигнут лимит: 500 конвертов.');
  return [...letters, copy];
}

function mergeCopies(stored: SocialLetter, copy: SocialLetter): SocialLetter {
  if (!sameRecord(contentOf(stored), contentOf(copy))) throw new Error('Повторный конверт содержит другие данные.');
  if (isOther(stored.secureCheckpoint, copy.secureCheckpoint) || isOther(stored.secureMedia, copy.secureMedia)) {
    throw new Error('Повторный конверт содержит другой источник защиты.');
  }
  if (stored.secureFailure || copy.secureFailure) {
    if (hasLeft(stored) || hasLeft(copy)) throw new Error('Доставленный конверт нельзя пометить неотправленным.');
    if (isOther(stored.secureFailure, copy.secureFailure)) {
      throw new Error('Статус неотправленного конверта изменился.');
    }
  }
  return {
    ...stored,
    status: STATUSES[Math.max(STATUSES.indexOf(stored.status), STATUSES.indexOf(copy.status))]!,
    secureFailure: stored.secureFailure ?? copy.secureFailure,
    secureMedia: stored.secureMedia ?? copy.secureMedia,
    secureCheckpoint: stored.secureCheckpoint ?? copy.secureCheckpoint,
    openedAt: earlier(stored.openedAt, copy.openedAt),
    recipientOpenedAt: stored.recipientOpenedAt ?? copy.recipientOpenedAt,
    declinedAt: stored.declinedAt ?? copy.declinedAt,
    recipientSeenAt: stored.recipientSeenAt ?? copy.recipientSeenAt,
    homeNoticeSeen: copy.homeNoticeSeen || stored.homeNoticeSeen,
  };
}

/** What never changes once a letter is stored. */
function contentOf({
  status,
  favorite,
  senderCopyHidden,
  openedAt,
  recipientOpenedAt,
  declinedAt,
  recipientSeenAt,
  homeNoticeSeen,
  seenPending,
  secureFailure,
  secureCheckpoint,
  secureMedia,
  ...content
}: SocialLetter): Partial<SocialLetter> {
  return content;
}

/** Whether a letter is known to have left this device. */
export function hasLeft({ status, recipientSeenAt, recipientOpenedAt }: SocialLetter): boolean {
  return status !== 'pending' || recipientSeenAt !== undefined || recipientOpenedAt !== undefined;
}

function isOther(one: unknown, other: unknown): boolean {
  return one !== undefined && other !== undefined && !sameRecord(one, other);
}

function earlier(one: number | undefined, other: number | undefined): number | undefined {
  return one === undefined || other === undefined ? (one ?? other) : Math.min(one, other);
}

function parseWritten(value: unknown): WrittenContent {
  if (!isReadable(value)) {
    throw new Error('В конверте нужны название до 80 символов и текст до 4 000 символов либо вложения.');
  }
  const { title, text, mode } = value;
  const content: WrittenContent = { title: title.trim(), text: text.trim(), mode };
  if (value.attachment !== undefined) content.attachment = parseAttachment(value.attachment);
  if (value.secureMedia !== undefined) {
    const media = parseSecureMedia(value.secureMedia);
    if (media.bytes !== content.attachment?.bytes || media.digest !== content.attachment.digest) {
      throw new Error('Повреждённое защищённое вложение.');
    }
    content.secureMedia = media;
  }
  if (value.bundle !== undefined) content.bundle = parseSocialBundle(value.bundle, content.attachment);
  if (content.attachment?.kind === 'file' && !content.bundle) {
    throw new Error('Для набора вложений обновите «RUVI».');
  }
  return content;
}

function isReadable(value: unknown): value is UnknownRecord & Pick<WrittenContent, 'title' | 'text' | 'mode'> {
  if (!isRecord(value)) return false;
  const { title, text, mode, attachment, voice } = value;
  const hasMedia = attachment !== undefined || voice !== undefined;
  return (
    isOneOf(mode, MODES) &&
    isTextWithin(title, 1, TITLE_LIMIT) &&
    title.trim() !== '' &&
    isTextWithin(text, 0, TEXT_LIMIT) &&
    (text.trim() !== '' || hasMedia) &&
    (attachment === undefined || voice === undefined)
  );
}

function parseRecording(value: unknown): VoiceMetadata {
  try {
    return parseVoiceMetadata(value);
  } catch {
    throw new Error('Повреждённое голосовое в конверте.');
  }
}

const isRoom = (value: unknown): value is string => isHex(value, 64);
const isDevice = (value: unknown): value is string => isHex(value, 32);
const isSecureFailure = (value: unknown): value is SecureFailure => isOneOf(value, SECURE_FAILURES);
