/*
 * Reads and prunes the stored envelopes of one identity. Both exported functions derive the same
 * key from the public key and pass the stored text through `openLetters`, which opens it with that
 * identity and checks its shape before anything is returned or filtered.
 */
import { isRecord } from '@/basics/record-checks';
import type { Identity } from '@/core/crypto/identity';
import { random } from '@/core/crypto/profile/native-profile';
import { readLocalHistory, writeLocalHistory } from '@/core/storage/history/history-envelope';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import type { HistoryRef } from '../messages/message-records';

/** Names an envelope that was exchanged with `peer`. */
export type LetterRef = HistoryRef & { peer: string };

export function socialLettersKey({ publicKey }: Pick<Identity, 'publicKey'>): string {
  return `roda.social-letters.v1:${publicKey}`;
}

/** The stored envelopes of a profile. */
export async function listSocialLettersFor(identity: Identity): Promise<LetterRef[]> {
  return openLetters(await socialLetterStorage.get(socialLettersKey(identity)), identity);
}

/** Deletes the envelopes exchanged with a contact, if `isDue` still says so when their turn comes. Their media stay. */
export function removePeerLetters(identity: Identity, peer: string, isDue: () => boolean = () => true): Promise<void> {
  const key = socialLettersKey(identity);
  return socialLetterStorage.change(key, text => {
    // Asked inside the change and not before it, since the answer may turn while the call waits. A
    // no returns the text unopened.
    if (!isDue()) return text;
    const letters = openLetters(text, identity);
    const others = letters.filter(letter => letter.peer !== peer);
    // When nothing of `peer` was in the list, the old text goes back as it is instead of being
    // written anew.
    return others.length === letters.length ? text : writeLocalHistory(key, others, identity, random);
  });
}

function openLetters(text: string | null, identity: Identity): LetterRef[] {
  const letters = text === null ? [] : readLocalHistory(socialLettersKey(identity), text, identity);
  // Null counts as an empty list, but one bad entry fails the whole list, so a removal stops here
  // before it writes.
  if (!Array.isArray(letters) || !letters.every(isLetter)) throw new Error('Повреждённое хранилище конвертов.');
  return letters;
}

function isLetter(value: unknown): value is LetterRef {
  return (
    isRecord(value) &&
    typeof value.peer === 'string' &&
    typeof value.id === 'string' &&
    (value.from === 'me' || value.from === 'peer')
  );
}
