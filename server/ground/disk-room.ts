import { freeBytes } from './host-load';
import { FAILED, Refusal } from './refusal';
import type { Server } from './server';

/** On a full disk the server couldn't even forget what people have received, and nobody would get anything any more. */
const KEPT_FREE = 2 ** 27;
/** Who can't send a receipt doesn't say either that the message was received. Receipts and other short content may use half of that. */
const SHORT = 2 ** 12;

/** Refuses content while the disk is nearly full. */
export function requireDiskRoom(server: Pick<Server, 'folder' | 'sql'>, bytes?: number): void {
  if (!hasDiskRoom(server, bytes)) throw new Refusal(503, FAILED);
}

/** What was deleted leaves room that the database uses again. */
export function hasDiskRoom(
  { folder, sql }: Pick<Server, 'folder' | 'sql'>,
  bytes = Number.POSITIVE_INFINITY,
): boolean {
  const kept = bytes > SHORT ? KEPT_FREE : KEPT_FREE / 2;
  const onDisk = freeBytes(folder);
  if (onDisk >= kept) return true;
  const { inside } = sql<{ inside: number }>(
    'SELECT freelist_count * page_size AS inside FROM pragma_freelist_count, pragma_page_size',
  ).get()!;
  return onDisk + inside >= kept;
}
