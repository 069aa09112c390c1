import { isRecord } from '@/basics/record-checks';
import { secureArchiveKey } from '@/core/crypto/archive/archive-keys';
import { type Identity, validateIdentity } from '@/core/crypto/identity';
import { decryptLocal } from '@/core/crypto/local-sealing';
import { contactsKey, SETTINGS_KEY } from '@/core/crypto/profile/stored-keys';
import { parseSettings } from '@/core/formats/account-settings';
import { isGroupHistoryPage } from '@/core/storage/history/group-history';
import { isLocalHistoryKey, readLocalHistory } from '@/core/storage/history/history-envelope';
import { personalHistoryPageKey } from '@/core/storage/history/page-format';
import { OUTGOING_KEY } from '@/core/storage/media/media-records';
import { isTogetherCardReceiptKey, parseTogetherCardReceipt } from '@/model/activities/shared-cards/receipts';
import { parseContactProfile } from '@/model/contacts/published-profile';
import { inspectOutgoingEnvelope } from './outgoing-envelope';
import { isSealedRecord, profileRecordName } from './stored-records';

/**
 * A whole profile as one text: its keys, and the records of its key-value store as they lie there. Whoever has it has the
 * profile: it is never shown or logged.
 */
export type ProfileCopy = { v: 1; identity: Identity; values: [key: string, value: string][] };

/** Checks the ledger of an archive of secure messaging, and gives what it says is stored beside it. */
export type InspectLedger = (key: string, value: unknown, owner: string) => readonly unknown[];

export const profileCopyPrefix = 'МАРН-ПРОФИЛЬ:'; // untranslated: the mark of the format

/** Its bytes must fit into one record of a backup. */
const LONGEST_COPY = 4_000_000;
const MOST_RECORDS = 20_000;

/** Whether a record may travel in a copy of the profile `owner`. */
export function profileCopyAllowsKey(key: string, owner: string): boolean {
  // Histories travel whole, and the mark of a broadcast, alone among all that stands beside them, isn't sealed.
  if (personalHistoryPageKey(key) || isGroupHistoryPage(key) || key.endsWith(':admin-import-revision')) return false;
  if (key === SETTINGS_KEY || isTogetherCardReceiptKey(key, owner) || secureArchiveKey(key, owner, 'ledger'))
    return true;
  return profileRecordName(key, owner) !== undefined;
}

/** Reads a copy to its last record before anything of it is used. */
export function inspectProfileCopy(
  text: string,
  inspectLedger: InspectLedger,
): { name: string; contacts: number; copy: ProfileCopy } {
  if (!text.startsWith(profileCopyPrefix) || text.length > LONGEST_COPY) {
    throw new Error('Личная копия профиля не найдена.');
  }
  const copy = parseCopy(JSON.parse(text.slice(profileCopyPrefix.length)));
  let contacts = 0;
  let settings: string | undefined;
  for (const [key, value] of copy.values) {
    if (key === SETTINGS_KEY) {
      settings = value;
      continue;
    }
    const held = inspectProfileRecord(key, value, copy.identity, inspectLedger);
    if (key === contactsKey(copy.identity.publicKey)) contacts = (held as unknown[]).length;
  }
  if (settings === undefined) throw new Error('В копии отсутствует имя профиля.');
  return { name: parseSettings(settings).displayName, contacts, copy };
}

/** Fails where the copy lacks what its secure chats have stored beside it. */
export function assertStandaloneProfile({ identity, values }: ProfileCopy, inspectLedger: InspectLedger): void {
  const owner = identity.publicKey;
  for (const [key, value] of values) {
    if (!secureArchiveKey(key, owner, 'ledger')) continue;
    if (inspectLedger(key, decryptLocal(value, identity), owner).length) {
      throw new Error('Этот профиль содержит отдельные защищённые архивы. Используйте полную резервную копию.');
    }
  }
}

function parseCopy(value: unknown): ProfileCopy {
  const { v, identity, values } = isRecord(value) ? value : {};
  const keys = validateIdentity((isRecord(identity) ? identity : {}) as Identity);
  const { publicKey, secretKey, historyKey } = keys;
  if (v !== 1 || !Array.isArray(values) || values.length > MOST_RECORDS || !values.every(isPair)) throw damaged();
  if (!values.every(([key]) => profileCopyAllowsKey(key, publicKey))) throw damaged();
  if (new Set(values.map(([key]) => key)).size !== values.length) {
    throw new Error('Копия содержит повторяющиеся записи.');
  }
  return { v, identity: { publicKey, secretKey, historyKey }, values };
}

const damaged = () => new Error('Копия профиля повреждена.');

function isPair(value: unknown): value is [string, string] {
  return Array.isArray(value) && value.length === 2 && value.every(part => typeof part === 'string');
}

/** Reads one record as its owner does, and gives what it holds. */
export function inspectProfileRecord(
  key: string,
  text: string,
  identity: Identity,
  inspectLedger: InspectLedger,
): unknown {
  const owner = identity.publicKey;
  if (isTogetherCardReceiptKey(key, owner)) return parseTogetherCardReceipt(key, text, owner);
  const [, , peer, id] = OUTGOING_KEY.exec(key) ?? [];
  if (peer && id) return inspectOutgoingEnvelope(text, identity, peer, id);
  if (isLocalHistoryKey(key, owner)) return readLocalHistory(key, text, identity);
  if (!isSealedRecord(key, text, owner)) return text;
  const opened = decryptLocal(text, identity);
  if (secureArchiveKey(key, owner, 'ledger')) inspectLedger(key, opened, owner);
  if (key === `roda.own-profile-photo.v1:${owner}`) {
    parseContactProfile({ name: 'Rivu', previousNames: [], ...(isRecord(opened) && opened) });
  }
  if (key === contactsKey(owner) && !Array.isArray(opened)) throw new Error('Список контактов в копии повреждён.');
  return opened;
}
