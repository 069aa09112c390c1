import { isIntegerWithin, isRecord } from '@/basics/record-checks';
import { deleteGroupMessage } from '@/model/messages/groups/group-messages';
import { sameRecord } from '@/model/messages/history-lists';
import { type GroupMessage, groupMessageKey } from '@/model/messages/message-records';
import {
  type GroupDeletionMarker,
  type GroupHistoryRecord,
  isDeletionMarker,
  wireReferenceKey,
} from '../conversation/history-record';

/** The part of the server's log of deletions that follows a cursor. */
export type GroupDeletionPage = {
  readonly items: readonly GroupDeletionMarker[];
  readonly afterCursor: number;
  readonly hasMore: boolean;
};

export const MOST_ITEMS = 100;

export function parseDeletionPage(value: unknown, epoch: string, after: number): GroupDeletionPage {
  const failure = () => new Error('Неверные данные удаления сообщений.');
  if (!isRecord(value) || value.epoch !== epoch || typeof value.hasMore !== 'boolean') throw failure();
  const { items, afterCursor, hasMore } = value;
  if (!Array.isArray(items) || items.length > MOST_ITEMS) throw failure();
  // A log that has more but doesn't move on would never end.
  if (!isIntegerWithin(afterCursor, hasMore ? after + 1 : after)) throw failure();
  let last = after;
  const markers = items.map((item: unknown): GroupDeletionMarker => {
    if (!isDeletionMarker(item) || item.seq <= last || item.seq > afterCursor) throw failure();
    const { seq, sender, id, scope, deleteLocal, createdAt } = item;
    last = seq;
    return { seq, sender, id, scope, deleteLocal, createdAt };
  });
  return { items: markers, afterCursor, hasMore };
}

/**
 * Notes a page of the log: the messages that it names are deleted when the record is stored. `unanswered` has the wire ids of
 * own messages whose reply from the server never came, by author and id.
 */
export function applyDeletions(
  record: GroupHistoryRecord,
  { items, afterCursor }: GroupDeletionPage,
  unanswered: ReadonlyMap<string, string>,
): GroupHistoryRecord {
  const { messages, deletions = [], deletionCursor = 0 } = record;
  const markers = new Map(deletions.map(marker => [wireReferenceKey(marker), marker]));
  let hasNews = false;
  for (const item of items) {
    const known = markers.get(wireReferenceKey(item));
    const newer = known && known.seq > item.seq ? known : item;
    const deleteLocal = item.deleteLocal || (known?.deleteLocal ?? false);
    const marker = { ...newer, deleteLocal };
    if (sameRecord(marker, known)) continue;
    markers.set(wireReferenceKey(item), marker);
    hasNews = true;
  }
  const mark = (message: GroupMessage) => {
    const id = message.remote ? undefined : unanswered.get(groupMessageKey(message));
    const marker = id === undefined ? undefined : markers.get(wireReferenceKey({ sender: message.author, id }));
    if (!marker || message.deleted) return message;
    const marked = message.serverDeleted ? message : { ...message, serverDeleted: true };
    return marker.deleteLocal ? deleteGroupMessage(marked) : marked;
  };
  return {
    ...record,
    messages: unanswered.size ? messages.map(mark) : messages,
    deletions: hasNews ? [...markers.values()] : deletions,
    deletionCursor: Math.max(deletionCursor, afterCursor),
  };
}
