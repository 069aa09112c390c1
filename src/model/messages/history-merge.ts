import { isHex, isOneOf, isRecord, isTextWithin, type UnknownRecord } from '@/basics/record-checks';
import { compareTexts } from '@/basics/text-order';
import { parseAttachment } from '@/core/formats/attachment';
import { MESSAGE_TEXT_LIMIT } from '@/core/formats/message-limits';
import { MESSAGE_STATUSES } from '@/core/formats/message-status';
import { parseMediaDownload } from '@/core/formats/progressive-preview';
import { parseSecureChatCheckpoint } from '@/core/formats/secure-checkpoint';
import { parseSecureMedia } from '@/core/formats/secure-media';
import { createHistoryLists, sameRecord } from './history-lists';
import { parsePendingLocation, parseSharedLocation } from './live-location';
import { parseMessageOptions } from './message-options';
import { type ChatMessage, type HistoryRef, type MessageOptions, SECURE_FAILURES } from './message-records';
import { parseReactions } from './reactions';
import { parseMediaV2History } from './streaming-video-card';
import { messageTombstone } from './tombstones';

const DAMAGED = 'История повреждена; она не была перезаписана.';
// Markers were held against the clock when they came. A device whose clock went back must still read its histories.
const STORED = Number.POSITIVE_INFINITY;

/** The order of a personal history: the oldest message first. */
export function compareChatMessages(one: ChatMessage, other: ChatMessage): number {
  return one.time - other.time || compareTexts(one.id, other.id) || compareTexts(one.from, other.from);
}

const histories = createHistoryLists<ChatMessage>(message => message.from, compareChatMessages);
/** Messages that came out of a merge: they are sound and normal, and need no second look. */
const checked = new WeakSet<object>();

/**
 * Merges several copies of one personal history, later lists over earlier ones, and checks every message on the way.
 * A later copy holds as it is, its status included, except that nothing deleted, final or failed is undone.
 * All or nothing: after a failure the caller must not write. Lists and messages that come out are not to be changed;
 * the first list comes back itself when it already says it all.
 */
export function mergeHistories(earlier: readonly unknown[], latest: unknown): readonly ChatMessage[] {
  const lists = checkedLists([...earlier, latest]);
  return histories.merge(lists, (message, kept) => {
    const known = checked.has(message);
    if (known && !kept) return message;
    const copy = known ? message : parseStoredMessage(message);
    const next = kept ? mergeCopies(kept, copy) : copy.deleted ? messageTombstone(copy) : copy;
    if (kept && sameRecord(kept, next)) return kept;
    checked.add(next);
    return next;
  });
}

/** The copy of a message that a history has which came out of a merge, and which nobody changes any more. */
export function findMessage(history: readonly ChatMessage[], message: HistoryRef): ChatMessage | undefined {
  return histories.find(history, message as ChatMessage);
}

function checkedLists(lists: readonly unknown[]): (readonly ChatMessage[])[] {
  let known: readonly unknown[] = [];
  return lists.map(list => {
    if (!Array.isArray(list)) throw new Error(DAMAGED);
    if (histories.remembers(list)) {
      known = list;
      return list;
    }
    // Bare, for `every` takes five times as long.
    for (let place = 0; place < list.length; place++) {
      const message: unknown = list[place];
      if (place < known.length && message === known[place]) continue;
      if (!checked.has(message as object) && !isMessage(message)) throw new Error(DAMAGED);
    }
    return list;
  });
}

function isMessage(value: unknown): value is ChatMessage {
  return (
    isRecord(value) &&
    isHex(value.id, 32) &&
    isTextWithin(value.text, 0, MESSAGE_TEXT_LIMIT) &&
    (value.from === 'me' || value.from === 'peer') &&
    isOneOf(value.status, MESSAGE_STATUSES) &&
    Number.isFinite(value.time) &&
    isMoment(value.receivedAt) &&
    isMoment(value.readAt) &&
    isFlag(value.readReceiptSent) &&
    isFlag(value.deleted)
  );
}

function isMoment(value: unknown): boolean {
  return value === undefined || (Number.isFinite(value) && (value as number) > 0);
}

function isFlag(value: unknown): boolean {
  return value === undefined || typeof value === 'boolean';
}

/** What `isMessage` has checked. Most messages have nothing else. */
const PLAIN_MEMBERS: ReadonlySet<string> = new Set<keyof ChatMessage>([
  'id',
  'from',
  'text',
  'status',
  'time',
  'receivedAt',
  'readAt',
  'readReceiptSent',
]);

function isPlain(message: ChatMessage): boolean {
  for (const member in message) if (!PLAIN_MEMBERS.has(member)) return false;
  return true;
}

