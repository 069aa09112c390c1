/** Somebody in a chat; a group tells when their stay began. */
export type ChatPerson = { readonly publicKey: string; readonly joinedAt?: number };

/** Who of these people has been in the chat ever since that time. Whoever left is out, also after coming back. */
export function stillThere(people: readonly string[], members: readonly ChatPerson[], since: number): string[] {
  const present = new Set(members.filter(({ joinedAt = 0 }) => joinedAt <= since).map(({ publicKey }) => publicKey));
  return people.filter(person => present.has(person));
}
