import { giveWay } from '@/basics/pause';
import { areDistinct, isIntegerWithin, isRecord, type UnknownRecord } from '@/basics/record-checks';
import { compareGroupMessages, parseGroupMessages } from '@/model/messages/groups/group-messages';
import {
  GROUP_DELETION_MARKER_LIMIT,
  type GroupSecureLifecycle,
  groupId,
  groupKey,
  parseGroupSecureLifecycle,
} from '@/model/messages/groups/group-record';
import type { GroupWire } from '@/model/messages/groups/group-wire';
import { changedMessages } from '@/model/messages/local/chat-history';
import type { GroupMessage, MessageRef } from '@/model/messages/message-records';
import type { LegacyGroupWire, SecureGroupControl } from '../sending/wire-records';

/** A receipt, reaction or deletion on its way out. */
export type GroupControl = SecureGroupControl | GroupWire | LegacyGroupWire;

/** A message as the server names it: by its author and wire id. */
export type GroupWireReference = { sender: string; id: string };

export function wireReferenceKey({ sender, id }: GroupWireReference): string {
  return `${sender}:${id}`;
}

/** The server's word that a message was deleted there. With `deleteLocal` the copy on this device goes, too. */
export type GroupDeletionMarker = GroupWireReference & {
  seq: number;
  scope: 'me' | 'all';
  deleteLocal: boolean;
  createdAt: number;
};

/** A receipt, reaction or deletion that came in, kept for messages that come later. */
export type GroupArchiveControl = {
  seq: number;
  expiresAt: number;
  id: string;
  from: string;
  time: number;
  type: 'receipt' | 'reaction' | 'delete';
  data: UnknownRecord;
  secure?: true;
};

/** How far the server's history was read, and what it hides. */
export type GroupHistoryCursor = {
  initialized: boolean;
  /** The highest and the lowest row seen; 0 for none. */
  after: number;
  before: number;
  hasOlder: boolean;
  /** There was nothing yet when it was read first: all of it is to be here, also what the user has written on another device. */
  isWhole?: true;
  visibilityRevision: number;
  /** Rows up to this one are hidden. */
  cutoff: number;
  hiddenIds: readonly GroupWireReference[];
};

/**
 * `isSent`: the server knew the message when it was deleted here, and heard then for whom. `isForAll`: it wasn't known to have
 * the message, which its author wanted nobody to keep.
 */
export type Leftover = MessageRef & { isSent?: true; isForAll?: true };

/**
 * All that the device keeps of one membership in a group, stored as one value. Lists and messages in it are always replaced,
 * never changed in place: what is still the same object is neither checked nor put into words again.
 */
export type GroupHistoryRecord = {
  messages: readonly GroupMessage[];
  /** At most 2000. */
  controls: readonly GroupControl[];
  muted: boolean;
  /** Messages that were refused, the last 100. */
  rejected?: readonly (GroupWireReference & { time: number })[];
  archiveControls?: readonly GroupArchiveControl[];
  secureLifecycle?: GroupSecureLifecycle;
  /** Messages whose files the user removed from this device. */
  localMediaRemoved?: readonly MessageRef[];
  /** Deleted messages of which files or sealed parts may still lie on the device. */
  leftovers?: readonly Leftover[];
  /** Messages that the user cleared from a secure chat. */
  secureHidden?: readonly GroupWireReference[];
  deletionCursor?: number;
  deletions?: readonly GroupDeletionMarker[];
  history?: GroupHistoryCursor;
  /** Own messages that the server has, and whose wires may still lie here. */
  sentOutbox?: readonly string[];
  /** The membership is over, and this record is never read again. */
  retired?: true;
};

export const MOST_CONTROLS = 2000;
/** The screen must not stand still for a long history. */
const MESSAGES_AT_ONCE = 500;

export function empty(): GroupHistoryRecord {
  return { messages: [], controls: [], muted: false };
}

export function defaultCursor(): GroupHistoryCursor {
  return {
    initialized: false,
    after: 0,
    before: 0,
    hasOlder: false,
    visibilityRevision: 0,
    cutoff: 0,
    hiddenIds: [],
  };
}

const DAMAGED = 'История общего чата повреждена.';
export const NOT_A_MEMBER = 'Вы больше не участвуете в этом общем чате.';

/** The record of an opened text. A single damaged message fails the whole. */
export async function parseHistoryRecord(value: unknown, ownKey: string): Promise<GroupHistoryRecord> {
  if (!isRecord(value)) throw new Error(DAMAGED);
  if (value.retired) throw new Error(NOT_A_MEMBER);
  const stored = value as GroupHistoryRecord;
  checkLists(stored);
  const { secureLifecycle } = stored;
  const messages: GroupMessage[] = [];
  for (let at = 0; at < stored.messages.length; at += MESSAGES_AT_ONCE) {
    if (at) await giveWay();
    messages.push(...parseGroupMessages(stored.messages.slice(at, at + MESSAGES_AT_ONCE), ownKey));
  }
  return {
    ...stored,
    messages: messages.sort(compareGroupMessages),
    muted: Boolean(stored.muted),
    rejected: stored.rejected ?? [],
    archiveControls: stored.archiveControls ?? [],
    ...(secureLifecycle && { secureLifecycle: parseGroupSecureLifecycle(secureLifecycle) }),
  };
}

/** Fails for a record that could not be read again. What stayed as it was in `before` isn't looked at. */
export function checkChanges(before: GroupHistoryRecord, next: GroupHistoryRecord, ownKey: string): void {
  if (next.controls.length > MOST_CONTROLS) throw new Error('Очередь подтверждений общего чата заполнена.');
  checkLists(next, before);
  parseGroupMessages(changedMessages(before.messages, next.messages), ownKey);
}

const listChecks = {
  controls: (list: unknown) => Array.isArray(list) && list.length <= MOST_CONTROLS,
  localMediaRemoved: (list: unknown) => list === undefined || isReferenceList(list, 'author'),
  leftovers: (list: unknown) => list === undefined || isReferenceList(list, 'author'),
  sentOutbox: (list: unknown) => list === undefined || (Array.isArray(list) && list.every(groupId)),
  secureHidden: (list: unknown) =>
    list === undefined || (isReferenceList(list, 'sender') && list.length <= GROUP_DELETION_MARKER_LIMIT),
  deletionCursor: (cursor: unknown) => cursor === undefined || isIntegerWithin(cursor, 0),
  deletions: (list: unknown) => list === undefined || (Array.isArray(list) && list.every(isDeletionMarker)),
};

function checkLists(record: GroupHistoryRecord, known?: GroupHistoryRecord): void {
  for (const [name, isSound] of Object.entries(listChecks) as [keyof typeof listChecks, (list: unknown) => boolean][]) {
    if ((!known || known[name] !== record[name]) && !isSound(record[name])) throw new Error(DAMAGED);
  }
}

function isReferenceList(list: unknown, person: 'author' | 'sender'): list is unknown[] {
  if (!Array.isArray(list)) return false;
  const isSound = list.every(entry => isRecord(entry) && groupKey(entry[person]) && groupId(entry.id));
  return isSound && areDistinct(list.map(entry => `${entry[person]}:${entry.id}`));
}

export function isDeletionMarker(value: unknown): value is GroupDeletionMarker {
  return (
    isRecord(value) &&
    isIntegerWithin(value.seq, 1) &&
    groupKey(value.sender) &&
    groupId(value.id) &&
    (value.scope === 'me' || value.scope === 'all') &&
    typeof value.deleteLocal === 'boolean' &&
    Number.isFinite(value.createdAt)
  );
}
