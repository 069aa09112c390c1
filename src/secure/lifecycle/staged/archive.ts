/*
 * Keeps messages and publication notes for a profile until someone acknowledges them. An index
 * holds one row per item, the sealed payload lies under its own key, and a receipt marks what has
 * been dealt with. Adding writes a row that is not ready, then the payload, then marks the row
 * ready; settling writes receipts, then removes payloads, then rows. Each order leaves an
 * interrupted run in a state that a later call can finish.
 */
import { isIdentifier } from '@/basics/record-checks';
import { digestFile, encodeUtf8 } from '@/core/crypto/codecs';
import type { SecureRelayEntry } from '@/native/secure-engine/records';
import { ProfileRecords, type RecordSources, recordDigest } from '@/secure/protocol/journals/profile-records';
import { secureCanonical } from '@/secure/protocol/records/canonical-json';
import {
  demandStaged,
  isReceiptFor,
  isSocial,
  isWithinLimits,
  parseReceipt,
  parseStagedIndex,
  parseStagedRecord,
  type StagedArchiveIndex,
  type StagedArchiveRow,
  type StagedReceipt,
  type StagedRecord,
} from './records';

/** What waits, with the token by which it is acknowledged. */
export type StagedItem = { readonly token: string } & (
  | { readonly kind: 'message'; readonly entry: SecureRelayEntry }
  | { readonly kind: 'published'; readonly id: string; readonly seq: number }
);

/**
 * What has come for chats that aren't open. It waits in the order in which it came, and each thing is handed out until it is
 * acknowledged. `guard` fails when the caller's work must end.
 */
export type SecureStagedArchive = {
  save(owner: string, entry: SecureRelayEntry): Promise<void>;
  /** The relay has taken an own message. */
  published(owner: string, room: string, id: string, seq: number, guard?: () => void): Promise<void>;
  /** The oldest of a room, at most 32. */
  pending(owner: string, room: string, guard?: () => void): Promise<StagedItem[]>;
  acknowledge(owner: string, token: string, guard?: () => void): Promise<void>;
  /** Drops the messages of a room, letters aside. `beforeRemoval` hears of them first: when it fails, they stay. */
  clear(
    owner: string,
    room: string,
    beforeRemoval: (removed: readonly StagedMessage[]) => Promise<void>,
  ): Promise<StagedMessage[]>;
};

export type StagedMessage = Pick<StagedArchiveRow, 'id' | 'sender'>;

const MOST_AT_ONCE = 32;
const TOKEN_DOMAIN = 'Rivu staged archive token v3\0';
const CHANGED = { profile: 'Профиль изменился. Откройте чат снова.' };

export function createSecureStagedArchive(sources: RecordSources): SecureStagedArchive {
  // Each operation opens the profile records anew, with its own guard.
  async function open(owner: string, guard?: () => void): Promise<StagedRecords> {
    demandStaged(isIdentifier(owner, 64));
    return new StagedRecords(owner, await ProfileRecords.open(owner, sources, CHANGED, guard));
  }

  return {
    async save(owner, entry) {
      const staged = await open(owner);
      const record = parseStagedRecord({ kind: 'message', entry });
      // The flag goes beside the record into the row, and `item` puts it back on the entry. A
      // message staged again can thus gain it without becoming another item.
      await staged.add(record, entry.published === true);
    },

    async published(owner, room, id, seq, guard) {
      const staged = await open(owner, guard);
      await staged.add(parseStagedRecord({ kind: 'published', room, id, seq }), false);
    },

    async pending(owner, room, guard) {
      const staged = await open(owner, guard);
      const items: StagedItem[] = [];
      const handled: StagedArchiveRow[] = [];
      for (const row of await staged.rowsOf(room)) {
        // Only items that are handed out count towards the limit. Handled rows and rows that are
        // not ready take no place.
        if (items.length === MOST_AT_ONCE) break;
        // A row with a receipt is left over from a settling that was cut short. It is not handed
        // out again but dropped below.
        if (await staged.isHandled(row)) handled.push(row);
        else if (row.ready) items.push(await staged.item(row));
      }
      await staged.drop(handled);
      return items;
    },

    async acknowledge(owner, token, guard) {
      demandStaged(isIdentifier(token, 64));
      const staged = await open(owner, guard);
      const row = (await staged.rows()).find(listed => listed.token === token);
      if (row) return staged.settle([row]);
      // The row may be gone because the item was acknowledged before. Its receipt makes the repeat
      // succeed, while a token without one fails.
      demandStaged((await staged.receipt(token))?.token === token);
    },

    async clear(owner, room, beforeRemoval) {
      const staged = await open(owner);
      const rows = await staged.rowsOf(room);
      const messages: StagedArchiveRow[] = [];
      for (const row of rows) {
        // Telling letters apart can fail, and does so before the caller hears of any removal.
        if (row.kind === 'message' && !(await staged.isLetter(row))) messages.push(row);
      }
      // A note about an own message has no use once that message is cleared, so it goes along.
      // Notes whose message is not among those cleared stay.
      const own = new Set(messages.filter(({ sender }) => sender === owner).map(({ id }) => id));
      const removed = messages.map(({ id, sender }) => ({ id, sender }));
      // Nothing has been settled yet, so a failure here leaves all rows. Items staged during this
      // wait are not in the lists and stay too.
      await beforeRemoval(removed);
      await staged.settle([...messages, ...rows.filter(({ kind, id }) => kind === 'published' && own.has(id))]);
      return removed;
    },
  };
}

