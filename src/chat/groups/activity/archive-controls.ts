import { findGroupMessage, mergeGroupMessages } from '@/model/messages/groups/group-merge';
import { deleteGroupMessage } from '@/model/messages/groups/group-messages';
import { type GroupMessage, groupMessageKey, type MessageRef } from '@/model/messages/message-records';
import { isReaction, newerReaction, type StoredReaction } from '@/model/messages/reactions';
import type { GroupArchiveControl } from '../conversation/history-record';

/** Of one other member: all that wait are looked at with each change, and may be about messages that never were. */
const MOST_WAITING = 100;

/** What somebody says of a message that they have got. */
export type Receipt = { from: string; time: number; isRead: boolean; previewIds?: unknown };

/**
 * What receipts, reactions and deletions make of the messages. `messages` is a list that came out of a merge, and comes back
 * itself when they change nothing.
 */
export function applyArchiveControls(
  messages: readonly GroupMessage[],
  controls: readonly GroupArchiveControl[],
  ownKey: string,
): readonly GroupMessage[] {
  const changed = new Map<string, GroupMessage>();
  for (const control of controls) {
    for (const target of targetsOf(control)) {
      const key = groupMessageKey(target);
      const before = changed.get(key) ?? findGroupMessage(messages, target);
      if (!before || (before.deleted && !changed.has(key))) continue;
      const after = applyControl(before, control, ownKey);
      if (after !== before) changed.set(key, after);
    }
  }
  return changed.size ? mergeGroupMessages(messages, [...changed.values()]) : messages;
}

/**
 * The controls that may still have something to do: some of their messages aren't here yet. With older pages of the history
 * those come first whose controls are the oldest. Who has read an own secure message, and when, stays known: no server could
 * tell.
 */
export function unfinishedControls(
  controls: readonly GroupArchiveControl[],
  messages: readonly GroupMessage[],
  ownKey: string,
): readonly GroupArchiveControl[] {
  const waiting = new Map<string, number>();
  const left = controls.filter(control => {
    const { secure, type, from, data } = control;
    if (secure && type === 'receipt' && data.stage === 'read' && data.targetAuthor === ownKey) return true;
    if (targetsOf(control).every(target => findGroupMessage(messages, target))) return false;
    // On a new phone all that was read on the old one waits for its messages.
    if (from === ownKey) return true;
    const place = waiting.get(from) ?? 0;
    waiting.set(from, place + 1);
    return place < MOST_WAITING;
  });
  return left.length === controls.length ? controls : left;
}

function targetsOf({ type, from, data }: GroupArchiveControl): MessageRef[] {
  const { targetAuthor: author, targetId, ids } = data;
  if (typeof author !== 'string' || (type === 'delete' && from !== author)) return [];
  const named: readonly unknown[] = type === 'reaction' ? [targetId] : Array.isArray(ids) ? ids : [];
  return [...new Set(named)].flatMap(id => (typeof id === 'string' ? { author, id } : []));
}

function applyControl(message: GroupMessage, control: GroupArchiveControl, ownKey: string): GroupMessage {
  const { type, from, id, time, data, secure } = control;
  if (message.secure && !secure) return message;
  if (type === 'delete') return message.deleted ? message : deleteGroupMessage(message);
  if (type === 'reaction') {
    return isReaction(data.emoji) ? withReaction(message, from, { emoji: data.emoji, time, id }) : message;
  }
  const receipt = { from, time, isRead: data.stage === 'read', previewIds: data.previewIds };
  if (message.from === 'me') return withReceipt(message, receipt);
  return from === ownKey ? withOwnReceipt(message, receipt) : message;
}

export function withReaction(message: GroupMessage, member: string, reaction: StoredReaction): GroupMessage {
  const held = message.groupReactions?.[member];
  if (newerReaction(held, reaction) === held) return message;
  return { ...message, groupReactions: { ...message.groupReactions, [member]: reaction } };
}

/** What a member's receipt makes of an own message. */
export function withReceipt(message: GroupMessage, receipt: Receipt): GroupMessage {
  const { from, isRead, time } = receipt;
  const { recipients, deliveredTo = [], readBy = [], readAt, status, secureFailure } = message;
  const { remote, secure, secureCheckpoint } = message;
  // A message that can't have arrived is confirmed by nobody.
  if (secureFailure || (recipients?.length && !recipients.includes(from))) return message;
  const delivered = isOfPreview(message, receipt) || deliveredTo.includes(from) ? deliveredTo : [...deliveredTo, from];
  const read = !isRead || readBy.includes(from) ? readBy : [...readBy, from];
  // One whose sending the server hasn't confirmed goes on being sent: nobody knows its place there yet.
  const isSent = status !== 'pending' || remote || secure || secureCheckpoint;
  const isDelivered = status !== 'delivered' && isSent && recipients?.every(member => delivered.includes(member));
  const isReadByAll =
    readAt === undefined && isRead && recipients?.length && recipients.every(one => read.includes(one));
  if (delivered === deliveredTo && read === readBy && !isDelivered && !isReadByAll) return message;
  return {
    ...message,
    ...(delivered !== deliveredTo && { deliveredTo: delivered }),
    ...(read !== readBy && { readBy: read }),
    ...(isDelivered && { status: 'delivered' }),
    ...(isReadByAll && { readAt: time }),
  };
}

/** The own receipt, from whichever own device, about a message of somebody else. */
function withOwnReceipt(message: GroupMessage, receipt: Receipt): GroupMessage {
  const { isRead, time } = receipt;
  const isNews = !isOfPreview(message, receipt) && !message.deliveryReceiptSent;
  const isFirstRead = isRead && !(message.readAt && message.readReceiptSent);
  if (!isNews && !isFirstRead) return message;
  return {
    ...message,
    ...(isNews && { deliveryReceiptSent: true }),
    ...(isFirstRead && { readAt: message.readAt ?? time, readReceiptSent: true }),
  };
}

/** Whether only the preview of the file was seen: the file itself isn't there. */
function isOfPreview({ id, attachment }: GroupMessage, { isRead, previewIds }: Receipt): boolean {
  return isRead && attachment !== undefined && Array.isArray(previewIds) && previewIds.includes(id);
}
