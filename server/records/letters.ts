import { readId, readKey } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import type { Request, Server } from '../ground/server';
import { idTaken, withdrawEnvelope } from './inbox';
import { hasBlocked, isPaired, requirePair } from './pairs';

/** Supportive letters are opened by their recipient alone, the others by both sides at one moment. */
export type LetterKind = 'support' | 'together';

/**
 * What the server knows of a letter, whose content travels as an envelope or file under the same id. It lives as long as the
 * pair: who was away for long learns that a letter was taken back.
 */
export type Letter = {
  readonly owner: string;
  readonly id: string;
  readonly recipient: string;
  readonly kind: LetterKind;
  readonly created: number;
  readonly delivered: 0 | 1;
  readonly revoked: 0 | 1;
  readonly ownerHidden: 0 | 1;
  readonly recipientHidden: 0 | 1;
  readonly seenAt: number | null;
  readonly declinedAt: number | null;
  /** Until when a side waits at the letter. */
  readonly ownerReady: number;
  readonly recipientReady: number;
  /** When it was opened, or will be. */
  readonly openAt: number | null;
};

export const letterTables = `
  CREATE TABLE IF NOT EXISTS letters (
    owner TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
    id TEXT NOT NULL,
    recipient TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
    kind TEXT NOT NULL,
    created INTEGER NOT NULL,
    delivered INTEGER NOT NULL,
    revoked INTEGER NOT NULL,
    ownerHidden INTEGER NOT NULL,
    recipientHidden INTEGER NOT NULL,
    seenAt INTEGER,
    declinedAt INTEGER,
    ownerReady INTEGER NOT NULL,
    recipientReady INTEGER NOT NULL,
    openAt INTEGER,
    PRIMARY KEY (owner, id)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS letters_by_recipient ON letters (recipient, created);`;

const MOST_LETTERS_A_DAY = 1000;
/** Of one author with one recipient, whose app has places for 500 letters: some are left for everybody else. */
const MOST_TO_ONE = 450;
/** As many as one reply may hold. */
const MOST_LISTED = 1000;

/** A letter as a client names it. `peer` is the other side of whoever asks, and not always there. */
export type LetterRef = {
  readonly owner: string;
  readonly id: string;
  readonly peer: string;
};

export function readRef({ owner, peer, id }: Request['body'], caller: string): LetterRef {
  const author = readKey(owner);
  return { owner: author, id: readId(id), peer: author === caller ? readKey(peer) : author };
}

/** Nothing is left for those who have parted. */
const LETTERS = `SELECT letters.* FROM letters
  CROSS JOIN pairs ON pairs.owner = letters.owner AND peer = recipient AND active = 1`;

/** The letter under this name, as far as it concerns the caller. */
export function findLetter({ sql }: Server, caller: string, owner: string, id: string): Letter | undefined {
  return sql<Letter>(`${LETTERS} WHERE letters.owner = ? AND id = ? AND ? IN (letters.owner, recipient)`).get(
    owner,
    id,
    caller,
  );
}

/** The latest with each contact: whoever sends too many of them hides none of the others. */
export function lettersOf({ sql }: Server, person: string, kind: LetterKind): Letter[] {
  return sql<Letter>(
    `${LETTERS} WHERE @person IN (letters.owner, recipient) AND kind = @kind ORDER BY ROW_NUMBER() OVER (
       PARTITION BY iif(letters.owner = @person, recipient, letters.owner) ORDER BY created DESC), created DESC
     LIMIT ${MOST_LISTED}`,
  ).all({ person, kind });
}

export function changeLetter(server: Server, letter: Letter, changes: Partial<Letter>): Letter {
  const changed = { ...letter, ...changes };
  const columns = Object.keys(changed);
  server
    .sql(`INSERT OR REPLACE INTO letters (${columns}) VALUES (${columns.map(column => `@${column}`)})`)
    .run(changed);
  const { owner, recipient } = letter;
  // Whomever somebody has blocked can't keep their phone busy.
  const isListening = (person: string) => !hasBlocked(server, person, person === owner ? recipient : owner);
  server.events.changed([owner, recipient].filter(isListening), 'social');
  return changed;
}

