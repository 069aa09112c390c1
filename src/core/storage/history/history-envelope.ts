import { throwIfAborted } from '@/basics/abort';
import { parseJson } from '@/basics/json';
import { isExactRecord, isHex, isIdentifier, isRecord } from '@/basics/record-checks';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal, encryptLocalSerialized } from '@/core/crypto/local-sealing';
import { lettersKey } from '@/core/crypto/profile/stored-keys';
import type { RandomSource } from '@/platform/random';
import { type HistoryKind, type MovedRow, mostRowsOfChat, protect, restore, UNREADABLE_HISTORY } from './key-material';

/** Kept in the marker of a profile whose histories all have the form of this file. */
export const LOCAL_CONTENT_LAYOUT = 1;

/**
 * A stored history: its messages are plain, so that it can be compared, split and merged without opening anything.
 * The keys to other content are taken out of them and sealed in `secrets`. The text begins with `v` and `kind` in
 * this order, which others know it by.
 */
export type LocalHistoryEnvelope = {
  v: 1;
  kind: 'rivu-local-history-plain';
  owner: string;
  storageKey: string;
  value: unknown;
  secrets?: string;
};

type LocalHistorySecrets = {
  v: 1;
  kind: 'rivu-local-history-secrets';
  owner: string;
  storageKey: string;
  rows: MovedRow[];
};

export type EncryptHistory = (
  value: unknown,
  identity: Identity,
  random: RandomSource,
  signal?: AbortSignal,
) => Promise<string>;

/** Gets the JSON of `text` as well where it has been parsed already. */
export type DecryptHistory = (
  text: string,
  identity: Identity,
  signal?: AbortSignal,
  parsed?: unknown,
) => Promise<unknown>;

const ABORTED = 'Операция отменена.';
const MOST_ROWS_AT_ONCE = 100;

const PERSONAL_KEY = /^roda\.history\.v1:([0-9a-f]{64}):[0-9a-f]{64}:(?:vps-relay|p2p-vps|p2p-offline)$/;
const GROUP_KEY = /^roda\.group-history\.v1:([0-9a-f]{64}):[0-9a-f]{32}:[0-9a-f]{32}$/;

/** Which history of `owner` a key holds. The keys beside a history (its outbox, its deletion marks) hold none. */
export function localHistoryKind(key: string, owner: string): HistoryKind | undefined {
  if (!isHex(owner, 64)) return undefined;
  if (PERSONAL_KEY.exec(key)?.[1] === owner) return 'personal';
  if (GROUP_KEY.exec(key)?.[1] === owner) return 'group';
  return key === lettersKey(owner) ? 'social' : undefined;
}

export function isLocalHistoryKey(key: string, owner: string): boolean {
  return localHistoryKind(key, owner) !== undefined;
}

/** What the keys of all histories of `owner` begin with. */
export function localHistoryPrefixes(owner: string): string[] {
  if (!isHex(owner, 64)) throw new Error(UNREADABLE_HISTORY);
  return [`roda.history.v1:${owner}:`, `roda.group-history.v1:${owner}:`, lettersKey(owner)];
}

export function localContentLayoutKey(owner: string): string {
  if (!isIdentifier(owner, 64)) throw new Error('Неверный профиль.');
  return `rivu.local-layout.v1:${owner}`;
}

/** The text to store for a history. `value` stays as it is. */
export function writeLocalHistory(key: string, value: unknown, identity: Identity, random: RandomSource): string {
  const { plain, secrets } = separated(key, value, identity);
  if (secrets === undefined) return plain;
  const sealed = sealedBefore(key, secrets, identity) ?? encryptLocalSerialized(secrets, identity, random);
  rememberSealing(key, secrets, sealed, identity);
  return withSecrets(plain, sealed);
}

