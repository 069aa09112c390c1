/*
 * Keeps one sealed receipt for each undelivered message, and an index that lists the receipts by
 * token and stored length. Saving checks the failure, derives its token, and lets `keepListed`
 * write the receipt between its steps on the index. A single lookup goes straight to the receipt
 * by its token, while the inspection walks the index and holds every listed receipt against its
 * row. Both end in `receiptOf`, which ties the content of a receipt to the key it was found under.
 */
import { isExactRecord, isHex, isIntegerWithin, isOneOf } from '@/basics/record-checks';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal } from '@/core/crypto/local-sealing';
import { SECURE_FAILURES } from '@/model/messages/message-records';
import type { SecureUndelivered } from '../chat/received-message';
import { type ListedRow, type RecordList, readRecordList } from '../records/record-list';
import { keepListed, type ListRules, readList } from './listed-records';
import { isSameRecord, ProfileRecords, type RecordSources } from './profile-records';

/** Why one own message never reached the others. */
export type SecureDeliveryFailureReceipt = { readonly v: 3; readonly owner: string } & SecureUndelivered;

type Row = ListedRow & { readonly token: string };

export type SecureDeliveryFailureIndex = RecordList<Row>;

export type SecureDeliveryFailures = {
  /** The first outcome of a message stays: another one fails. */
  save(owner: string, failure: SecureUndelivered): Promise<SecureDeliveryFailureReceipt>;
  get(owner: string, room: string, device: string, id: string): Promise<SecureDeliveryFailureReceipt | undefined>;
};

const REASONS = [...SECURE_FAILURES, 'unpublished-expired'] as const;
/**
 * Must fit what `secureDeliveryFailureToken` builds: 64, 32 and 32 digits, 130 characters with the
 * two colons. If only one of them changes, the index no longer parses.
 */
const TOKEN = /^[0-9a-f]{64}:[0-9a-f]{32}:[0-9a-f]{32}$/;
/**
 * Bounds the sealed text that a row gives the length of, not the plain receipt.
 */
const LONGEST_RECEIPT = 4096;
const CHANGED = { profile: 'Профиль изменился.', keys: 'Ключи профиля изменились.' };
const DAMAGED = 'Повреждён журнал неотправленных сообщений.';
const OTHER_SOURCE = 'Источник неотправленного сообщения изменился.';

/**
 * Writing and reading the index share these rules. `parse` names a function that itself uses
 * `rules`, which works because it looks at them only when called, after this constant is set.
 */
const rules: ListRules<Row> = {
  parse: parseSecureDeliveryFailureIndex,
  nameOf: row => row.token,
  mostRows: 1000,
  mostBytes: 2_097_152,
  full: 'Журнал неотправленных сообщений заполнен. Защищённая очередь сохранена.',
  lost: 'Журнал неотправленного сообщения неполон.',
};

export function createSecureDeliveryFailures(sources: RecordSources): SecureDeliveryFailures {
  return {
    async save(owner, failure) {
      const records = await ProfileRecords.open(owner, sources, CHANGED);
      const receipt: SecureDeliveryFailureReceipt = { v: 3, owner, ...parseSecureDeliveryFailure(failure) };
      const token = secureDeliveryFailureToken(receipt);
      const prefix = secureDeliveryFailurePrefix(owner);
      // The row needs the length before the receipt is written. This sealed text is then dropped,
      // as `note` gets the plain receipt, so two sealings of one receipt must be equally long for
      // the inspection to accept it.
      const bytes = records.seal(receipt).length;
      await keepListed(records, `${prefix}:index`, rules, { token, bytes }, async () => {
        await records.note(`${prefix}:${token}`, receipt, held => {
          if (held === undefined) return false;
          // Saving again after an interruption ends here with the same receipt. If `closed` was
          // kept and `removed` comes for the same message, the token is equal but the receipt
          // isn't, and the save fails.
          if (isSameRecord(parseSecureDeliveryFailureReceipt(held, owner), receipt)) return true;
          throw new Error('Подтверждение неотправленного сообщения изменилось.');
        });
        return bytes;
      });
      return receipt;
    },

    async get(owner, room, device, id) {
      const token = secureDeliveryFailureToken(
        parseSecureDeliveryFailure({ room, device, id, queueId: id, reason: 'closed' }),
      );
      const records = await ProfileRecords.open(owner, sources, CHANGED);
      return records.read(`${secureDeliveryFailurePrefix(owner)}:${token}`, held =>
        held === undefined ? undefined : receiptOf(held, owner, token),
      );
    },
  };
}

