import { createListeners } from '@/basics/listeners';
import { sharedTime } from '@/basics/shared-time';
import type { Identity } from '@/core/crypto/identity';
import { getIdentity, random } from '@/core/crypto/profile/native-profile';
import { chatHistoryKey, lettersKey } from '@/core/crypto/profile/stored-keys';
import { readLocalHistory, writeLocalHistory } from '@/core/storage/history/history-envelope';
import { assertPairWritable, pairEpoch } from '@/core/storage/history/pair-state';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { removeAttachment } from '@/core/storage/media/attachment-store';
import { removeVoice } from '@/core/storage/media/voice-store';
import { sameRecord } from '../messages/history-lists';
import type { SecureFailure } from '../messages/message-records';
import {
  hasLeft,
  type LetterRef,
  type LetterStatus,
  mergeSocialLetter,
  parseSocialLetters,
  type SocialLetter,
  socialHomeNotice,
  socialLetterRef,
} from './social-letter';

type Letters = readonly SocialLetter[];

/** The letters as they were read last: an unchanged list is neither opened nor checked again. */
const lastRead = new WeakMap<Identity, { text: string; letters: Letters }>();
const listeners = createListeners();

export function socialLettersKey({ publicKey }: Pick<Identity, 'publicKey'>): string {
  return lettersKey(publicKey);
}

/** The stored letters of a profile, in the order in which they came. */
export async function listSocialLettersFor(identity: Identity): Promise<SocialLetter[]> {
  return openLetters(await socialLetterStorage.get(socialLettersKey(identity)), identity).map(copyOf);
}

export async function findSocialLetter(identity: Identity, letter: LetterRef): Promise<SocialLetter | undefined> {
  const ref = socialLetterRef(letter);
  return (await listSocialLettersFor(identity)).find(each => socialLetterRef(each) === ref);
}

export async function listSocialLetters(): Promise<SocialLetter[]> {
  return listSocialLettersFor(await getIdentity());
}

/** Calls `listener` after every change of the letters, of whatever profile. What it throws changes nothing any more. */
export function watchSocialLetters(listener: () => void): () => void {
  return listeners.add(() => {
    try {
      listener();
    } catch {}
  });
}

/** Adds a letter, or what this copy of it knows. Fails when the contact is removed meanwhile. */
export function saveSocialLetter(identity: Identity, letter: SocialLetter): Promise<void> {
  const epoch = pairEpoch(identity.publicKey, letter.peer);
  return changeSocialLetters(identity, letters => {
    assertPairWritable(identity.publicKey, letter.peer, epoch);
    return mergeSocialLetter(letters, letter);
  });
}

/** For own letters to `peer`. `guard` fails when the change is no longer wanted. */
export function setSocialStatus(
  identity: Identity,
  peer: string,
  ids: readonly string[],
  status: LetterStatus,
  guard: () => void = () => {},
): Promise<void> {
  const named = new Set(ids);
  return changeSocialLetters(identity, letters => {
    guard();
    return letters
      .filter(letter => letter.from === 'me' && letter.peer === peer && named.has(letter.id))
      .reduce<Letters>((merged, letter) => mergeSocialLetter(merged, { ...letter, status }), letters);
  });
}

/** Notes why an own secure letter will never leave. `guard` fails when the change is no longer wanted. */
export async function failSocialDelivery(
  identity: Identity,
  peer: string,
  { room, device, id, reason }: { room: string; device: string; id: string; reason: SecureFailure },
  guard: () => void,
): Promise<void> {
  await changeSocialLetters(identity, letters => {
    guard();
    const letter = letters.find(each => each.from === 'me' && each.peer === peer && each.id === id);
    if (!letter) return letters;
    if (letter.secureRoom !== room || letter.secureSender !== device) {
      throw new Error('Источник неотправленного конверта изменился.');
    }
    if (hasLeft(letter)) throw new Error('Доставленный конверт нельзя пометить неотправленным.');
    return mergeSocialLetter(letters, { ...letter, secureFailure: reason });
  });
}

/** `refs` are those of `socialLetterRef`. */
export function setMailboxFavorites(identity: Identity, refs: ReadonlySet<string>, favorite: boolean): Promise<void> {
  return changeSocialLetters(identity, letters =>
    letters.map(letter =>
      refs.has(socialLetterRef(letter)) ? { ...letter, favorite: favorite || undefined } : letter,
    ),
  );
}