/** `writeLocalHistory` that seals through `encrypt`. `value` may change once the call has returned. */
export async function writeLocalHistoryAsync(
  key: string,
  value: unknown,
  identity: Identity,
  random: RandomSource,
  encrypt: EncryptHistory,
  signal?: AbortSignal,
): Promise<string> {
  throwIfAborted(signal, ABORTED);
  const { plain, secrets } = separated(key, value, identity);
  if (secrets === undefined) return plain;
  const sealed = sealedBefore(key, secrets, identity) ?? (await encrypt(JSON.parse(secrets), identity, random, signal));
  throwIfAborted(signal, ABORTED);
  rememberSealing(key, secrets, sealed, identity);
  return withSecrets(plain, sealed);
}

/** The history of a stored text. The older form, sealed as a whole, comes back as it was sealed: check its shape. */
export function readLocalHistory(key: string, text: string, identity: Identity): unknown {
  const stored = envelope(text, key, identity);
  return stored.envelope ? openedNow(stored.envelope, identity) : decryptLocal(text, identity);
}

/** `readLocalHistory` that opens through `decrypt`. */
export async function readLocalHistoryAsync(
  key: string,
  text: string,
  identity: Identity,
  decrypt: DecryptHistory,
  signal?: AbortSignal,
): Promise<unknown> {
  throwIfAborted(signal, ABORTED);
  const stored = envelope(text, key, identity);
  if (!stored.envelope) {
    const value = await decrypt(text, identity, signal, stored.parsed);
    throwIfAborted(signal, ABORTED);
    return value;
  }
  const { secrets } = stored.envelope;
  const record = secrets === undefined ? undefined : await decrypt(secrets, identity, signal);
  throwIfAborted(signal, ABORTED);
  return opened(stored.envelope, record);
}

/**
 * Puts their keys back into the messages of a personal history that was read without its envelope. Gives the rows of the
 * side record: where each key stands.
 */
export async function openPersonalMessages(
  key: string,
  messages: unknown[],
  secrets: string,
  identity: Identity,
  decrypt: DecryptHistory,
  signal?: AbortSignal,
): Promise<readonly MovedRow[]> {
  const record = secrets ? await decrypt(secrets, identity, signal) : undefined;
  throwIfAborted(signal, ABORTED);
  const stored: LocalHistoryEnvelope = {
    v: 1,
    kind: 'rivu-local-history-plain',
    owner: identity.publicKey,
    storageKey: key,
    value: messages,
  };
  opened(secrets ? { ...stored, secrets } : stored, record);
  return record ? (record as LocalHistorySecrets).rows : [];
}

/** The sealed side record of a personal history of so many messages, for `rows` as the record has them. */
export async function sealPersonalKeys(
  key: string,
  rows: MovedRow[],
  messages: number,
  identity: Identity,
  random: RandomSource,
  encrypt: EncryptHistory,
  signal?: AbortSignal,
): Promise<string> {
  if (rows.length === 0) return '';
  if (rows.length > mostRowsOfChat(messages)) throw new Error(UNREADABLE_HISTORY);
  const record = secretsRecord(key, rows, identity);
  // To hand a small one over would take longer than to seal it.
  return rows.length > MOST_ROWS_AT_ONCE
    ? encrypt(record, identity, random, signal)
    : encryptLocal(record, identity, random);
}

/** Turns the older form into the present one. A text in the present form is proved whole; other keys pass untouched. */
export function migrateHistoryRecord(key: string, text: string, identity: Identity, random: RandomSource): string {
  if (!isLocalHistoryKey(key, identity.publicKey)) return text;
  const stored = envelope(text, key, identity);
  if (!stored.envelope) return writeLocalHistory(key, decryptLocal(text, identity), identity, random);
  openedNow(stored.envelope, identity);
  return text;
}

/** Fails unless the key is that of a history of `owner` and the value looks like one of its kind. */
function shape(key: string, owner: string, value: unknown): HistoryKind {
  const kind = localHistoryKind(key, owner);
  const messages = kind === 'group' ? isRecord(value) && value.messages : value;
  if (!kind || !Array.isArray(messages)) throw new Error(UNREADABLE_HISTORY);
  return kind;
}

