import { MESSAGE_STATUSES, type MessageStatus } from '@/core/formats/message-status';
import { createHistoryLists, sameRecord } from '../history-lists';
import type { GroupMessage, MessageRef } from '../message-records';
import { newerReaction } from '../reactions';
import { compareGroupMessages, deleteGroupMessage } from './group-messages';

const histories = createHistoryLists<GroupMessage>(message => message.author, compareGroupMessages);

/**
 * Merges new copies into a group history: whatever the order in which messages, receipts, reactions and deletions
 * arrive, the devices of the group come to the same. Lists and messages that come out are not to be changed;
 * `current` comes back itself when it already says it all.
 */
export function mergeGroupMessages(
  current: readonly GroupMessage[],
  incoming: readonly GroupMessage[],
): readonly GroupMessage[] {
  return histories.merge([current, incoming], (message, kept) => {
    if (!kept) return message;
    const next = mergeCopies(kept, message);
    return sameRecord(kept, next) ? kept : next;
  });
}

/** The copy that a list holds which came out of a merge. */
export function findGroupMessage(messages: readonly GroupMessage[], ref: MessageRef): GroupMessage | undefined {
  return histories.find(messages, ref as GroupMessage);
}

function mergeCopies(kept: GroupMessage, later: GroupMessage): GroupMessage {
  // No unprotected copy deletes a secure message, or confirms one that could not be sent.
  if (isSecure(kept) && !isSecure(later) && (later.deleted || kept.secureFailure)) return kept;
  if (kept.secureFailure && !later.deleted && later.status !== 'pending') {
    throw new Error('Противоречивое подтверждение доставки.');
  }
  if (later.secureFailure && kept.status !== 'pending' && !kept.deleted) return kept;
  if (kept.secureFailure && later.secureFailure && kept.secureFailure !== later.secureFailure) {
    throw new Error('Статус неотправленного сообщения изменился.');
  }
  const merged = mergeContents(kept, later);
  merged.status = furtherStatus(kept.status, later.status);
  put(merged, 'groupReactions', mergeReactions(kept.groupReactions, later.groupReactions));
  put(merged, 'deliveredTo', union(kept.deliveredTo, later.deliveredTo));
  put(merged, 'readBy', union(kept.readBy, later.readBy));
  put(merged, 'readAt', latest(kept.readAt, later.readAt));
  put(merged, 'localSeenAt', latest(kept.localSeenAt, later.localSeenAt));
  for (const mark of ['readReceiptSent', 'serverDeleted', 'serverReadSent'] as const) {
    if (kept[mark] || later[mark]) merged[mark] = true;
  }
  // Whichever copy says so: the file is on this device already.
  const isSameFile = kept.attachment?.digest === later.attachment?.digest;
  if (isSameFile && (isFileHere(kept) || isFileHere(later) || !merged.attachment?.delivery))
    delete merged.mediaDownload;
  const tombstones = [kept, later].filter(copy => copy.deleted);
  return tombstones.length ? deleteGroupMessage(merged, tombstones) : merged;
}

/** A copy without `delivery` says nothing: nobody waited for its file. */
function isFileHere({ attachment, mediaDownload }: GroupMessage): boolean {
  return attachment?.delivery !== undefined && !mediaDownload;
}

/**
 * Nothing of an unprotected copy may pass for a part of the secure message. And of what an author sends a second time under
 * the same id nothing counts: others have read the first.
 */
function mergeContents(kept: GroupMessage, later: GroupMessage): GroupMessage {
  if (isSecure(kept) !== isSecure(later)) return { ...(isSecure(kept) ? kept : later) };
  if (isSentAgain(kept, later)) return { ...kept };
  return isSentAgain(later, kept) ? { ...later } : { ...kept, ...later };
}

/** Whether the server has got `second` as another message than `first`, and after it. */
export function isSentAgain(
  { remote: first }: Pick<GroupMessage, 'remote'>,
  { remote: second }: Pick<GroupMessage, 'remote'>,
): boolean {
  return first !== undefined && second !== undefined && first.wireId !== second.wireId && first.seq < second.seq;
}

function isSecure(message: GroupMessage): boolean {
  return Boolean(message.secure || message.secureCheckpoint);
}

function furtherStatus(kept: MessageStatus, later: MessageStatus): MessageStatus {
  return MESSAGE_STATUSES.indexOf(kept) > MESSAGE_STATUSES.indexOf(later) ? kept : later;
}

function mergeReactions(
  kept: GroupMessage['groupReactions'],
  later: GroupMessage['groupReactions'],
): GroupMessage['groupReactions'] {
  if (!kept || !later) return kept ?? later;
  const merged = { ...kept };
  for (const [member, reaction] of Object.entries(later)) merged[member] = newerReaction(kept[member], reaction);
  return merged;
}

function union(kept: string[] | undefined, later: string[] | undefined): string[] | undefined {
  return kept && later ? [...new Set([...kept, ...later])] : (kept ?? later);
}

function latest(kept: number | undefined, later: number | undefined): number | undefined {
  return kept === undefined || later === undefined ? (kept ?? later) : Math.max(kept, later);
}

/** Sets a member, and leaves no member behind that is absent in both copies. */
function put<Key extends keyof GroupMessage>(message: GroupMessage, key: Key, value: GroupMessage[Key]): void {
  if (value === undefined) delete message[key];
  else message[key] = value;
}
