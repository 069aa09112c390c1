import { mergePages } from '../moderation/merge-pages';
import type { AdminHelpThread } from './help-records';

/** What is held when the reply says the same: then nothing is drawn anew. */
export function sameOr<Value>(held: Value | undefined, reply: Value): Value {
  return held !== undefined && JSON.stringify(held) === JSON.stringify(reply) ? held : reply;
}

/** The talk with another page of it: an older one, or the newest once more. */
export function mergeThread(
  held: AdminHelpThread | undefined,
  reply: AdminHelpThread,
  isOlder: boolean,
): AdminHelpThread {
  if (held?.user !== reply.user) return reply;
  const known = new Map(held.items.map(item => [item.seq, item]));
  // More has come than a page holds: between the two there are messages that nobody would ever see.
  if (!isOlder && reply.nextBefore !== undefined && !reply.items.some(({ seq }) => known.has(seq))) return reply;
  // The newest page has all since its first message, and the only one has everything: what is missing there was taken back.
  const kept = held.items.filter(({ seq }) => isOlder || (reply.nextBefore !== undefined && seq < reply.items[0]!.seq));
  const news = reply.items.map(item => sameOr(known.get(item.seq), item));
  const items = mergePages(kept, news, ({ seq }) => seq).sort((one, other) => one.seq - other.seq);
  const { lastIncoming } = isOlder ? held : reply;
  const { nextBefore } = isOlder ? reply : held;
  const isSame =
    lastIncoming === held.lastIncoming &&
    nextBefore === held.nextBefore &&
    items.length === held.items.length &&
    items.every((item, index) => item === held.items[index]);
  return isSame ? held : { user: held.user, items, lastIncoming, nextBefore };
}
