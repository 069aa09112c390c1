import { setIdleTimeout } from '@/basics/idle-timeout';
import { pauseLeft } from '@/basics/pause';
import { isIntegerWithin } from '@/basics/record-checks';
import { createSingleFlight } from '@/basics/single-flight';
import type { GroupReads } from '../changes/reads';
import { errorText } from '../conversation/errors';
import type { GroupCore } from '../conversation/group-core';
import type { GroupHistoryCursor } from '../conversation/history-record';
import type { DeletionLog } from '../deletion/deletion-log';
import { ingestArchive } from './archive-ingest';
import { isHistoryPage } from './history-page';

const ROWS_ASKED = 50;
/** A longer chat would take too long to look through before it becomes secure. */
const MOST_MESSAGES = 5000;
/** A page is fresh for so long: that of the chat on screen, that of another one after news, and without any. */
const FRESH_VISIBLE_MS = 1800;
const FRESH_HIDDEN_MS = 15_000;
const FRESH_UNCHANGED_MS = 300_000;

type Direction = 'before' | 'after';

/** The history that the server has of the chat, which is read page by page. */
export class GroupArchive {
  /** The page that is being read, and whether people see that it is. */
  private reading?: { readonly page: Promise<void>; readonly isShown: boolean } | undefined;
  private lastSync = 0;
  private said = '';
  private readonly backwards = createSingleFlight<void>();

  constructor(
    private readonly chat: GroupCore,
    private readonly reads: GroupReads,
    private readonly deletionLog: DeletionLog,
  ) {}

  /** Up to where the history was read. */
  get cursor(): GroupHistoryCursor | undefined {
    return this.chat.applied?.history;
  }

  /** It was read once at least. */
  get isKnown(): boolean {
    return this.cursor?.initialized ?? false;
  }

  get hasOlder(): boolean {
    return this.cursor?.hasOlder ?? false;
  }

  get isLoading(): boolean {
    return this.reading?.isShown ?? false;
  }

  /** What went wrong last, or is missing. It is shown above the oldest message. */
  get error(): string {
    return this.said;
  }

  /** Reads what is new in the history, unless that was done just now. */
  async syncHistory(force = false): Promise<void> {
    const { hub, visible } = this.chat;
    if (hub.protocol !== 2) return;
    if (this.reading) return this.reading.page;
    const freshHidden = this.lastSync > hub.lastNews ? FRESH_UNCHANGED_MS : FRESH_HIDDEN_MS;
    const fresh = visible ? FRESH_VISIBLE_MS : freshHidden;
    if (force || !this.isKnown || pauseLeft(this.lastSync + fresh, fresh) === 0) await this.startHistory('after');
  }

  async loadOlder(): Promise<void> {
    if (!this.hasOlder || this.chat.hub.protocol !== 2) return;
    const { reading } = this;
    if (!reading) return this.startHistory('before');
    if (reading.isShown) return reading.page;
    await reading.page.catch(() => {});
    await this.loadOlder();
  }

  /** Takes in all that this device lacks. Right after that the group becomes secure, and nothing comes in from here any more. */
  async takeLastRows(): Promise<void> {
    const { chat } = this;
    if (chat.hub.protocol !== 2) return;
    await this.readOnwards('after', () => this.syncHistory(true));
    await this.readOnwards('before', async () => {
      if (chat.messages.length < MOST_MESSAGES) await this.loadOlder();
    });
  }

  /** Tells people what is missing, until the next page is read. */
  say(text: string): void {
    this.said = text;
  }

  private startHistory(direction: Direction): Promise<void> {
    const { hub } = this.chat;
    const run = async () => {
      try {
        await this.fetchHistory(direction);
      } catch (failure) {
        this.said = errorText(failure);
        throw failure;
      } finally {
        this.reading = undefined;
        hub.emit();
      }
    };
    this.said = '';
    // On a later turn: the run is known before it can end.
    const page = Promise.resolve().then(run);
    this.reading = { page, isShown: direction === 'before' || !this.isKnown };
    hub.emit();
    return page;
  }

  /** Reads what is directly above or below the rows that are known. */
  private async fetchHistory(direction: Direction): Promise<void> {
    const { chat } = this;
    const { hub, summary } = chat;
    const startedAt = Date.now();
    chat.assertOpen();
    if (!hub.deliverySnapshot) await this.deletionLog.syncDeletions();
    const isInitial = !this.isKnown;
    const query = new URLSearchParams({ groupId: summary.id, limit: String(ROWS_ASKED) });
    const deletionsAfter = this.deletionLog.deletionPosition;
    if (hub.deliverySnapshot) query.set('deletionAfter', String(deletionsAfter));
    const cursor = isInitial ? 0 : (this.cursor?.[direction] ?? 0);
    if (cursor) query.set(direction, String(cursor));

    const page = await hub.api.groupRequest(`/api/groups/history?${query}`);
    if (!isHistoryPage(page, chat.epoch)) throw new Error('Неверная страница истории общего чата.');
    if (hub.deliverySnapshot) await this.deletionLog.applyDeletionSnapshot(deletionsAfter, page.deletions);
    if (isIntegerWithin(page.retentionDays, 1)) hub.retentionDays = page.retentionDays;
    const known = chat.messages;
    // Without a cursor the newest rows come, whatever was read before.
    const rejected = await ingestArchive(chat, page.items, { reply: page, mode: cursor ? direction : 'initial' });
    for (const [{ kind }, failure] of rejected ?? []) {
      if (kind !== 'receipt' && kind !== 'reaction') this.said = errorText(failure);
    }
    // Of long rows, as those for very many members, fewer fit into a reply. What the inbox has brought is no news here.
    const mayHaveMore = page.items.length >= ROWS_ASKED || chat.messages !== known;
    if (isInitial || chat.visible || direction === 'before') await this.reads.syncReadStatus();
    if (direction === 'after' && cursor && mayHaveMore && (this.cursor?.after ?? 0) > cursor) this.readOn();
    else this.lastSync = startedAt;
    if (direction === 'after' && this.hasOlder && this.cursor?.isWhole) this.readBack();
  }

  /**
   * A device that was off while another one of the user was on has many pages to catch up with. They follow at once, but nobody who
   * waits for this one waits for them, and whoever scrolls up comes first.
   */
  private readOn(): void {
    setIdleTimeout(() => {
      if (!this.chat.closed) this.syncHistory(true).catch(() => {});
    });
  }

  /**
   * The chat was empty when it was read first: the newest rows have come, and what the user has written on another device before
   * these is missing between the messages of the others. What breaks off goes on after the next page.
   */
  private readBack(): void {
    setIdleTimeout(() => {
      this.backwards('', () => this.readOnwards('before', () => this.loadOlder())).catch(() => {});
    });
  }

  /** Reads on as long as that leads anywhere. What runs already may have been asked for too early. */
  private async readOnwards(direction: Direction, read: () => Promise<void>): Promise<void> {
    await this.reading?.page.catch(() => {});
    let reached: number | undefined;
    do {
      reached = this.cursor?.[direction];
      await read();
    } while (this.cursor?.[direction] !== reached);
  }
}