/** Notes that the open profile opens a letter now, unless it has before. */
export async function markSocialOpened(letter: LetterRef): Promise<void> {
  const ref = socialLetterRef(letter);
  await changeSocialLetters(await getIdentity(), letters => {
    const stored = letters.find(each => socialLetterRef(each) === ref);
    if (!stored) throw new Error('Конверт уже отсутствует на устройстве.');
    return mergeSocialLetter(letters, { ...stored, openedAt: stored.openedAt ?? sharedTime() });
  });
}

/** Notes that a letter was on screen, still closed. */
export function recordSocialVisible(identity: Identity, ref: string): Promise<void> {
  return changeSocialLetter(identity, ref, letter => {
    const { from, mode, recipientSeenAt, declinedAt } = letter;
    const isNews = from === 'peer' && mode === 'together' && recipientSeenAt === undefined && declinedAt === undefined;
    return { ...noticed(letter), ...(isNews && { seenPending: true }) };
  });
}

/** Dismisses the notices on the home screen, all or those about one contact. */
export function markSocialHomeSeen(identity: Identity, peer?: string): Promise<void> {
  return changeSocialLetters(identity, letters =>
    letters.map(letter => (peer === undefined || letter.peer === peer ? noticed(letter) : letter)),
  );
}

/** Deletes a letter with its media and what waits to be sent of it. To remove it again does no harm. */
export async function removeSocialLetter(identity: Identity, letter: LetterRef): Promise<void> {
  const { peer, from, id } = letter;
  await removeAttachment(identity, peer, from, id);
  await removeVoice(identity, peer, from, id);
  if (from === 'me') {
    const outbox = `${chatHistoryKey(identity.publicKey, peer)}:outbox:${id}`;
    await socialLetterStorage.change(outbox, () => null);
  }
  const ref = socialLetterRef(letter);
  await changeSocialLetters(identity, letters => letters.filter(each => socialLetterRef(each) !== ref));
}

/** Deletes the letters exchanged with a contact, if `isDue` still says so when their turn comes. Their media stay. */
export function removePeerLetters(identity: Identity, peer: string, isDue: () => boolean = () => true): Promise<void> {
  return changeSocialLetters(identity, letters => (isDue() ? letters.filter(letter => letter.peer !== peer) : letters));
}

/** Changes one letter, by the reference of `socialLetterRef`, if it is still there. */
export function changeSocialLetter(
  identity: Identity,
  ref: string,
  change: (letter: SocialLetter) => SocialLetter,
): Promise<void> {
  return changeSocialLetters(identity, letters =>
    letters.map(letter => (socialLetterRef(letter) === ref ? change(letter) : letter)),
  );
}

/**
 * The one way to change the letters of a profile: `change` makes the next list of the present one, and never changes that
 * itself. Without a difference nothing is written.
 */
export async function changeSocialLetters(identity: Identity, change: (letters: Letters) => Letters): Promise<void> {
  const key = socialLettersKey(identity);
  let isChanged = false;
  await socialLetterStorage.change(key, text => {
    const letters = openLetters(text, identity);
    const next = change(letters);
    isChanged = !sameRecord(letters, next);
    return isChanged ? writeLocalHistory(key, next, identity, random) : text;
  });
  if (isChanged) listeners.notify();
}

function openLetters(text: string | null, identity: Identity): Letters {
  if (text === null) return [];
  const known = lastRead.get(identity);
  if (known?.text === text) return known.letters;
  const letters = parseSocialLetters(readLocalHistory(socialLettersKey(identity), text, identity));
  lastRead.set(identity, { text, letters });
  return letters;
}

/** Callers may change what they get; the list that is remembered here stays as it was read. */
function copyOf(letter: SocialLetter): SocialLetter {
  const { attachment, voice, bundle } = letter;
  return {
    ...letter,
    ...(attachment && { attachment: { ...attachment } }),
    ...(voice && { voice: { ...voice } }),
    ...(bundle && { bundle: bundle.map(item => ({ ...item })) }),
  };
}

function noticed(letter: SocialLetter): SocialLetter {
  return socialHomeNotice(letter) ? { ...letter, homeNoticeSeen: true } : letter;
}
