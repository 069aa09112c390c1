import type { AnyMessage } from '../messages/message-records';

/** Somebody in a chat; a group tells when their stay began. */
export type ChatPerson = { readonly publicKey: string; readonly joinedAt?: number };

/** Who of these people has been in the chat ever since this message. Whoever left is out, also after coming back. */
export function stillThere(people: readonly string[], members: readonly ChatPerson[], since: AnyMessage): string[] {
  // The server knows when both came. Its author's clock may be far behind, and the message may have waited.
  const sentAt = 'remote' in since ? since.remote?.createdAt : undefined;
  const time = Math.max(since.time, sentAt ?? 0);
  const present = new Set(members.filter(({ joinedAt = 0 }) => joinedAt <= time).map(({ publicKey }) => publicKey));
  return people.filter(person => present.has(person));
}
