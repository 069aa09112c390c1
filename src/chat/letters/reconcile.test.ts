/*
 * Checks in two tables how stored letters follow the server's records, one for supportive letters
 * and one for those opened together. Each row saves a letter next to an unrelated one, reconciles,
 * and compares what is left with the expected changes.
 */
import { beforeEach, expect, test } from 'vitest';
import type { Identity } from '@/core/crypto/identity';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { openProfile } from '@/model/contacts/contacts.fixture';
import { listSocialLettersFor, saveSocialLetter } from '@/model/letters/letter-store';
import { letter, peer } from '@/model/letters/letters.fixture';
import type { SocialLetter } from '@/model/letters/social-letter';
import type { SocialSession } from '@/model/letters/social-state';
import type { SupportControl } from '@/model/letters/support-control';
import { reconcileSupport, reconcileTogether } from './reconcile';

const { id } = letter('1');
const serverTime = 50;
let me: Identity;

beforeEach(async () => {
  resetDevice();
  me = await openProfile();
});

/**
 * In order: what is special about the stored letter, what the server says of it, and what changes
 * in the letter, where `{}` means nothing and 'gone' that it was removed.
 */
type Case<ServerRecord> = [Partial<SocialLetter>, Partial<ServerRecord>, Partial<SocialLetter> | 'gone'];

/** Gives what has become of a letter beside which another one lies. */
async function afterwards(before: SocialLetter, reconcile: () => Promise<void>): Promise<SocialLetter | 'gone'> {
  // Has the same mode but no record at the server, so it must come through unchanged whatever
  // happens to the first.
  const other = letter('2', { mode: before.mode });
  for (const each of [before, other]) await saveSocialLetter(me, each);
  await reconcile();
  const left = await listSocialLettersFor(me);
  expect(left.at(-1)).toEqual(other);
  return left.length > 1 ? left[0]! : 'gone';
}

// Among the rows: `missing` outweighs `revoked`, a time already stored stays, a hidden letter of
// one's own goes only once it is no longer pending, and a record whose owner is neither side, or a
// letter of the other mode, changes nothing.
test.each<Case<SupportControl>>([
  [{}, { openedAt: 7 }, { recipientOpenedAt: 7 }],
  [{ from: 'peer' }, { openedAt: 7 }, { openedAt: 7 }],
  [{ from: 'peer', openedAt: 3 }, { openedAt: 7 }, { openedAt: 3 }],
  [{}, { revoked: true }, 'gone'],
  [{}, { revoked: true, missing: true }, {}],
  [{}, { hidden: true }, { senderCopyHidden: true }],
  [{ status: 'queued' }, { hidden: true }, 'gone'],
  [{ from: 'peer' }, { hidden: true }, 'gone'],
  [{}, { revoked: true, owner: 'b'.repeat(64) }, {}],
  [{ mode: 'together' }, { revoked: true }, {}],
])('a supportive letter follows the server (%#)', async (before, control, after) => {
  const stored = letter('1', before);
  const owner = stored.from === 'me' ? me.publicKey : peer;
  const controls = [{ owner, peer, id, revoked: false, hidden: false, ...control }];
  const left = await afterwards(stored, () => reconcileSupport(me, controls));
  // `toEqual` passes over keys that are undefined, so a `senderCopyHidden: undefined` set on the
  // way doesn't count as a difference.
  expect(left).toEqual(after === 'gone' ? after : { ...stored, ...after });
});

// The server's time is 50: an `openAt` of 50 opens the letter on both sides, 51 doesn't yet. One
// of 9 has passed, but opens nothing when the letter was declined or not delivered.
test.each<Case<SocialSession>>([
  [{}, { recipientSeenAt: 7 }, { recipientSeenAt: 7, seenPending: false }],
  [{}, { declinedAt: 7, openAt: 9 }, { declinedAt: 7 }],
  [{}, { openAt: serverTime }, { openedAt: serverTime, recipientOpenedAt: serverTime }],
  [{}, { openAt: serverTime + 1 }, {}],
  [{}, { openAt: 9, delivered: false }, {}],
  [{ from: 'peer', openedAt: 3 }, { openAt: 9 }, { openedAt: 3 }],
  [{ from: 'peer' }, { revoked: true }, 'gone'],
  [{}, { hidden: true }, 'gone'],
])('a letter to open together follows the server (%#)', async (before, session, after) => {
  const stored = letter('1', { mode: 'together', ...before });
  // The owner is the letter's sender; with another one the record would get a different ref and
  // not be found.
  const owner = stored.from === 'me' ? me.publicKey : peer;
  const sessions = [{ id, owner, peer, delivered: true, ownReadyUntil: 0, peerReadyUntil: 0, ...session }];
  const state = { serverTime, intents: [], matches: [], sessions };
  const left = await afterwards(stored, () => reconcileTogether(me, state));
  expect(left).toEqual(after === 'gone' ? after : { ...stored, ...after });
});
