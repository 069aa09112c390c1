/*
 * Defines the packets that make up a challenge and decides whether a chat message holds one. A
 * packet is valid when it has exactly the members that `memberNames` lists for its kind and each
 * passes its check in `memberChecks`. `challengeMessage` goes from the message to its text, then
 * to the packet, and last compares the packet with the attachment. All this judges one packet by
 * itself; whether the steps of a thread fit together has to be worked out from the thread.
 */
import { isExactRecord, isHex, isIntegerWithin, isRecord, type UnknownRecord } from '@/basics/record-checks';
import { compareTexts } from '@/basics/text-order';
import { parseAttachment } from '@/core/formats/attachment';
import type { AnyMessage, MessageRef } from '../../messages/message-records';
import { messageKey, rememberPackets } from '../chat-steps';
import {
  carriesPacket,
  createPacketText,
  type DeletionReply,
  entryRef,
  isCleanText,
  isMessageRef,
  isPersonKey,
  packetDeletionReply,
  refKey,
} from '../packet-text';
import { challengeWords } from './packet.words';

/**
 * These limits decide what counts as a packet, so a client with a lower limit doesn't recognise
 * one with a longer text.
 */
export const CHALLENGE_TITLE_LIMIT = 120;
export const CHALLENGE_DESCRIPTION_LIMIT = 700;
export const CHALLENGE_COMMENT_LIMIT = 500;
/** People in one roster step. Only the last step of a roster holds fewer. */
export const CHALLENGE_ROSTER_CHUNK = 40;
/** Answers in one snapshot step. Only the last step of a snapshot holds fewer. */
export const CHALLENGE_SNAPSHOT_CHUNK = 25;
const CREDIT_AUTHOR_LIMIT = 80;

/** `free`: everybody answers when they like. `ordered`: one after another, as the roster says. */
export type ChallengeMode = 'free' | 'ordered';
/** The challenge that inspired this one. */
export type ChallengeSource = { authorName: string; title: string };

export type ChallengeStart = {
  v: 1;
  kind: 'start';
  groupId: string;
  title: string;
  description: string;
  mode: ChallengeMode;
  participantCount: number;
  comment: string;
  source: ChallengeSource | null;
};
/**
 * The roster is a chain: the first piece has index 0 and no `previous`, each later one names the
 * piece before it. 90 people take three pieces of 40, 40 and 10, with the indexes 0, 1 and 2.
 */
export type ChallengeRoster = {
  v: 1;
  kind: 'roster';
  root: MessageRef;
  previous: MessageRef | null;
  index: number;
  members: string[];
};
export type ChallengeExample = { v: 1; kind: 'example'; root: MessageRef; comment: string };
export type ChallengeLaunch = {
  v: 1;
  kind: 'launch';
  root: MessageRef;
  /** The last roster step. */
  roster: MessageRef;
  example: MessageRef | null;
};
export type ChallengeEntry = {
  v: 1;
  kind: 'entry';
  root: MessageRef;
  launch: MessageRef;
  /** The answer before this one; only in an ordered challenge. */
  previous: MessageRef | null;
  comment: string;
};
/**
 * Chained like the roster, with references to answers in place of people. The list begins with the
 * start itself, which stands for the owner's answer.
 */
export type ChallengeSnapshot = {
  v: 1;
  kind: 'snapshot';
  root: MessageRef;
  launch: MessageRef;
  previous: MessageRef | null;
  index: number;
  entries: MessageRef[];
};
export type ChallengeFinish = {
  v: 1;
  kind: 'finish';
  root: MessageRef;
  launch: MessageRef;
  /** The last snapshot step. */
  snapshot: MessageRef;
  /**
   * The number of contributions, the start among them.
   */
  total: number;
};
export type ChallengePacket =
  | ChallengeStart
  | ChallengeRoster
  | ChallengeExample
  | ChallengeLaunch
  | ChallengeEntry
  | ChallengeSnapshot
  | ChallengeFinish;

const { encode, parse } = createPacketText<ChallengePacket>({
  tag: 'CHALLENGE',
  // As it came: a packet is written again with its members in the order of its writer.
  normalize: value => (isChallengePacket(value) ? value : null),
  head: packetHead,
  invalid: 'Invalid challenge',
  tooLong: 'Challenge packet too long',
});
export const encodeChallenge = encode;
export const parseChallenge = parse;
const readPacket = rememberPackets(parse);

/**
 * Typed by kind, so a new kind of packet doesn't compile until its members are listed here. A
 * packet with one member more or less is refused.
 */
const memberNames: Record<ChallengePacket['kind'], readonly string[]> = {
  start: ['v', 'kind', 'groupId', 'title', 'description', 'mode', 'participantCount', 'comment', 'source'],
  roster: ['v', 'kind', 'root', 'previous', 'index', 'members'],
  example: ['v', 'kind', 'root', 'comment'],
  launch: ['v', 'kind', 'root', 'roster', 'example'],
  entry: ['v', 'kind', 'root', 'launch', 'previous', 'comment'],
  snapshot: ['v', 'kind', 'root', 'launch', 'previous', 'index', 'entries'],
  finish: ['v', 'kind', 'root', 'launch', 'snapshot', 'total'],
};

/**
 * One check serves a member in every kind that has it, so changing `comment` or `previous` here
 * changes several packets at once. The index signature hides a forgotten name from the compiler:
 * it would throw only when such a packet is checked.
 */
