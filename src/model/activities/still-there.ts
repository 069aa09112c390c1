import type { AnyMessage } from '../messages/message-records';

/** Somebody in a chat; a group tells when their stay began. */
export type ChatPerson = { readonly publicKey: string; readonly joinedAt?: number };

/** By list of people: when each of them came. */
const arrivals = new WeakMap<readonly ChatPerson[], ReadonlyMap<string, number>>();

function arrivalsOf(members: readonly ChatPerson[]): ReadonlyMap<string, number> {
  const known = arrivals.get(members);
  if (known) return known;
  const came = new Map(members.map(({ publicKey, joinedAt = 0 }) => [publicKey, joinedAt]));
  arrivals.set(members, came);
  return came;
}

/** Who of these people has been in the chat ever since this message. Whoever left is out, also after coming back. */
export function stillThere(people: readonly string[], members: readonly ChatPerson[], since: AnyMessage): string[] {
  // The server knows when both came. Its author's clock may be far behind, and the message may have waited.
  const sentAt = 'remote' in since ? since.remote?.createdAt : undefined;
  const time = Math.max(since.time, sentAt ?? 0);
  const came = arrivalsOf(members);
  return people.filter(person => (came.get(person) ?? Number.POSITIVE_INFINITY) <= time);
}
