import { isRecord, type UnknownRecord } from '@/basics/record-checks';
import type { PeerStatistics } from '@/platform/peer-connection';

const MOST_ENTRIES = 512;
const LONGEST_ID = 128;

/** The entries of one reading, in its order. What a device fills in of them differs. */
export function entriesOf(report: PeerStatistics): UnknownRecord[] {
  const entries: UnknownRecord[] = [];
  report.forEach(entry => {
    if (isRecord(entry) && entries.length < MOST_ENTRIES) entries.push(entry);
  });
  return entries;
}

export function isEntryId(value: unknown): value is string {
  return typeof value === 'string' && value.length > 0 && value.length <= LONGEST_ID;
}

/** A value that was really measured; anything else is nothing. */
export function measured(value: unknown, highest = Number.MAX_SAFE_INTEGER): number | undefined {
  return typeof value === 'number' && value >= 0 && value <= highest ? value : undefined;
}

/** As `measured`, with four decimals at most. */
export function rounded(value: unknown, highest: number): number | undefined {
  const number = measured(value, highest);
  return number === undefined ? undefined : Math.round(number * 10_000) / 10_000;
}

/** Whether it is sound or picture that an entry tells of. */
export function mediaKind({ kind, mediaType }: UnknownRecord): unknown {
  return kind ?? mediaType;
}

/** By how much a counter has grown since the reading before. One that has begun anew says nothing. */
export function growth(now: number | undefined, before: number | undefined): number | undefined {
  return now === undefined || before === undefined || now < before ? undefined : now - before;
}
