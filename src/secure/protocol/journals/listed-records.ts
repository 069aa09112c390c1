import { hasRoom, type ListedRow, type ListLimits, type RecordList } from '../records/record-list';
import type { ProfileRecords } from './profile-records';

export type ListRules<Row extends ListedRow> = ListLimits<Row> & {
  parse(value: unknown): RecordList<Row>;
  /** Fails when the listed row promises something else than the new one. */
  compare?(listed: Row, row: Row): void;
  readonly full: string;
  /** The row has gone while its record was written. */
  readonly lost: string;
};

/**
 * Lists what `write` stores. The row comes first and is ready last, so what a ready row promises is there, and whoever was
 * interrupted begins anew. `write` gives the length of what is stored.
 */
export async function keepListed<Row extends ListedRow>(
  records: ProfileRecords,
  key: string,
  rules: ListRules<Row>,
  row: Omit<Row, 'ready'>,
  write: () => Promise<number>,
): Promise<void> {
  const reserved = { ...row, ready: false } as Row;
  const name = rules.nameOf(reserved);
  const parse = (held: unknown) => readList(held, rules);
  const fitting = (rows: readonly Row[]): RecordList<Row> => {
    if (!hasRoom(rows, rules)) throw new Error(rules.full);
    return { v: 3, rows };
  };
  await records.change(key, parse, list => {
    const listed = list.rows.find(other => rules.nameOf(other) === name);
    if (!listed) return fitting([...list.rows, reserved]);
    rules.compare?.(listed, reserved);
    return list;
  });
  const bytes = await write();
  await records.change(key, parse, list => {
    const listed = list.rows.find(other => rules.nameOf(other) === name);
    if (!listed) throw new Error(rules.lost);
    if (listed.ready) return list;
    return fitting(list.rows.map(other => (other === listed ? { ...listed, bytes, ready: true } : other)));
  });
}

export function readList<Row extends ListedRow>(held: unknown, { parse }: Pick<ListRules<Row>, 'parse'>) {
  return held === undefined ? ({ v: 3, rows: [] } as RecordList<Row>) : parse(held);
}
