import { parseJsonRecord } from '@/basics/json';
import { sharedTime } from '@/basics/shared-time';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';

/**
 * Which live locations were begun on this device: it alone tells where it is. Histories come to other devices too, in a
 * backup for one. This record doesn't: backups take what begins as the records of a profile do.
 */
const keyOf = (owner: string) => `rivu.shared-here.v1:${owner}`;

/** When each of them ends, by the contact and the message. */
type Ends = { readonly [location: string]: number };

/** The messages in the chat with `peer` whose live location began here. */
export async function readSharedHere(owner: string, peer: string): Promise<Set<string>> {
  const names = Object.keys(parse(await socialLetterStorage.get(keyOf(owner))));
  return new Set(names.filter(name => name.startsWith(`${peer}:`)).map(name => name.slice(peer.length + 1)));
}

export function noteSharedHere(owner: string, peer: string, id: string, expiresAt: number): Promise<void> {
  return change(owner, ends => ({ ...ends, [`${peer}:${id}`]: expiresAt }));
}

/** These people follow the user no longer, also once they are let in again. */
export function forgetSharedHere(owner: string, peers: readonly string[]): Promise<void> {
  return change(owner, ends =>
    Object.fromEntries(Object.entries(ends).filter(([name]) => !peers.includes(name.split(':', 1)[0]!))),
  );
}

function change(owner: string, edit: (ends: Ends) => Ends): Promise<void> {
  return socialLetterStorage.change(keyOf(owner), stored => {
    const now = sharedTime();
    const running = Object.entries(edit(parse(stored))).filter(([, end]) => end > now);
    return running.length ? JSON.stringify(Object.fromEntries(running)) : null;
  });
}

function parse(stored: string | null): Ends {
  return (parseJsonRecord(stored) ?? {}) as Ends;
}