/** Checks the parts of a message and puts their fresh copies in place. Members that are unknown here stay. */
function parseStoredMessage(message: ChatMessage): ChatMessage {
  if (isPlain(message)) return message;
  const stored: UnknownRecord = message;
  const copy: ChatMessage = { ...message, ...parseStoredOptions(stored) };
  if (stored.attachment !== undefined) copy.attachment = parseAttachment(stored.attachment);
  if (stored.mediaV2 !== undefined) {
    copy.mediaV2 = parseMediaV2History(stored.mediaV2, stored.attachment);
    if (copy.statusStory || copy.profileCover) throw new Error('Неверное потоковое вложение.');
  }
  parseMediaDownload(stored.mediaDownload);
  if (copy.mediaDownload && !copy.attachment?.delivery && !copy.secureMedia) {
    throw new Error('Неверное состояние загрузки вложения.');
  }
  checkVideoMarks(copy);
  checkSecureParts(copy);
  if (stored.locationInitial !== undefined) {
    copy.locationInitial = parseSharedLocation(stored.locationInitial, STORED);
  }
  if (stored.locationPending !== undefined) {
    copy.locationPending = parsePendingLocation(stored.locationPending, STORED);
  }
  if (stored.reactions !== undefined) copy.reactions = parseReactions(stored.reactions);
  return copy;
}

function parseStoredOptions(message: UnknownRecord): MessageOptions {
  try {
    return parseMessageOptions(message, undefined, STORED);
  } catch {
    throw new Error(DAMAGED);
  }
}

/** The three ways in which a streaming video can have stopped short. */
function checkVideoMarks(message: ChatMessage): void {
  const { mediaV2NativeOnly, mediaV2Unavailable, mediaV2SendCancelled, mediaV2 } = message;
  const stopped = message.attachment?.kind === 'video' && message.mediaDownload === 'failed';
  const isOpen = mediaV2?.state === 'open';
  if (mediaV2NativeOnly !== undefined && !(mediaV2NativeOnly === true && stopped && mediaV2?.state !== 'final')) {
    throw new Error('Неверное состояние недоступного потокового видео.');
  }
  if (
    mediaV2Unavailable !== undefined &&
    !(mediaV2Unavailable === true && stopped && isOpen && message.from === 'peer')
  ) {
    throw new Error('Неверное состояние отменённого потокового видео.');
  }
  if (
    mediaV2SendCancelled !== undefined &&
    !(mediaV2SendCancelled === true && stopped && isOpen && message.from === 'me' && message.status === 'pending')
  ) {
    throw new Error('Неверное состояние неотправленного потокового видео.');
  }
}

function checkSecureParts(message: ChatMessage): void {
  const { secureRoom, secureSender, secureCheckpoint, secureMedia, securePending, secureFailure, attachment } = message;
  if (secureCheckpoint !== undefined) message.secureCheckpoint = parseSecureChatCheckpoint(secureCheckpoint);
  if (secureRoom !== undefined && !(isHex(secureRoom, 64) && isHex(secureSender, 32))) {
    throw new Error('Повреждён источник защищённого сообщения.');
  }
  if (secureMedia !== undefined) {
    const media = parseSecureMedia(secureMedia);
    if (media.id !== message.id || media.bytes !== attachment?.bytes || media.digest !== attachment.digest) {
      throw new Error('Повреждены данные защищённого сообщения.');
    }
    message.secureMedia = media;
  }
  if (!isFlag(securePending)) throw new Error('Повреждены данные защищённого сообщения.');
  if (
    secureFailure !== undefined &&
    !(isOneOf(secureFailure, SECURE_FAILURES) && message.from === 'me' && secureRoom && message.status === 'pending')
  ) {
    throw new Error('Повреждён статус неотправленного сообщения.');
  }
}

/** What holds of two sound copies of one message. Gives back `kept` where the later copy knows less. */
function mergeCopies(kept: ChatMessage, later: ChatMessage): ChatMessage {
  if (later.deleted) return messageTombstone(later, kept);
  const copy = { ...later };
  if (kept.from === 'peer' && kept.attachment?.delivery && !kept.mediaDownload) {
    // The media is on this device already.
    if (copy.mediaDownload && copy.attachment?.digest === kept.attachment.digest) {
      delete copy.mediaDownload;
      delete copy.mediaV2NativeOnly;
      delete copy.mediaV2Unavailable;
    }
  }
  if (kept.mediaV2 && copy.mediaV2) {
    const [known, video] = [kept.mediaV2, copy.mediaV2];
    if (
      known.sourceBytes !== video.sourceBytes ||
      known.durationMs !== video.durationMs ||
      known.segmentDurationMs !== video.segmentDurationMs
    ) {
      throw new Error('Описание потокового видео изменилось.');
    }
    if (known.state === 'final' && video.state === 'open') return kept;
  }
  if (kept.mediaV2SendCancelled) {
    if (copy.mediaV2?.state !== 'open' || copy.status !== 'pending') {
      throw new Error('Противоречивое подтверждение отменённого видео.');
    }
    copy.mediaV2SendCancelled = true;
    copy.mediaDownload = 'failed';
  }
  if (kept.secureRoom && !copy.secureRoom) return kept;
  if (kept.secureFailure) {
    if (copy.status !== 'pending') throw new Error('Противоречивое подтверждение доставки.');
    if (copy.secureFailure && copy.secureFailure !== kept.secureFailure) {
      throw new Error('Статус неотправленного сообщения изменился.');
    }
    copy.secureFailure = kept.secureFailure;
    copy.securePending = true;
  }
  if (copy.secureFailure && kept.status !== 'pending' && !kept.deleted) return kept;
  return kept.deleted ? kept : copy;
}
