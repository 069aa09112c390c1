import { giveWay } from '@/basics/pause';
import { isExactRecord, isHex, isIntegerWithin, isRecord, type UnknownRecord } from '@/basics/record-checks';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { isSoundBox, type PeerPacket, type SealedBox } from '@/core/crypto/sealed-packets';
import { isMode } from '@/core/formats/connection-mode';
import type { KeyValueStore } from '@/platform/key-value-store';
import type { RandomSource } from '@/platform/random';
import { type HistoryRef, historyKey } from './message-records';
import { isHistoryRef } from './tombstones';
import { type PendingWithdrawal, parsePendingWithdrawal } from './withdrawals';

/** Asks the peer to delete messages of the sender. */
export type MessageDeletion = { v: 1; ids: string[] };

/** Deletes an own message for both sides; the marks tell how far that came. */
export type PersonalDeletionCommand = {
  v: 1;
  id: string;
  from: 'me';
  /** The id of the packet that carries the deletion. */
  packetId: string;
  pendingWithdrawal?: PendingWithdrawal;
  revoked?: true;
  sent?: true;
  cleaned?: true;
} & ({ envelope: SealedBox; securePacket?: undefined } | { securePacket: PeerPacket; envelope?: undefined });

/** Characters of the ciphertext. */
const LONGEST_ENVELOPE = 40_000;
const MOST_IN_PACKET = 100;
const READ_AT_ONCE = 500;
const PAUSE_EVERY = 16;
const SEALED_AT_ONCE = 200;
const DAMAGED_MARK = 'Метка удаления повреждена; история не изменена.';

export function parseMessageDeletion(value: unknown): MessageDeletion {
  const ids = isExactRecord(value, ['v', 'ids']) && value.v === 1 ? value.ids : undefined;
  if (
    !Array.isArray(ids) ||
    ids.length < 1 ||
    ids.length > MOST_IN_PACKET ||
    !ids.every(id => isHex(id, 32)) ||
    new Set(ids).size !== ids.length
  ) {
    throw new Error('Неверное удаление сообщений.');
  }
  return { v: 1, ids: [...ids] };
}

/** Gives back `value` itself when it deletes the message `id`. */
export function parsePersonalDeletionCommand(value: unknown, id: string): PersonalDeletionCommand {
  if (
    !isRecord(value) ||
    value.v !== 1 ||
    !isHex(id, 32) ||
    value.id !== id ||
    value.from !== 'me' ||
    !isHex(value.packetId, 32) ||
    value.packetId === id ||
    !(value.envelope === undefined
      ? isDeletionPacket(value.securePacket, value.packetId, id)
      : value.securePacket === undefined && isSoundBox(value.envelope, LONGEST_ENVELOPE)) ||
    ![value.revoked, value.sent, value.cleaned].every(mark => mark === undefined || mark === true)
  ) {
    throw new Error('Команда удаления повреждена; история не изменена.');
  }
  if (value.pendingWithdrawal !== undefined) parsePendingWithdrawal(value.pendingWithdrawal, id);
  return value as PersonalDeletionCommand;
}

function isDeletionPacket(value: unknown, packetId: string, id: string): boolean {
  return (
    isExactRecord(value, ['v', 'id', 'from', 'to', 'mode', 'time', 'type', 'data']) &&
    value.v === 1 &&
    value.id === packetId &&
    isHex(value.from, 64) &&
    isHex(value.to, 64) &&
    value.from !== value.to &&
    isMode(value.mode) &&
    isIntegerWithin(value.time, 1) &&
    value.type === 'receipt' &&
    isExactRecord(value.data, ['messageId', 'messageDeletion']) &&
    value.data.messageId === packetId &&
    namesOnly(value.data.messageDeletion, id)
  );
}

function namesOnly(deletion: unknown, id: string): boolean {
  return (
    isExactRecord(deletion, ['v', 'ids']) &&
    deletion.v === 1 &&
    Array.isArray(deletion.ids) &&
    deletion.ids.length === 1 &&
    deletion.ids[0] === id
  );
}

/**
 * The deleted messages of the history under `historyPath`. Every load and every write of a history applies them again, so
 * their number has no limit. With a list of refs only their marks are read; a pause function is awaited between marks,
 * and the load then fails when marks came or went meanwhile. Marks of messages that are `gone` already aren't opened.
 */
