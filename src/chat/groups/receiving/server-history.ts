import { isIntegerWithin, isRecord, type UnknownRecord } from '@/basics/record-checks';
import { errorText } from '../conversation/errors';
import type { GroupConversation } from '../conversation/group-conversation';
import type { GroupInboxRow } from '../hub/hub-records';
import { isHiddenList } from './history-cursor';

const ROWS_ASKED = 50;
const MOST_ROWS = 100;
/** A page is fresh for so long: that of the chat on screen, and those of the others. */
const FRESH_VISIBLE_MS = 1800;
const FRESH_HIDDEN_MS = 15_000;

type Direction = 'before' | 'after';

export const serverHistoryOperations = {
  /** Reads what is new in the server's history, unless that was done just now. */
  async syncHistory(this: GroupConversation, force = false): Promise<void> {
    if (this.hub.protocol !== 2) return;
    if (this.historySync) return this.historySync;
    const fresh = this.visible ? FRESH_VISIBLE_MS : FRESH_HIDDEN_MS;
    if (force || !this.historyInitialized || Date.now() - this.historyLastSync >= fresh) {
      await this.startHistory('after');
    }
  },

  async loadOlder(this: GroupConversation): Promise<void> {
    if (!this.hasOlder || this.hub.protocol !== 2) return;
    if (!this.historySync) return this.startHistory('before');
    if (this.historyLoading) return this.historySync;
    await this.historySync.catch(() => {});
    await this.loadOlder();
  },

  startHistory(this: GroupConversation, direction: Direction): Promise<void> {
    this.historyLoading = direction === 'before' || !this.historyInitialized;
    this.historyError = '';
    const run = async () => {
      try {
        await this.fetchHistory(direction);
      } catch (failure) {
        this.historyError = errorText(failure);
        throw failure;
      } finally {
        this.historySync = undefined;
        this.historyLoading = false;
        this.hub.emit();
      }
    };
    // On a later turn: the run is known before it can end.
    this.historySync = Promise.resolve().then(run);
    this.hub.emit();
    return this.historySync;
  },

  /** Reads one page: what is directly above or below the rows that are known. */
  async fetchHistory(this: GroupConversation, direction: Direction): Promise<void> {
    const { hub, summary } = this;
    this.assertOpen();
    if (!hub.deliverySnapshot) await this.syncDeletions();
    const isInitial = !this.historyInitialized;
    const query = new URLSearchParams({ groupId: summary.id, limit: String(ROWS_ASKED) });
    const deletionsAfter = this.deletionPosition();
    if (hub.deliverySnapshot) query.set('deletionAfter', String(deletionsAfter));
    const cursor = isInitial ? 0 : (this.history?.[direction] ?? 0);
    if (cursor) query.set(direction, String(cursor));

    const page = await hub.api.groupRequest(`/api/groups/history?${query}`);
    if (!isHistoryPage(page, this.epoch)) throw new Error('Неверная страница истории общего чата.');
    if (hub.deliverySnapshot) await this.applyDeletionSnapshot(deletionsAfter, page.deletions);
    if (isIntegerWithin(page.retentionDays, 1)) hub.retentionDays = page.retentionDays;
    // Without a cursor the newest rows come, whatever was read before.
    await this.ingestArchive(page.items, page, cursor ? direction : 'initial');
    if (isInitial || this.visible || direction === 'before') await this.syncReadStatus();
    this.historyLastSync = Date.now();
  },

  /** Applies what the server hides since a deletion or clearing. */
  async refreshVisibility(this: GroupConversation, reply: unknown): Promise<void> {
    if (!isRecord(reply) || reply.epoch !== this.epoch) {
      throw new Error('Участник или версия общего чата изменились.');
    }
    await this.ingestArchive([], reply);
  },
};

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
