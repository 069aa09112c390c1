import { isIntegerWithin, isRecord, type UnknownRecord } from '@/basics/record-checks';
import { wrongReply } from '@/basics/wrong-reply';

/** A place in one of the server's lists. */
export type PageCursor = string | number;

export type Page = UnknownRecord & { items: unknown[]; nextCursor: PageCursor | null; until?: PageCursor };

/**
 * The page behind `after`. Only a `nextCursor` of null says that the list has ended: a page without one would pass a cut list for
 * the whole, and one that leads back to itself would be read for ever.
 */
export function readPage(reply: unknown, after: PageCursor): Page {
  if (isRecord(reply)) {
    const { items, nextCursor, until } = reply;
    const isNext = nextCursor === null || (isCursor(nextCursor) && String(nextCursor) !== String(after));
    if (Array.isArray(items) && isNext && (until === undefined || isCursor(until))) {
      return { ...reply, items, nextCursor, ...(until !== undefined && { until }) };
    }
  }
  throw wrongReply();
}

function isCursor(value: unknown): value is PageCursor {
  return isIntegerWithin(value, 0) || (typeof value === 'string' && value !== '');
}
