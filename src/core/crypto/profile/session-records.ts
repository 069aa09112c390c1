import { sha512 } from '@noble/hashes/sha2.js';
import { parseJson } from '@/basics/json';
import { isHex, isRecord } from '@/basics/record-checks';
import { secureArchiveKey } from '@/core/crypto/archive/archive-keys';
import { hex, unhex } from '../codecs';
import { type Identity, validateIdentity } from '../identity';

export const rememberedProfileKey = (publicKey: string) => `roda.native-closed-profile.v1.${publicKey}`;
export const draftArchiveKey = (publicKey: string) => `roda.native-draft-archive.v1.${publicKey}`;

/** Media values of a restore wait under this prefix, the import's id and a number until the profile is imported. */
export const STAGE_PREFIX = 'roda.native-backup-stage:';

export type ActiveSession = { v: 1; state: 'active'; identity: Identity; login: string; url: string };

/** What remains of a profile that was signed out: enough to know it again, and none of its keys. */
export type ClosedProfile = {
  v: 1;
  /** Made anew at every sign-out. */
  id: string;
  publicKey: string;
  historyHash: string;
  login: string;
  url: string;
  deleted?: true;
};

export type ClosedSession = { v: 1; state: 'closed'; profile: ClosedProfile };

export type ProfileSession = ActiveSession | ClosedSession;

export type ActivationReason = 'login' | 'restore';

/** Stands from the first write of an import to its last: a start that finds it ends the import one way or the other. */
export type PendingProfileImport = {
  id: string;
  target: ActiveSession;
  requiresFreshSecureDevice?: boolean;
  activationReason?: ActivationReason;
};

/** The identity for a new account, made once for the sign-out named by `closedId`. */
export type RegistrationIdentityRecord = { closedId: string; identity: Identity };

export const SESSION_UNREADABLE = 'Не удалось прочитать состояние входа. Данные сохранены.';
export const ACCOUNT_UNREADABLE = 'Не удалось прочитать аккаунт.';
export const SIGN_IN_FIRST = 'Войдите в аккаунт, чтобы продолжить.';
export const OTHER_PROFILE = 'На устройстве уже есть другой профиль. Данные не заменены.';

/** Tells a returning profile without keeping its key. */
export function historyHash(identity: Identity): string {
  return hex(sha512(unhex(identity.historyKey)));
}

export function parseIdentity(value: unknown): Identity {
  const { publicKey, secretKey, historyKey } = validateIdentity(value as Identity);
  return { publicKey, secretKey, historyKey };
}

/** The identity of a stored text; a text that is no JSON is as damaged as a wrong key. */
export function readIdentity(text: string): Identity {
  return parseIdentity(parseJson(text));
}

export function readSession(text: string): ProfileSession {
  return parseSession(parseJson(text));
}

function parseSession(value: unknown): ProfileSession {
  if (!isRecord(value) || value.v !== 1) throw new Error(SESSION_UNREADABLE);
  if (value.state === 'closed') return { v: 1, state: 'closed', profile: parseClosedProfile(value.profile) };
  if (value.state !== 'active') throw new Error(SESSION_UNREADABLE);
  const identity = parseIdentity(value.identity);
  const { login, url } = value;
  if (typeof login !== 'string' || typeof url !== 'string') throw new Error(ACCOUNT_UNREADABLE);
  return { v: 1, state: 'active', identity, login, url };
}

function parseClosedProfile(value: unknown): ClosedProfile {
  if (!isRecord(value)) throw new Error(SESSION_UNREADABLE);
  const { id, publicKey, historyHash, login, url, deleted } = value;
  if (
    !isHex(publicKey, 64) ||
    !isHex(historyHash, 128) ||
    !isHex(id, 32) ||
    typeof login !== 'string' ||
    typeof url !== 'string'
  ) {
    throw new Error(SESSION_UNREADABLE);
  }
  return { v: 1, id, publicKey, historyHash, login, url, ...(deleted ? { deleted: true } : {}) };
}

export function readClosedProfile(text: string): ClosedProfile {
  return parseClosedProfile(parseJson(text));
}

export function readPendingImport(text: string): PendingProfileImport {
  const value = parseJson(text);
  if (!isRecord(value)) throw new Error(ACCOUNT_UNREADABLE);
  const { id, requiresFreshSecureDevice, activationReason } = value;
  const target = parseSession(value.target);
  if (
    target.state !== 'active' ||
    !isHex(id, 32) ||
    (requiresFreshSecureDevice !== undefined && typeof requiresFreshSecureDevice !== 'boolean') ||
    (activationReason !== undefined && activationReason !== 'login' && activationReason !== 'restore')
  ) {
    throw new Error(ACCOUNT_UNREADABLE);
  }
  return { id, target, requiresFreshSecureDevice, activationReason };
}

/** Null when the text holds no such record. Whether the identity is whole shows only when `parseIdentity` takes it. */
export function readRegistration(text: string | null): { closedId: string; identity: unknown } | null {
  const value = text === null ? null : parseJson(text);
  return isRecord(value) && typeof value.closedId === 'string'
    ? { closedId: value.closedId, identity: value.identity }
    : null;
}

/** True for the keys under which a backup may bring media values of this owner. */
export function backupMediaKey(key: string, publicKey: string): boolean {
  if (typeof key !== 'string' || key.includes('\0')) return false;
  return (
    secureArchiveKey(key, publicKey, 'blob') ||
    ['file:', 'group-file:', '', 'roda.history.v1:'].some(start => key.startsWith(`${start}${publicKey}:`))
  );
}

/** True for a key that names this owner as one of its parts. */
export function namesOwner(key: string, publicKey: string): boolean {
  return key.split(':').includes(publicKey);
}
