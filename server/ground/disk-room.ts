import { freeBytes } from './host-load';
import { FAILED, Refusal } from './refusal';
import type { Server } from './server';

/** On a full disk the server couldn't even forget what people have received, and nobody would get anything any more. */
const KEPT_FREE = 2 ** 27;
/** Who can't send a receipt doesn't say either that the message was received. Receipts and other short content may use half of that. */
const SHORT = 2 ** 12;
/** With less than that, what needn't stay is cleared away before anything has to be refused. */
const FREE_ENOUGH = 2 ** 30;

type Place = Pick<Server, 'folder' | 'sql'>;

/** Refuses content while the disk is nearly full. */
export function requireDiskRoom(server: Place, bytes = Number.POSITIVE_INFINITY): void {
  if (!hasFree(server, bytes > SHORT ? KEPT_FREE : KEPT_FREE / 2)) throw new Refusal(503, FAILED);
}

export const isDiskFilling = (server: Place): boolean => !hasFree(server, FREE_ENOUGH);

/** What was deleted leaves room that the database uses again. */
function hasFree({ folder, sql }: Place, wanted: number): boolean {
  const onDisk = freeBytes(folder);
  if (onDisk >= wanted) return true;
  const { inside } = sql<{ inside: number }>(
    'SELECT freelist_count * page_size AS inside FROM pragma_freelist_count, pragma_page_size',
  ).get()!;
  return onDisk + inside >= wanted;
}