/** The text of the envelope without `secrets`, and the text to seal in there if there is any. */
function separated(key: string, value: unknown, identity: Identity): { plain: string; secrets?: string } {
  const owner = identity.publicKey;
  const { plain, rows } = protect(value, shape(key, owner, value), false);
  const whole: LocalHistoryEnvelope = {
    v: 1,
    kind: 'rivu-local-history-plain',
    owner,
    storageKey: key,
    value: plain,
  };
  if (rows.length === 0) return { plain: JSON.stringify(whole) };
  return { plain: JSON.stringify(whole), secrets: JSON.stringify(secretsRecord(key, rows, identity)) };
}

function secretsRecord(key: string, rows: MovedRow[], { publicKey }: Identity): LocalHistorySecrets {
  return { v: 1, kind: 'rivu-local-history-secrets', owner: publicKey, storageKey: key, rows };
}

function withSecrets(plain: string, sealed: string): string {
  return `${plain.slice(0, -1)},"secrets":${JSON.stringify(sealed)}}`;
}

/** The JSON of a stored history, or of a part of it. */
export function parseHistoryText(text: string): unknown {
  const value = parseJson(text);
  if (value === undefined) throw new Error(UNREADABLE_HISTORY);
  return value;
}

/** Recognises a stored text. Without an envelope it is of the older form, and `parsed` is its JSON. */
function envelope(
  text: string,
  key: string,
  identity: Identity,
): { envelope: LocalHistoryEnvelope } | { envelope?: undefined; parsed: unknown } {
  const owner = identity.publicKey;
  if (!isLocalHistoryKey(key, owner)) throw new Error(UNREADABLE_HISTORY);
  const parsed = parseHistoryText(text);
  if (!isRecord(parsed) || parsed.kind !== 'rivu-local-history-plain') return { parsed };
  if (
    !isExactRecord(parsed, ['v', 'kind', 'owner', 'storageKey', 'value'], ['secrets']) ||
    parsed.v !== 1 ||
    parsed.owner !== owner ||
    parsed.storageKey !== key ||
    (parsed.secrets !== undefined && typeof parsed.secrets !== 'string')
  ) {
    throw new Error(UNREADABLE_HISTORY);
  }
  shape(key, owner, parsed.value);
  return { envelope: parsed as LocalHistoryEnvelope };
}

function openedNow(stored: LocalHistoryEnvelope, identity: Identity): unknown {
  return opened(stored, stored.secrets === undefined ? undefined : decryptLocal(stored.secrets, identity));
}

/** The history with its keys in their places. `secrets` is the opened side record, needed when the envelope has one. */
function opened(stored: LocalHistoryEnvelope, secrets: unknown): unknown {
  const { owner, storageKey, value } = stored;
  const kind = shape(storageKey, owner, value);
  // A key that stands in the plain part was never sealed: somebody put it there.
  protect(value, kind, true);
  if (stored.secrets === undefined) return value;
  if (
    !isExactRecord(secrets, ['v', 'kind', 'owner', 'storageKey', 'rows']) ||
    secrets.v !== 1 ||
    secrets.kind !== 'rivu-local-history-secrets' ||
    secrets.owner !== owner ||
    secrets.storageKey !== storageKey
  ) {
    throw new Error(UNREADABLE_HISTORY);
  }
  restore(value, secrets.rows, kind);
  return value;
}

type Sealing = { historyKey: string; clear: string; sealed: string };

const MOST_SEALINGS = 8;

/**
 * What was sealed last for each history. Most changes of a chat touch no keys: its side record then keeps its text, and
 * is neither sealed nor stored anew.
 */
const sealings = new WeakMap<Identity, Map<string, Sealing>>();

function sealedBefore(key: string, clear: string, identity: Identity): string | undefined {
  const last = sealings.get(identity)?.get(key);
  return last?.clear === clear && last.historyKey === identity.historyKey ? last.sealed : undefined;
}

function rememberSealing(key: string, clear: string, sealed: string, identity: Identity): void {
  let known = sealings.get(identity);
  if (!known) {
    known = new Map();
    sealings.set(identity, known);
  }
  known.delete(key);
  known.set(key, { historyKey: identity.historyKey, clear, sealed });
  if (known.size > MOST_SEALINGS) known.delete(known.keys().next().value!);
}
