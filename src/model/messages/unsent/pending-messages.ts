import { failureText } from '@/core/i18n/failure-text';
import { noteSuccessor } from '@/model/messages/list-successors';

type Row = { id: string; from: 'me' | 'peer' };

type Entry<Message> = {
  row: Message;
  save: () => Promise<unknown>;
  send: () => Promise<unknown>;
  cancel: () => void;
  /** The attempt that is running. */
  work?: Promise<void>;
  /** Why the last attempt failed, for the user. */
  error?: string;
};

/**
 * Shows the messages of one chat that its history doesn't hold yet among those that it holds, and takes each of them
 * through saving and sending. `changed` is called when `rows` would give something else; `compare` is the chat's order.
 */
export class PendingComposerText<Message extends Row> {
  private readonly entries = new Map<string, Entry<Message>>();
  private shown: { durable: readonly Message[]; rows: readonly Message[] } | undefined;

  constructor(
    private readonly changed: () => void,
    private readonly compare: (one: Message, other: Message) => number,
  ) {}

  /** Gives back `durable` itself when nothing is pending, and the same list for the same `durable` until something changes. */
  rows(durable: readonly Message[]): readonly Message[] {
    if (!this.entries.size) return durable;
    if (this.shown?.durable !== durable) {
      const rows = durable.slice();
      let start = rows.length;
      for (const { row } of this.entries.values()) start = Math.min(start, this.insert(rows, row));
      noteSuccessor(durable, rows, start);
      this.shown = { durable, rows };
    }
    return this.shown.rows;
  }

  has(id: string): boolean {
    return this.entries.has(id);
  }

  sending(id: string): boolean {
    return this.entries.get(id)?.work !== undefined;
  }

  error(id: string): string | undefined {
    return this.entries.get(id)?.error;
  }

  /** Shows the message, calls `accepted` at once, then saves and sends. What `accepted` throws cancels the message. */
  async enqueue(
    row: Message,
    save: () => Promise<unknown>,
    send: () => Promise<unknown>,
    cancel: () => void,
    accepted: (id: string) => void,
  ): Promise<void> {
    this.set({ row, save, send, cancel });
    try {
      accepted(row.id);
    } catch (error) {
      this.delete(row.id);
      cancel();
      throw error;
    }
    await this.retry(row.id);
  }

  /** Brings back a message of an earlier run of the app. It waits for the user to send it again. */
  recover(row: Message, save: () => Promise<unknown>, send: () => Promise<unknown>, cancel: () => void): void {
    if (!this.has(row.id)) this.set({ row, save, send, cancel, error: 'Не доставлено' });
  }

  /** Joins the attempt that is running, or starts one. Nothing for a message that isn't pending. */
  retry(id: string): Promise<void> | undefined {
    const entry = this.entries.get(id);
    if (entry === undefined || entry.work !== undefined) return entry?.work;
    entry.error = undefined;
    entry.work = this.attempt(entry);
    this.refresh();
    return entry.work;
  }

  /** Cancels one message. It may be saved all the same, until this resolves. */
  async cancel(id: string): Promise<void> {
    const entry = this.entries.get(id);
    if (!entry) return;
    this.entries.delete(id);
    entry.cancel();
    this.refresh();
    await entry.work?.catch(() => {});
  }

  /** Cancels all messages that aren't saved yet. */
  clear(): void {
    const entries = [...this.entries.values()];
    this.entries.clear();
    this.shown = undefined;
    for (const entry of entries) entry.cancel();
  }

  private async attempt(entry: Entry<Message>): Promise<void> {
    const isPending = () => this.entries.get(entry.row.id) === entry;
    try {
      // A save that throws at once must fail after `work` is set, not before.
      await new Promise(resolve => resolve(entry.save()));
    } catch (error) {
      if (isPending()) {
        entry.work = undefined;
        entry.error = failureText(error);
        this.refresh();
      }
      throw error;
    }
    if (!isPending()) throw new Error('Отправка отменена.');
    this.delete(entry.row.id);
    this.changed();
    await entry.send();
  }

  private set(entry: Entry<Message>): void {
    this.entries.set(entry.row.id, entry);
    this.shown = undefined;
  }

  private delete(id: string): void {
    this.entries.delete(id);
    this.shown = undefined;
  }

  /**
   * Gives the row's place. From the end: what was just written is nearly always the newest, and the chat may be long. One
   * that the history holds by now is there already.
   */
  private insert(rows: Message[], row: Message): number {
    let place = rows.length;
    while (place > 0 && this.compare(rows[place - 1]!, row) > 0) place--;
    if (place === 0 || this.compare(rows[place - 1]!, row) !== 0) rows.splice(place, 0, row);
    return place;
  }

  private refresh(): void {
    this.shown = undefined;
    this.changed();
  }
}