/** Fails while an outcome is still being written, or when one is missing. `read` gives the stored text of a key. */
export async function inspectSecureDeliveryFailures(
  owner: string,
  identity: Identity,
  read: (key: string) => Promise<string | null>,
): Promise<void> {
  const prefix = secureDeliveryFailurePrefix(owner);
  const index = await read(`${prefix}:index`);
  // Without an index nothing was saved yet, so there is nothing to check.
  if (index === null) return;
  for (const { token, bytes, ready } of readList(decryptLocal(index, identity), rules).rows) {
    if (!ready) throw new Error('Подтверждение неотправленного сообщения ещё сохраняется. Повторите позже.');
    const text = await read(`${prefix}:${token}`);
    // A missing receipt is caught here too: null gives an undefined length, which equals no row's
    // `bytes`.
    if (text?.length !== bytes) throw new Error('Неполный журнал неотправленных сообщений.');
    receiptOf(decryptLocal(text, identity), owner, token);
  }
}

function receiptOf(held: unknown, owner: string, token: string): SecureDeliveryFailureReceipt {
  const receipt = parseSecureDeliveryFailureReceipt(held, owner);
  // A sound receipt of the same owner that lies under another message's key passes the parser, and
  // is stopped here.
  if (secureDeliveryFailureToken(receipt) !== token) throw new Error(OTHER_SOURCE);
  return receipt;
}

export function secureDeliveryFailurePrefix(owner: string): string {
  return `roda.secure-delivery-failures.v3:${owner}`;
}

/** Names one message of one device in one room. */
export function secureDeliveryFailureToken({
  room,
  device,
  id,
}: Pick<SecureUndelivered, 'room' | 'device' | 'id'>): string {
  // `queueId` and `reason` stay out, so a second outcome of the same message meets the first one
  // under its key instead of being stored beside it.
  return `${room}:${device}:${id}`;
}

export function parseSecureDeliveryFailure(value: unknown): SecureUndelivered {
  if (
    !isExactRecord(value, ['room', 'id', 'queueId', 'device', 'reason']) ||
    !isHex(value.room, 64) ||
    !isHex(value.id, 32) ||
    !isHex(value.queueId, 32) ||
    !isHex(value.device, 32) ||
    !isOneOf(value.reason, REASONS)
  ) {
    throw new Error('Повреждено подтверждение неотправленного сообщения.');
  }
  const { room, id, queueId, device, reason } = value;
  // Built anew from the five checked members, so the caller's object isn't what gets stored.
  return { room, id, queueId, device, reason };
}

export function parseSecureDeliveryFailureReceipt(value: unknown, owner: string): SecureDeliveryFailureReceipt {
  const members = ['v', 'owner', 'room', 'id', 'queueId', 'device', 'reason'];
  if (!isExactRecord(value, members) || value.v !== 3 || value.owner !== owner || !isHex(owner, 64)) {
    throw new Error(DAMAGED);
  }
  // The inner parser takes exactly its five members, so `v` and `owner` must come off first.
  const { v, owner: _, ...failure } = value;
  return { v, owner, ...parseSecureDeliveryFailure(failure) };
}

export function parseSecureDeliveryFailureIndex(value: unknown): SecureDeliveryFailureIndex {
  // `readRecordList` tells of a bad list by giving none, which becomes an error here, so callers
  // never mistake damage for an empty journal.
  const index = readRecordList(value, rules, isRow);
  if (!index) throw new Error(DAMAGED);
  return index;
}

function isRow(value: unknown): value is Row {
  return (
    isExactRecord(value, ['token', 'bytes', 'ready']) &&
    typeof value.token === 'string' &&
    TOKEN.test(value.token) &&
    isIntegerWithin(value.bytes, 1, LONGEST_RECEIPT) &&
    typeof value.ready === 'boolean'
  );
}
