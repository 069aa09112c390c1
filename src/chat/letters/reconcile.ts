/*
 * Carries the server's records over into the stored letters, for both modes by the same two steps:
 * first the letters that stay are rewritten, then those that have to go are removed.
 * `afterControl` and `afterSession` decide this from a letter and its record alone. A letter
 * without a record stays as it is.
 */
import type { Identity } from '@/core/crypto/identity';
import { changeSocialLetters, listSocialLettersFor, removeSocialLetter } from '@/model/letters/letter-store';
import { type SocialLetter, socialLetterRef } from '@/model/letters/social-letter';
import type { SocialSession, SocialState } from '@/model/letters/social-state';
import type { SupportControl } from '@/model/letters/support-control';
import { byLetter } from './letter-refs';

/** Brings what the server knows of supportive letters into the stored ones. */
export async function reconcileSupport(identity: Identity, controls: readonly SupportControl[]): Promise<void> {
  await reconcile(identity, 'support', byLetter(identity, controls), afterControl);
}

/** Brings what the server knows of letters that two people open together into the stored ones. */
export async function reconcileTogether(identity: Identity, { sessions, serverTime }: SocialState): Promise<void> {
  await reconcile(identity, 'together', byLetter(identity, sessions), (letter, session) =>
    afterSession(letter, session, serverTime),
  );
}

/** `next` gives a letter as it is by now, or nothing when it has to go. */
async function reconcile<ServerRecord>(
  identity: Identity,
  mode: SocialLetter['mode'],
  known: ReadonlyMap<string, ServerRecord>,
  next: (letter: SocialLetter, record: ServerRecord) => SocialLetter | undefined,
): Promise<void> {
  if (!known.size) return;
  const nextOf = (letter: SocialLetter) => {
    // The mode is compared too, so a record never touches a letter of the other mode that has the
    // same ref.
    const record = letter.mode === mode && known.get(socialLetterRef(letter));
    return record ? next(letter, record) : letter;
  };
  // A letter that has to go is kept unchanged here and removed below. There `nextOf` runs a second
  // time, on letters already rewritten, so the rules must give the same verdict when applied
  // twice.
  await changeSocialLetters(identity, letters => letters.map(letter => nextOf(letter) ?? letter));
  for (const letter of await listSocialLettersFor(identity)) {
    if (!nextOf(letter)) await removeSocialLetter(identity, letter);
  }
}

function afterControl(letter: SocialLetter, control: SupportControl): SocialLetter | undefined {
  const { missing, revoked, hidden, openedAt } = control;
  // Comes before `revoked` and `hidden`: a letter that the server doesn't know is never removed on
  // its word.
  if (missing) return letter;
  if (revoked || hidden) {
    const isOnItsWay = letter.from === 'me' && letter.status === 'pending' && !letter.secureFailure;
    // An own letter that has yet to leave is only marked when hidden. Once its status is no longer
    // 'pending', the same record removes it; a revoked one goes at once.
    return isOnItsWay && !revoked ? { ...letter, senderCopyHidden: true } : undefined;
  }
  if (openedAt === undefined) return letter;
  // The first time stored wins: a letter opened here at 3 keeps that when the server says 7. For
  // an own letter the mark of a hidden copy is cleared as well, since the record no longer says
  // so.
  return letter.from === 'peer'
    ? { ...letter, openedAt: letter.openedAt ?? openedAt }
    : { ...letter, recipientOpenedAt: letter.recipientOpenedAt ?? openedAt, senderCopyHidden: undefined };
}

function afterSession(letter: SocialLetter, session: SocialSession, serverTime: number): SocialLetter | undefined {
  const { revoked, hidden, delivered, openAt, declinedAt, recipientSeenAt } = session;
  if (revoked || hidden) return undefined;
  const next = { ...letter, declinedAt: letter.declinedAt ?? declinedAt };
  if (recipientSeenAt !== undefined && letter.recipientSeenAt === undefined) {
    next.recipientSeenAt = recipientSeenAt;
    // The server knows by now, so `reportSeen` passes this letter over.
    next.seenPending = false;
  }
  // Measured by the server's clock, not this device's: with `openAt` 90 a letter stays closed at
  // 89 and is open at 90.
  const isOpen = delivered && declinedAt === undefined && openAt !== undefined && openAt <= serverTime;
  if (isOpen && letter.openedAt === undefined) {
    // Both sides get the agreed moment, not the time at which this device heard of it.
    next.openedAt = openAt;
    next.recipientOpenedAt = openAt;
  }
  return next;
}
