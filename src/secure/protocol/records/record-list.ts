import { areDistinct, isExactRecord } from '@/basics/record-checks';

export type ListedRow = {
  /** The length of what is stored, sealed. */
  readonly bytes: number;
  /** False while it is being written. */
  readonly ready: boolean;
};

/** The index of a journal: limits and backups go by it. */
export type RecordList<Row> = { readonly v: 3; readonly rows: readonly Row[] };

export type ListLimits<Row> = {
  /** Each thing has one row. */
  nameOf(row: Row): string;
  readonly mostRows: number;
  readonly mostBytes: number;
};

/** Nothing when the list breaks one of its rules. */
export function readRecordList<Row extends { readonly bytes: number }>(
  value: unknown,
  limits: ListLimits<Row>,
  isRow: (row: unknown) => row is Row,
): RecordList<Row> | undefined {
  const rows = isExactRecord(value, ['v', 'rows']) && value.v === 3 ? value.rows : undefined;
  if (!Array.isArray(rows) || !rows.every(isRow) || !hasRoom(rows, limits)) return undefined;
  return areDistinct(rows.map(limits.nameOf)) ? { v: 3, rows } : undefined;
}

export function hasRoom(
  rows: readonly { readonly bytes: number }[],
  { mostRows, mostBytes }: Pick<ListLimits<never>, 'mostRows' | 'mostBytes'>,
): boolean {
  return rows.length <= mostRows && rows.reduce((sum, row) => sum + row.bytes, 0) <= mostBytes;
}
