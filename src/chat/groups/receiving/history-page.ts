import { isIntegerWithin, isRecord, type UnknownRecord } from '@/basics/record-checks';
import { groupId, groupKey } from '@/model/messages/groups/group-record';
import { sameRecord } from '@/model/messages/history-lists';
import type { GroupHistoryCursor, GroupWireReference } from '../conversation/history-record';
import type { GroupInboxRow } from '../hub/hub-records';

const MOST_ROWS = 100;

export type PageMode = 'initial' | 'before' | 'after';

/** Where the reading of the server's history stands after a page. */
export function cursorAfter(cursor: GroupHistoryCursor, page: UnknownRecord, mode: PageMode): GroupHistoryCursor {
  const { afterCursor, beforeCursor, hasMore } = page;
  const visibility = visibilityOf(cursor, page);
  const before = isIntegerWithin(beforeCursor, 1) ? beforeCursor : 0;
  const next: GroupHistoryCursor = {
    ...cursor,
    ...visibility,
    // The reply to a deletion only says what is hidden.
    initialized: cursor.initialized || page.items !== undefined,
    after: Math.max(cursor.after, isIntegerWithin(afterCursor, 0) ? afterCursor : 0, visibility.cutoff),
    before: before && cursor.before ? Math.min(before, cursor.before) : before || cursor.before,
    hasOlder: mode === 'after' ? cursor.hasOlder : hasMore === true,
    ...(mode === 'initial' && cursor.initialized && { isWhole: true }),
  };
  return sameRecord(cursor, next) ? cursor : next;
}

type Visibility = Pick<GroupHistoryCursor, 'visibilityRevision' | 'cutoff' | 'hiddenIds'>;

/** Of two states of what the server hides the later one holds. */
function visibilityOf(cursor: Visibility, page: UnknownRecord): Visibility {
  const { visibilityRevision, cutoff, hiddenIds } = page;
  const isNewer =
    isIntegerWithin(visibilityRevision, cursor.visibilityRevision) &&
    isIntegerWithin(cutoff, 0) &&
    isHiddenList(hiddenIds);
  if (!isNewer) return cursor;
  const named = hiddenIds.map(({ sender, id }) => ({ sender, id }));
  return { visibilityRevision, cutoff, hiddenIds: sameRecord(named, cursor.hiddenIds) ? cursor.hiddenIds : named };
}

function isHiddenList(value: unknown): value is GroupWireReference[] {
  return Array.isArray(value) && value.every(entry => isRecord(entry) && groupKey(entry.sender) && groupId(entry.id));
}

export function isHistoryPage(
  page: unknown,
  epoch: string,
): page is UnknownRecord & { items: GroupInboxRow[]; hiddenIds: unknown[] } {
  return (
    isRecord(page) &&
    page.epoch === epoch &&
    Array.isArray(page.items) &&
    page.items.length <= MOST_ROWS &&
    page.items.every(isRecord) &&
    isHiddenList(page.hiddenIds) &&
    isIntegerWithin(page.visibilityRevision, 0) &&
    isIntegerWithin(page.cutoff, 0)
  );
}
