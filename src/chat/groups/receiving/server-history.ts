import { setIdleTimeout } from '@/basics/idle-timeout';
import { pauseLeft } from '@/basics/pause';
import { isIntegerWithin, isRecord, type UnknownRecord } from '@/basics/record-checks';
import { errorText } from '../conversation/errors';
import type { GroupConversation } from '../conversation/group-conversation';
import type { GroupInboxRow } from '../hub/hub-records';
import { isHiddenList } from './history-cursor';
import { readOnwards } from './last-rows';

const ROWS_ASKED = 50;
const MOST_ROWS = 100;
/** A page is fresh for so long: that of the chat on screen, that of another one after news, and without any. */
const FRESH_VISIBLE_MS = 1800;
const FRESH_HIDDEN_MS = 15_000;
const FRESH_UNCHANGED_MS = 300_000;

type Direction = 'before' | 'after';

export const serverHistoryOperations = {
  /** Reads what is new in the server's history, unless that was done just now. */
  async syncHistory(this: GroupConversation, force = false): Promise<void> {
    if (this.hub.protocol !== 2) return;
    if (this.historySync) return this.historySync;
    const freshHidden = this.historyLastSync > this.hub.lastNews ? FRESH_UNCHANGED_MS : FRESH_HIDDEN_MS;
    const fresh = this.visible ? FRESH_VISIBLE_MS : freshHidden;
    if (force || !this.historyInitialized || pauseLeft(this.historyLastSync + fresh, fresh) === 0) {
      await startHistory(this, 'after');
    }
  },

  async loadOlder(this: GroupConversation): Promise<void> {
    if (!this.hasOlder || this.hub.protocol !== 2) return;
    if (!this.historySync) return startHistory(this, 'before');
    if (this.historyLoading) return this.historySync;
    await this.historySync.catch(() => {});
    await this.loadOlder();
  },

  /** Applies what the server hides since a deletion or clearing. */
  async refreshVisibility(this: GroupConversation, reply: unknown): Promise<void> {
    if (!isRecord(reply) || reply.epoch !== this.epoch) {
      throw new Error('Участник или версия общего чата изменились.');
    }
    await this.ingestArchive([], reply);
  },
};

function startHistory(chat: GroupConversation, direction: Direction): Promise<void> {
  chat.historyLoading = direction === 'before' || !chat.historyInitialized;
  chat.historyError = '';
  const run = async () => {
    try {
      await fetchHistory(chat, direction);
    } catch (failure) {
      chat.historyError = errorText(failure);
      throw failure;
    } finally {
      chat.historySync = undefined;
      chat.historyLoading = false;
      chat.hub.emit();
    }
  };
  // On a later turn: the run is known before it can end.
  chat.historySync = Promise.resolve().then(run);
  chat.hub.emit();
  return chat.historySync;
}

/** Reads one page: what is directly above or below the rows that are known. */
async function fetchHistory(chat: GroupConversation, direction: Direction): Promise<void> {
  const { hub, summary } = chat;
  const startedAt = Date.now();
  chat.assertOpen();
  if (!hub.deliverySnapshot) await chat.syncDeletions();
  const isInitial = !chat.historyInitialized;
  const query = new URLSearchParams({ groupId: summary.id, limit: String(ROWS_ASKED) });
  const deletionsAfter = chat.deletionPosition();
  if (hub.deliverySnapshot) query.set('deletionAfter', String(deletionsAfter));
  const cursor = isInitial ? 0 : (chat.history?.[direction] ?? 0);
  if (cursor) query.set(direction, String(cursor));

  const page = await hub.api.groupRequest(`/api/groups/history?${query}`);
  if (!isHistoryPage(page, chat.epoch)) throw new Error('Неверная страница истории общего чата.');
  if (hub.deliverySnapshot) await chat.applyDeletionSnapshot(deletionsAfter, page.deletions);
  if (isIntegerWithin(page.retentionDays, 1)) hub.retentionDays = page.retentionDays;
  const known = chat.messages;
  // Without a cursor the newest rows come, whatever was read before.
  await chat.ingestArchive(page.items, page, cursor ? direction : 'initial');
  // Of long rows, as those for very many members, fewer fit into a reply. What the inbox has brought is no news here.
  const mayHaveMore = page.items.length >= ROWS_ASKED || chat.messages !== known;
  if (isInitial || chat.visible || direction === 'before') await chat.syncReadStatus();
  if (direction === 'after' && cursor && mayHaveMore && (chat.history?.after ?? 0) > cursor) readOn(chat);
  else chat.historyLastSync = startedAt;
  if (direction === 'after' && !cursor && !isInitial) readBack(chat);
}

/**
 * A device that was off while another one of the user was on has many pages to catch up with. They follow at once, but nobody who
 * waits for this one waits for them, and whoever scrolls up comes first.
 */
function readOn(chat: GroupConversation): void {
  setIdleTimeout(() => {
    if (!chat.closed) chat.syncHistory(true).catch(() => {});
  });
}

/**
 * The chat was empty when it was last read: the newest rows have come, and what the user has written on another device before these
 * is missing between the messages of the others.
 */
function readBack(chat: GroupConversation): void {
  setIdleTimeout(() => {
    readOnwards(chat, 'before', () => chat.loadOlder()).catch(() => {});
  });
}

function isHistoryPage(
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
