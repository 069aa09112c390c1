import { isHex, isIdentifier, isIntegerWithin, isRecord } from '@/basics/record-checks';
import { isBoolean, isEpochTime, isOptional } from './envelope-checks';

/** What the server knows of the letters that two people open together, as one of them sees it. */
export type SocialState = {
  serverTime: number;
  intents: SocialIntent[];
  matches: SocialIntent[];
  sessions: SocialSession[];
};

export type SocialIntent = { id: string; peer: string; expires: number };

/** The state of one letter. A member that isn't set is absent. */
export type SocialSession = {
  id: string;
  /** Who sent the letter. */
  owner: string;
  /** The counterpart of whoever asks: of a letter that was received it is the sender too. */
  peer: string;
  delivered: boolean;
  /** Server times: a side waits at the letter while its own one lies ahead. */
  ownReadyUntil: number;
  peerReadyUntil: number;
  /** When both open it. */
  openAt?: number;
  revoked?: boolean;
  hidden?: boolean;
  recipientSeenAt?: number;
  declinedAt?: number;
};

const MOST_INTENTS = 500;
const MOST_SESSIONS = 1000;

export function parseSocialState(value: unknown): SocialState {
  if (isRecord(value)) {
    const { serverTime, intents, matches, sessions } = value;
    if (
      isEpochTime(serverTime) &&
      isListWithin(intents, MOST_INTENTS) &&
      isListWithin(matches, MOST_INTENTS) &&
      isListWithin(sessions, MOST_SESSIONS)
    ) {
      const parsed = sessions.map(parseSession);
      return { serverTime, intents: intents.map(parseIntent), matches: matches.map(parseIntent), sessions: parsed };
    }
  }
  throw new Error('Неверный ответ раздела «Вместе».');
}

function parseSession(value: unknown): SocialSession {
  if (!isRecord(value)) throw invalidSession();
  const { id, owner, peer, delivered, ownReadyUntil, peerReadyUntil } = value;
  const { openAt, revoked, hidden, recipientSeenAt, declinedAt } = value;
  if (
    !isHex(id, 32) ||
    !isIdentifier(owner, 64) ||
    !isIdentifier(peer, 64) ||
    typeof delivered !== 'boolean' ||
    !isIntegerWithin(ownReadyUntil, 0) ||
    !isIntegerWithin(peerReadyUntil, 0) ||
    !isOptional(openAt, isEpochTime) ||
    !isOptional(revoked, isBoolean) ||
    !isOptional(hidden, isBoolean) ||
    !isOptional(recipientSeenAt, isEpochTime) ||
    !isOptional(declinedAt, isEpochTime)
  ) {
    throw invalidSession();
  }
  return {
    id,
    owner,
    peer,
    delivered,
    ownReadyUntil,
    peerReadyUntil,
    ...(openAt !== undefined && { openAt }),
    ...(revoked !== undefined && { revoked }),
    ...(hidden !== undefined && { hidden }),
    ...(recipientSeenAt !== undefined && { recipientSeenAt }),
    ...(declinedAt !== undefined && { declinedAt }),
  };
}

function parseIntent(value: unknown): SocialIntent {
  if (!isRecord(value) || !isHex(value.id, 32) || !isIdentifier(value.peer, 64) || !isEpochTime(value.expires)) {
    throw new Error('Неверные данные совпадения.');
  }
  return { id: value.id, peer: value.peer, expires: value.expires };
}

function isListWithin(value: unknown, most: number): value is unknown[] {
  return Array.isArray(value) && value.length <= most;
}

function invalidSession(): Error {
  return new Error('Неверные данные совместного открытия.');
}