export async function loadHistoryDeletions(
  store: Pick<KeyValueStore, 'getKeys' | 'multiGet'>,
  historyPath: string,
  identity: Identity,
  refsOrPause?: readonly HistoryRef[] | (() => Promise<void>),
  gone: readonly HistoryRef[] = [],
): Promise<HistoryRef[]> {
  const refs = typeof refsOrPause === 'function' ? undefined : refsOrPause;
  const pause = typeof refsOrPause === 'function' ? refsOrPause : undefined;
  const [marks, commands] = [`${historyPath}:deleted:`, `${historyPath}:delete-all:me:`];
  const listMarks = async () => (await Promise.all([store.getKeys(marks), store.getKeys(commands)])).flat();
  const keysOf = (named: readonly HistoryRef[]) =>
    new Set(named.flatMap(ref => [marks + historyKey(ref), ...(ref.from === 'me' ? [commands + ref.id] : [])]));
  const keys = refs ? [...keysOf(refs)] : await listMarks();
  const known = keysOf(gone);
  const unknown = keys.filter(key => !known.has(key));

  const deleted = new Map<string, HistoryRef>();
  let seen = 0;
  for (let start = 0; start < unknown.length; start += READ_AT_ONCE) {
    for (const [key, sealed] of await store.multiGet(unknown.slice(start, start + READ_AT_ONCE))) {
      if (pause && seen++ % PAUSE_EVERY === 0) await pause();
      if (sealed === null && refs) continue;
      if (!sealed) throw new Error('Не удалось прочитать метку удаления.');
      const ref = openDeletionMark(historyPath, key, sealed, identity);
      deleted.set(historyKey(ref), { ...ref });
    }
  }
  if (pause) {
    await pause();
    const now = new Set(await listMarks());
    if (now.size !== keys.length || !keys.every(key => now.has(key))) {
      throw new Error('История изменилась. Откройте переписку снова. Данные сохранены.');
    }
  }
  return [...deleted.values()];
}

// A chat reads all of its marks again at nearly every message, while hardly one of them has changed.
const opened = new WeakMap<Identity, { historyKey: string; marks: Map<string, { sealed: string; ref: HistoryRef }> }>();

/** The message that the mark or command stored under `key` deletes. */
export function openDeletionMark(historyPath: string, key: string, sealed: string, identity: Identity): HistoryRef {
  let known = opened.get(identity);
  if (known?.historyKey !== identity.historyKey) {
    known = { historyKey: identity.historyKey, marks: new Map() };
    opened.set(identity, known);
  }
  const held = known.marks.get(key);
  if (held?.sealed === sealed) return held.ref;
  const commands = `${historyPath}:delete-all:me:`;
  const mark = decryptLocal(sealed, identity);
  const { id, from } = key.startsWith(commands)
    ? parsePersonalDeletionCommand(mark, key.slice(commands.length))
    : parseMark(mark, key, `${historyPath}:deleted:`);
  const ref = { id, from };
  known.marks.set(key, { sealed, ref });
  return ref;
}

/** A mark must name the message of its own key, or a moved one would delete another message. */
function parseMark(value: unknown, key: string, marks: string): HistoryRef {
  const mark = value as UnknownRecord & Partial<HistoryRef>;
  if (!isRecord(value) || value.v !== 1 || !isHistoryRef(mark) || key !== marks + historyKey(mark)) {
    throw new Error(DAMAGED_MARK);
  }
  return mark;
}

/** Marks messages as deleted and notes the withdrawals that go with them, all in one write after every check. */
export async function saveHistoryDeletions(
  store: Pick<KeyValueStore, 'multiSet'>,
  historyPath: string,
  identity: Identity,
  refs: readonly HistoryRef[],
  random: RandomSource,
  withdrawals: readonly PendingWithdrawal[] = [],
): Promise<void> {
  const invalid = () => new Error('Неверный список удаления сообщений.');
  if (!refs.every(isHistoryRef)) throw invalid();
  const named = new Map(refs.map(ref => [historyKey(ref), ref]));
  for (const withdrawal of withdrawals) {
    if (!named.has(`me:${withdrawal.id}`)) throw invalid();
    parsePendingWithdrawal(withdrawal, withdrawal.id);
  }
  const marks: [string, string][] = [];
  for (const withdrawal of withdrawals) {
    marks.push([`${historyPath}:withdraw:${withdrawal.id}`, encryptLocal(withdrawal, identity, random)]);
  }
  let sealed = 0;
  for (const [key, { id, from }] of named) {
    // For a long chat that takes a phone seconds, in which people see and touch nothing.
    if (++sealed % SEALED_AT_ONCE === 0) await giveWay();
    marks.push([`${historyPath}:deleted:${key}`, encryptLocal({ v: 1, id, from }, identity, random)]);
  }
  await store.multiSet(marks);
}
