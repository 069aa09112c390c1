import { findGroupMessage } from '@/model/messages/groups/group-merge';
import { changedMessages } from '@/model/messages/local/chat-history';
import { type GroupMessage, groupMessageKey } from '@/model/messages/message-records';
import { isRefusal } from '@/net/api/client/request-errors';
import { errorText } from '../conversation/errors';
import type { GroupCore } from '../conversation/group-core';
import type { GroupHistoryRecord, Leftover } from '../conversation/history-record';
import { mediaPrefix } from '../sending/blob-space';
import { readWaitingWire, removeWaitingWire } from '../sending/waiting-wires';

/** Notes, in one write with the tombstones, of which messages files and sealed parts then have to go: a killed app must not forget it. */
export function noteLeftovers(before: GroupHistoryRecord, after: GroupHistoryRecord): GroupHistoryRecord {
  if (before.messages === after.messages) return after;
  const deleted = changedMessages(before.messages, after.messages).filter(message => {
    const known = message.deleted && findGroupMessage(before.messages, message);
    return known && !known.deleted && hasMoreThanText(known);
  });
  if (!deleted.length) return after;
  const added = deleted.map(({ author, id, remote, serverDeleted }): Leftover => {
    return { author, id, ...((remote || serverDeleted) && { isSent: true }) };
  });
  const noted = new Map((after.leftovers ?? []).map(message => [groupMessageKey(message), message]));
  for (const message of added) {
    const key = groupMessageKey(message);
    noted.set(key, { ...noted.get(key), ...message });
  }
  return { ...after, leftovers: [...noted.values()] };
}

/** An own message that the server hasn't confirmed may have a sealed copy that waits for it. */
function hasMoreThanText({ from, remote, attachment, voice }: GroupMessage): boolean {
  return (from === 'me' && !remote) || attachment !== undefined || voice !== undefined;
}

/**
 * Removes what is left of deleted messages, those of an earlier run that was cut short as well. What can't be removed now is
 * tried again when the chat is loaded. Called in a turn of `serial`.
 */
export async function eraseLeftovers(chat: GroupCore): Promise<void> {
  const erased = new Set<string>();
  for (const leftover of chat.applied?.leftovers ?? []) {
    const { author, id } = leftover;
    const message = { author, id, from: author === chat.publicKey ? 'me' : 'peer' } as const;
    try {
      await chat.hub.storage.blobRemovePrefix(mediaPrefix(chat, message));
      if (chat.hub.protocol === 2 && (await unansweredWire(chat, leftover)) !== undefined) continue;
      await removeWaitingWire(chat, message);
      erased.add(groupMessageKey(message));
    } catch {
      chat.assertOpen();
    }
  }
  if (!erased.size) return;
  await chat.change(record => {
    const left = (record.leftovers ?? []).filter(message => !erased.has(groupMessageKey(message)));
    return { ...record, leftovers: left };
  });
}

/** Under which id the server may have an own message, or get it yet, and is still to hear that it was deleted. */
async function unansweredWire(chat: GroupCore, { author, id, isSent }: Leftover): Promise<string | undefined> {
  return author === chat.publicKey && !isSent ? (await readWaitingWire(chat, id))?.id : undefined;
}

/** Tells the server of own messages that were deleted before it had confirmed them. */
export async function withdrawUnanswered(chat: GroupCore): Promise<void> {
  const { hub, publicKey: sender, epoch, summary } = chat;
  if (!chat.applied?.leftovers?.length || hub.messageDeletion !== 2) return;
  for (const leftover of chat.applied.leftovers) {
    const wireId = await unansweredWire(chat, leftover);
    if (wireId === undefined) continue;
    const items = [{ sender, id: wireId }];
    const body = { groupId: summary.id, requestId: wireId, epoch, scope: 'all', items };
    await hub.api.groupRequest('/api/groups/history/delete', body).catch(failure => {
      if (!isRefusal(failure)) throw failure;
      // All have read it by now: it stays deleted here, and its author hears that the others keep it.
      if (leftover.isForAll) chat.say(errorText(failure));
    });
    await removeWaitingWire(chat, { id: leftover.id, from: 'me' });
  }
  await chat.serial(() => eraseLeftovers(chat));
}