const memberChecks: { [member: string]: (value: unknown) => boolean } = {
  v: value => value === 1,
  // `isChallengePacket` has looked the kind up before it comes to the members.
  kind: () => true,
  groupId: value => isHex(value, 32),
  title: value => isText(value, 1, CHALLENGE_TITLE_LIMIT),
  description: value => isText(value, 1, CHALLENGE_DESCRIPTION_LIMIT),
  mode: value => value === 'free' || value === 'ordered',
  // The owner and at least one other.
  participantCount: value => isIntegerWithin(value, 2),
  comment: value => isText(value, 0, CHALLENGE_COMMENT_LIMIT),
  source: value => value === null || isSource(value),
  root: isMessageRef,
  launch: isMessageRef,
  roster: isMessageRef,
  snapshot: isMessageRef,
  previous: isMessageRefOrNull,
  example: isMessageRefOrNull,
  index: value => isIntegerWithin(value, 0),
  total: value => isIntegerWithin(value, 1),
  members: value => isDistinctList(value, CHALLENGE_ROSTER_CHUNK, isPersonKey, key => key),
  entries: value => isDistinctList(value, CHALLENGE_SNAPSHOT_CHUNK, isMessageRef, refKey),
};

function isChallengePacket(value: unknown): value is ChallengePacket & UnknownRecord {
  // `hasOwn` keeps out kinds such as "toString", which a plain lookup would find on the prototype.
  if (!isRecord(value) || typeof value.kind !== 'string' || !Object.hasOwn(memberNames, value.kind)) return false;
  const names = memberNames[value.kind as ChallengePacket['kind']];
  return isExactRecord(value, names) && names.every(name => memberChecks[name]!(value[name]));
}

function isText(value: unknown, shortest: number, longest: number): boolean {
  return isCleanText(value, shortest, longest, 'tab-lf');
}

function isSource(value: unknown): boolean {
  return (
    isExactRecord(value, ['authorName', 'title']) &&
    isText(value.authorName, 1, CREDIT_AUTHOR_LIMIT) &&
    isText(value.title, 1, CHALLENGE_TITLE_LIMIT)
  );
}

function isMessageRefOrNull(value: unknown): boolean {
  return value === null || isMessageRef(value);
}

/**
 * Holds for a list of 1 to `longest` valid items without a repeat. Two equal keys make a set of
 * size 1 against a length of 2, and the list fails. Items are checked before `keyOf` sees them.
 * That a piece which isn't the last must be full can't be told here, as one piece doesn't know of
 * the next.
 */
function isDistinctList<Item>(
  value: unknown,
  longest: number,
  isItem: (item: unknown) => item is Item,
  keyOf: (item: Item) => string,
): boolean {
  return (
    Array.isArray(value) &&
    value.length >= 1 &&
    value.length <= longest &&
    value.every(isItem) &&
    new Set(value.map(keyOf)).size === value.length
  );
}

/**
 * The readable text for a packet. The comment of an example isn't part of it, unlike that of a
 * start or an entry.
 */
function packetHead(packet: ChallengePacket): string {
  switch (packet.kind) {
    case 'start':
      return `${challengeWords.start}\n${packet.title}\n${packet.description}${onOwnLine(packet.comment)}`;
    case 'entry':
      return challengeWords.entry + onOwnLine(packet.comment);
    case 'roster':
    case 'snapshot':
      return challengeWords.setup;
    default:
      return challengeWords[packet.kind];
  }
}

/**
 * An empty text stays empty, so no blank line is left at the end; "Go" becomes a line break and
 * "Go".
 */
function onOwnLine(text: string): string {
  return text && `\n${text}`;
}

/** The step that a message is: start, example and answers ride on a photo or video, the others on none. */
export function challengeMessage(message: AnyMessage): ChallengePacket | null {
  if (!carriesPacket(message, true)) return null;
  const { attachment, text } = message;
  // An empty caption counts as none, and the text of the message is read instead.
  const packet = readPacket(message, attachment?.caption || text);
  if (!packet) return null;
  // The carrier must match in both directions: a launch with a photo is no step, and neither is an
  // answer without one.
  return (ridesOnMedium(packet) ? isPhotoOrVideo(attachment) : !attachment) ? packet : null;
}

/** Whether the step is said with a photo or a video. */
export function ridesOnMedium({ kind }: ChallengePacket): boolean {
  return kind === 'start' || kind === 'example' || kind === 'entry';
}

/**
 * False also for an attachment that `parseAttachment` throws on, so a malformed one makes the
 * message no step and doesn't break the reading of a chat.
 */
function isPhotoOrVideo(attachment: unknown): boolean {
  try {
    return parseAttachment(attachment).kind !== 'file';
  } catch {
    return false;
  }
}

export function challengeDeletionReply(message: AnyMessage): DeletionReply | undefined {
  return packetDeletionReply(message, challengeWords.deleted, () => {
    const packet = challengeMessage(message);
    // A start has no root to point to, so it gives null, as does a message that is no step.
    return packet && packet.kind !== 'start' ? { root: packet.root, quoted: packet.root } : null;
  });
}

export const challengeKey = messageKey;
export const challengeRef = entryRef;

/** Whether both say the same, in whatever order their members stand. */
export function sameChallengePacket(one: ChallengePacket, other: ChallengePacket): boolean {
  return sortedJson(one) === sortedJson(other);
}

/**
 * The replacer runs at every depth, so references inside a packet are sorted too. Arrays keep
 * their order: the same members in another order make a different roster.
 */
function sortedJson(packet: ChallengePacket): string {
  return JSON.stringify(packet, (_name, value: unknown) =>
    isRecord(value) ? Object.fromEntries(Object.entries(value).sort(([a], [b]) => compareTexts(a, b))) : value,
  );
}