/** The archive of one open profile. */
class StagedRecords {
  constructor(
    readonly owner: string,
    readonly records: ProfileRecords,
  ) {}

  #key(rest: string): string {
    return `roda.secure-staged.v3:${this.owner}:${rest}`;
  }

  async rows(): Promise<readonly StagedArchiveRow[]> {
    return (await this.records.read(this.#key('index'), parseStagedIndex)).rows;
  }

  async rowsOf(room: string): Promise<StagedArchiveRow[]> {
    demandStaged(isIdentifier(room, 64));
    // Filtering makes a new array, so sorting does not reorder the rows of the index.
    return (await this.rows()).filter(row => row.room === room).sort((one, other) => one.order - other.order);
  }

  receipt(token: string): Promise<StagedReceipt | undefined> {
    return this.records.read(this.#key(`receipt:${token}`), held => (held === undefined ? held : parseReceipt(held)));
  }

  async isHandled(row: StagedArchiveRow): Promise<boolean> {
    return isReceiptFor(await this.receipt(row.token), row);
  }

  async add(record: StagedRecord, isPublished: boolean): Promise<void> {
    const { kind } = record;
    const { room, id, sender, key } = whatIs(record, this.owner);
    // The token follows from kind, room and key, so staging the same thing twice meets the same
    // row. The kind keeps a message and a note apart even when their ids are equal.
    const token = await digestFile(encodeUtf8(TOKEN_DOMAIN + secureCanonical([kind, room, key])));
    const digest = await recordDigest(record);
    const sealed = this.records.seal(record);
    // Noted in the row so that clearing can spare letters without opening their payloads.
    const preserve = kind === 'message' && isSocial(record.entry);
    const facts = { token, room, kind, id, sender, digest, bytes: sealed.length, preserve };
    // Whoever takes the item in or clears the chat meanwhile is right.
    const update = async (ready: boolean) => {
      let isHandled = false;
      await this.#changeIndex((index, receipt) => {
        // The receipt is looked at within the index change itself. An item settled meanwhile
        // therefore leaves the index as it is and does not get a new row.
        isHandled = isReceiptFor(receipt, facts);
        return isHandled ? index : withItem(index, facts, ready, isPublished);
      }, token);
      return !isHandled;
    };
    // The row comes before the payload, so a full archive refuses before the payload is stored. An
    // item with a receipt ends here.
    if (!(await update(false))) return;
    const { held } = await this.records.keep(this.#key(`payload:${token}`), sealed);
    // An earlier try may have left a payload under this key, so what is held is compared by digest
    // and not assumed to be the text just sealed.
    demandStaged((await recordDigest(held)) === digest);
    // If the item was settled between the two changes, its payload may have been written after the
    // removal, so it is removed once more.
    if (!(await update(true))) await this.drop([facts]);
  }

  async #record({ token, digest }: StagedArchiveRow, missing: string): Promise<StagedRecord> {
    const stored = await this.records.get(this.#key(`payload:${token}`));
    if (!stored) throw new Error(missing);
    // The digest in the row ties it to its payload; a payload of another item is refused.
    demandStaged((await recordDigest(stored.held)) === digest);
    return parseStagedRecord(stored.held);
  }

  async item(row: StagedArchiveRow): Promise<StagedItem> {
    const record = await this.#record(row, 'Отложенное сообщение ещё сохраняется. Повторите попытку.');
    const { room, id } = whatIs(record, this.owner);
    // Room and id are derived from the record again, so a row cannot present its payload under
    // another chat or id.
    demandStaged(record.kind === row.kind && room === row.room && id === row.id);
    const { token } = row;
    if (record.kind === 'published') return { kind: 'published', token, id, seq: record.seq };
    return { kind: 'message', token, entry: { ...record.entry, ...(row.published && { published: true }) } };
  }

  async isLetter(row: StagedArchiveRow): Promise<boolean> {
    // Rows without this mark need their payload opened to decide.
    if (row.preserve !== undefined) return row.preserve;
    const unready = 'Отложенное сообщение ещё сохраняется. Повторите очистку позже.';
    // The payload may not be stored yet. Guessing could delete a letter, so the clearing stops and
    // can be repeated.
    if (!row.ready) throw new Error(unready);
    const record = await this.#record(row, unready);
    demandStaged(record.kind === 'message');
    return isSocial(record.entry);
  }

  /** Notes the rows as taken in, and drops them. */
  async settle(rows: readonly StagedArchiveRow[]): Promise<void> {
    for (const { token, room, digest } of rows) {
      const receipt: StagedReceipt = { v: 3, token, room, digest };
      // All receipts are written before the first removal. If the run ends in between, `pending`
      // finds the receipts and completes the removal.
      await this.records.note(this.#key(`receipt:${token}`), receipt, held => isReceiptFor(held, receipt));
    }
    await this.drop(rows);
  }

  /** For rows with receipts. What they stand for goes first: without a row it would stay for good. */
  async drop(rows: readonly Pick<StagedArchiveRow, 'token'>[]): Promise<void> {
    if (rows.length === 0) return;
    const tokens = new Set(rows.map(({ token }) => token));
    for (const token of tokens) await this.records.remove(this.#key(`payload:${token}`));
    // Tokens that are no longer listed change nothing here, so dropping can be repeated.
    await this.#changeIndex(index => ({ ...index, rows: index.rows.filter(row => !tokens.has(row.token)) }));
  }

  #changeIndex(
    update: (index: StagedArchiveIndex, receipt: unknown) => StagedArchiveIndex,
    token?: string,
  ): Promise<void> {
    // With a token, the key of its receipt goes along, so that `update` is also handed what is
    // held there. Dropping needs no receipt and passes none.
    return this.records.change(this.#key('index'), parseStagedIndex, update, token && this.#key(`receipt:${token}`));
  }
}

/** `key` tells one thing of a room from another. */
function whatIs(record: StagedRecord, owner: string) {
  // The relay took an own message, so the owner counts as sender, and the message id is enough as
  // key.
  if (record.kind === 'published') return { room: record.room, id: record.id, sender: owner, key: record.id };
  const { id, queueId, message } = record.entry;
  return { room: message.conversation, id, sender: message.sender.account, key: queueId };
}

/** The row of an item comes first, and is ready once the item is stored. */
function withItem(
  index: StagedArchiveIndex,
  facts: Omit<StagedArchiveRow, 'order' | 'ready' | 'published'>,
  ready: boolean,
  isPublished: boolean,
): StagedArchiveIndex {
  const { next, totalSeen, rows } = index;
  const listed = rows.find(({ token }) => token === facts.token);
  if (listed) {
    // One token has to mean one content; a conflicting item fails instead of replacing the first.
    demandStaged(listed.digest === facts.digest && listed.bytes === facts.bytes);
    // Both marks only go from false to true. A repeated first step with `ready` false does not
    // take back a row that is already ready.
    const row = { ...listed, ready: listed.ready || ready, published: listed.published || isPublished };
    // Returns the same object when nothing changes.
    if (row.ready === listed.ready && row.published === listed.published) return index;
    return { ...index, rows: rows.map(other => (other === listed ? row : other)) };
  }
  // A new row can only come from the first step. By the second one it is listed, or a receipt has
  // already ended the matter in `add`.
  demandStaged(!ready);
  const row = { ...facts, order: next + 1, ready, published: isPublished };
  // With `next` at 4 the row gets order 5 and `next` becomes 5. Dropping rows leaves `next` alone,
  // so an order is not given out twice.
  const grown: StagedArchiveIndex = { v: 3, next: next + 1, totalSeen: totalSeen + 1, rows: [...rows, row] };
  if (isWithinLimits(grown)) return grown;
  // Thrown inside the update, so the grown index is not returned for storing.
  throw new Error('Архив отложенных сообщений заполнен. Сообщения сохранены в защищённой очереди.');
}