/** Before the letter itself is sent. The same again changes nothing. */
export function announceLetter(server: Server, kind: LetterKind, body: Request['body'], owner: string): Letter {
  const peer = readKey(body.peer);
  const id = readId(body.id);
  requirePair(server, owner, peer, body.pairEpoch);
  const held = findLetter(server, owner, owner, id);
  if (held && (held.kind !== kind || held.recipient !== peer)) throw idTaken();
  if (held) return held;
  requirePlace(server, owner, peer);
  countLetter(server, owner);
  // The sender isn't told of the block.
  const recipientHidden = hasBlocked(server, peer, owner) ? 1 : 0;
  return changeLetter(server, newLetter(server, kind, { owner, peer, id }), { recipientHidden });
}

function requirePlace({ sql }: Server, owner: string, recipient: string): void {
  const { kept } = sql<{ kept: number }>(
    'SELECT count(*) AS kept FROM letters WHERE recipient = ? AND owner = ? AND NOT revoked AND NOT recipientHidden',
  ).get(recipient, owner)!;
  if (kept >= MOST_TO_ONE) {
    throw new Refusal(409, 'У этого контакта слишком много ваших конвертов. Новый уйдёт, когда старых станет меньше.');
  }
}

function countLetter({ tries }: Server, owner: string): void {
  tries.spend(`letters of ${owner}`, MOST_LETTERS_A_DAY, 86_400_000);
}

/** The author takes a letter back, with whatever of it still waits for its recipient. */
export function revokeLetter(server: Server, kind: LetterKind, { owner, peer, id }: LetterRef): Letter {
  const held = findLetter(server, owner, owner, id);
  if (held && openedAt(server, held) !== undefined) throw new Refusal(409, 'Конверт уже открыт.');
  if (!held) countLetter(server, owner);
  withdrawEnvelope(server, held?.recipient ?? peer, owner, id);
  const letter = held ?? newLetter(server, kind, { owner, peer, id });
  const changes = { revoked: 1, ownerHidden: 1 } as const;
  // Taken back before the server had heard of it: it will be refused when it comes after all.
  return held || isPaired(server, owner, peer) ? changeLetter(server, letter, changes) : { ...letter, ...changes };
}

/** Takes the caller's own copy away. */
export function hideLetter(server: Server, letter: Letter, caller: string): Letter {
  return changeLetter(server, letter, caller === letter.owner ? { ownerHidden: 1 } : { recipientHidden: 1 });
}

/** A letter of which nothing is known yet. */
export function newLetter({ now }: Server, kind: LetterKind, { owner, peer, id }: LetterRef): Letter {
  return {
    owner,
    id,
    recipient: peer,
    kind,
    created: now(),
    delivered: 0,
    revoked: 0,
    ownerHidden: 0,
    recipientHidden: 0,
    seenAt: null,
    declinedAt: null,
    ownerReady: 0,
    recipientReady: 0,
    openAt: null,
  };
}

/** The moment of a coming opening. It is off when one side left before it, or when the letter was taken back or declined. */
export function openingOf({ now }: Server, letter: Letter): number | undefined {
  const { kind, openAt, ownerReady, recipientReady, revoked, declinedAt } = letter;
  if (openAt === null || revoked || declinedAt !== null) return undefined;
  const hasLeft = (until: number) => until < openAt && until <= now();
  return kind === 'together' && (hasLeft(ownerReady) || hasLeft(recipientReady)) ? undefined : openAt;
}

/** When a letter was opened, once it is. */
export function openedAt(server: Server, letter: Letter): number | undefined {
  const opening = openingOf(server, letter);
  return opening !== undefined && opening <= server.now() ? opening : undefined;
}
