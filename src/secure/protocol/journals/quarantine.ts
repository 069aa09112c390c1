/*
 * Sets received messages aside as sealed blobs, with a sealed journal that holds their ids and
 * sizes. The row is written first, then the blob, then the row again if its size turned out
 * different. This keeps a blob from existing unlisted and the total size true. The first blob
 * under an id stays, whatever a repeat brings.
 */
import { isExactRecord, isHex, isIntegerWithin } from '@/basics/record-checks';
import type { SecureRelayEntry } from '@/native/secure-engine/records';
import { hasRoom, type ListLimits, type RecordList, readRecordList } from '../records/record-list';
import { ProfileRecords, type RecordSources } from './profile-records';

export type SecureQuarantineRecord = {
  readonly v: 3;
  readonly entry: SecureRelayEntry;
  /** Why no chat may take the message. */
  readonly reason: string;
  readonly time: number;
};

/**
 * `bytes` is the length of the sealed text. There is no ready flag, so a row alone doesn't prove
 * that its blob was written.
 */
type Row = { readonly id: string; readonly bytes: number };

export type SecureQuarantineJournal = RecordList<Row>;

export type SecureQuarantine = {
  /** Sets a received message aside. The engine may forget it once this succeeds. */
  quarantine(owner: string, entry: SecureRelayEntry, reason: string): Promise<void>;
  count(owner: string): Promise<number>;
};

const limits: ListLimits<Row> = { nameOf: row => row.id, mostRows: 1000, mostBytes: 33_554_432 };
const CHANGED = {
  profile: 'Профиль изменился. Откройте чат снова.',
  keys: 'Ключи профиля изменились. Откройте чат снова.',
};

const journalKey = (owner: string) => `roda.security-events.v3:${owner}`;

export function createSecureQuarantine(sources: RecordSources): SecureQuarantine {
  return {
    async quarantine(owner, entry, reason) {
      const records = await ProfileRecords.open(owner, sources, CHANGED);
      // The queue id names both the row and the blob, so the same entry delivered twice is one
      // record.
      const { queueId: id } = entry;
      // Time and reason may differ between attempts, so a repeat can seal to another text and
      // length.
      const sealed = records.seal({ v: 3, entry, reason, time: Date.now() } satisfies SecureQuarantineRecord);
      const parse = (held: unknown) => readJournal(held, 'Повреждён журнал проверки сообщений.');
      // `isKnown` decides whether a listed row may stand. If so the same journal is returned and
      // nothing is written.
      const list = (bytes: number, isKnown: (row: { bytes: number }) => boolean) =>
        records.change(journalKey(owner), parse, (journal): SecureQuarantineJournal => {
          const listed = journal.rows.find(row => row.id === id);
          if (listed && isKnown(listed)) return journal;
          // The old row is taken out before the new one goes in, so a corrected size is counted
          // once against the limits.
          const rows = [...journal.rows.filter(row => row !== listed), { id, bytes }];
          if (!hasRoom(rows, limits)) throw new Error('Архив неподдерживаемых сообщений заполнен. Данные сохранены.');
          return { v: 3, rows };
        });
      // Any row with this id will do for now. Say 900 was reserved and the work stopped; a retry
      // that seals to 950 leaves 900 here, stores its blob, and the last call corrects the row to
      // 950.
      await list(sealed.length, () => true);
      const { length } = await records.keep(`roda.secure-quarantine.v3:${owner}:${id}`, sealed);
      // An interrupted first time may have had another reason.
      await list(length, row => row.bytes === length);
    },

    async count(owner) {
      const records = await ProfileRecords.open(owner, sources, CHANGED);
      const unreadable = 'Не удалось прочитать журнал проверки сообщений.';
      // Counts the listed rows, including one whose blob wasn't written because the work was
      // interrupted.
      return records.read(journalKey(owner), held => readJournal(held, unreadable).rows.length);
    },
  };
}

function readJournal(held: unknown, damaged: string): SecureQuarantineJournal {
  if (held === undefined) return { v: 3, rows: [] };
  return parseSecureQuarantineJournal(held, damaged);
}

/** `damaged` is what people read when it breaks one of its rules. */
export function parseSecureQuarantineJournal(value: unknown, damaged: string): SecureQuarantineJournal {
  const journal = readRecordList(value, limits, isRow);
  if (!journal) throw new Error(damaged);
  return journal;
}

function isRow(row: unknown): row is Row {
  return isExactRecord(row, ['id', 'bytes']) && isHex(row.id, 32) && isIntegerWithin(row.bytes, 1);
}
