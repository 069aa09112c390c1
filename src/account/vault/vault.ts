import { parseJson } from '@/basics/json';
import { isHex, isRecord, isTextWithin } from '@/basics/record-checks';
import { encodeUtf8 } from '@/core/crypto/codecs';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import type { ProfileValue } from '@/core/crypto/profile/import-journal';
import { getIdentity, random } from '@/core/crypto/profile/native-profile';
import { parseIdentity } from '@/core/crypto/profile/session-records';
import { contactsKey, invitationProgressKey, SETTINGS_KEY, serverAccessKey } from '@/core/crypto/profile/stored-keys';
import { type AccountSettings, parseSettings } from '@/core/formats/account-settings';
import { listLastingContacts } from '@/model/contacts/contact-list';
import { type Contact, checkContacts } from '@/model/contacts/contact-record';
import { loadOwnPhotoMark, type OwnPhotoMark, parsePhotoMark } from '@/model/contacts/own-profile/photo';
import { accountCryptoModule } from '@/native/account-crypto-module';
import { deviceTokenKey } from '@/net/api/access/device-token';
import { RIVU_LOGICAL_ORIGINS } from '@/net/deployment';
import { keyValueStore } from '@/platform/key-value-store';
import { type AccountRecord, accountEntry, readAccount, readDeviceToken, type SealedVault } from './account-record';

/**
 * All that a profile needs to come back on another device. `digestOf` tells whether the server's copy is current, so the order
 * of the members is part of the format.
 */
export type AccountVault = {
  v: 1;
  identity: Identity;
  settings: AccountSettings;
  /** Of the own photo, which is too large to travel. */
  photo?: OwnPhotoMark;
  /** Without the pictures that the user chose for them. */
  contacts: Contact[];
  /** Contact codes that were acted on. */
  invitationProgress: string[];
  url: string;
  token: string;
  recoveryKey?: string;
  /** Of the last uploads, this one included: by them a phone whose upload got no answer knows that the server took it. */
  uploadIds?: string[];
};

/** What a vault is sealed with and bound to. */
export type VaultSeal = Pick<AccountRecord, 'key' | 'url' | 'login'>;

/** 65000 bytes as base64: the server takes no more. */
const LONGEST_SEALED = 86_668;
const LONGEST_OPENED = 4_000_000;
/** Leaves room for the recovery key, the ids of the uploads and the seal. */
const ROOMY_BYTES = 64_000;
/** The latest codes, where there is little room. Of those before them another phone tells once more. */
const MOST_PROGRESS = 200;

const FOREIGN_VAULT = 'Копия не соответствует аккаунту. Данные не заменены.';

export async function seal(text: string, { key, url, login }: VaultSeal): Promise<SealedVault> {
  const { iv, ciphertext } = await accountCryptoModule().encrypt(text, key, contextOf(url, login));
  if (ciphertext.length > LONGEST_SEALED) {
    throw new Error('Список слишком большой для сохранения в аккаунте. Локальные контакты не удалены.');
  }
  return { v: 1, iv, ciphertext };
}

export async function unseal(vault: unknown, { key, url, login }: VaultSeal): Promise<string> {
  if (!isRecord(vault) || vault.v !== 1 || !isHex(vault.iv, 24) || !isTextWithin(vault.ciphertext, 0, LONGEST_OPENED)) {
    throw new Error('Копия аккаунта повреждена.');
  }
  try {
    return await accountCryptoModule().decrypt(vault.ciphertext, vault.iv, key, contextOf(url, login));
  } catch {
    throw new Error('Не удалось открыть сохранённые контакты. Данные на телефоне не изменены.');
  }
}

function contextOf(url: string, login: string): string {
  return `${url}:${login}:v1`;
}

/** The vault of this device as it stands now. `fallbackToken` serves a profile that the server doesn't know yet. */
export async function snapshot(settings: AccountSettings, url: string, fallbackToken?: string): Promise<AccountVault> {
  const identity = await getIdentity();
  const token = (await readDeviceToken(identity, url)) ?? fallbackToken;
  if (token === undefined) throw new Error('Сначала подключите аккаунт.');
  const contacts = (await listLastingContacts()).map(({ photo: _, photoIsCustom: __, ...contact }) => contact);
  const progress = await keyValueStore.getItem(invitationProgressKey(identity.publicKey));
  const invitationProgress = progress === null ? [] : checkInvitationProgress(decryptLocal(progress, identity));
  const recoveryKey = (await readAccount())?.recoveryKey;
  const photo = await loadOwnPhotoMark(identity);
  const vault: AccountVault = {
    v: 1,
    identity,
    settings,
    ...(photo && { photo }),
    contacts,
    invitationProgress,
    url,
    token,
    ...(recoveryKey !== undefined && { recoveryKey }),
  };
  if (encodeUtf8(JSON.stringify(vault)).length <= ROOMY_BYTES) return vault;
  // Published pictures come again with the profiles. With them a few contacts could already be too much.
  return {
    ...vault,
    contacts: contacts.map(({ profilePhoto: _, profilePhotoRevision: __, ...contact }) => contact),
    invitationProgress: invitationProgress.slice(-MOST_PROGRESS),
  };
}

/** What each phone of a person learns by itself: with messages, invitations, uploads, and the profiles that contacts publish. */
const LEARNT_ANYWAY: ReadonlySet<string> = new Set<keyof Contact | keyof AccountVault>([
  'uploadIds',
  'invitationProgress',
  'listOrder',
  'profileName',
  'profileRevision',
  'profilePhoto',
  'profilePhotoRevision',
]);

/**
 * The same for two vaults as long as the person has changed nothing: sent for anything else, the copy of one phone would keep
 * the others from saving what is new there.
 */
export function digestOf(vault: AccountVault): Promise<string> {
  const contacts = vault.contacts.map(contact => (contact.nameIsCustom === false ? { ...contact, name: '' } : contact));
  const text = JSON.stringify({ ...vault, contacts }, (member, value) =>
    LEARNT_ANYWAY.has(member) ? undefined : value,
  );
  return accountCryptoModule().digest(text);
}

/** Checks an opened vault against the account that it was kept for. */
export function readVault(text: string, publicKey: unknown, url: string): AccountVault {
  const vault = parseJson(text);
  if (!isRecord(vault) || !isRecord(vault.settings)) throw new Error(FOREIGN_VAULT);
  const identity = parseIdentity(vault.identity);
  const settings = parseSettings(JSON.stringify(vault.settings));
  const contacts = checkContacts(vault.contacts);
  const invitationProgress = checkInvitationProgress(vault.invitationProgress ?? []);
  const { token, recoveryKey, uploadIds } = vault;
  const photo = parsePhotoMark(vault.photo);
  if (vault.v !== 1 || identity.publicKey !== publicKey || vault.url !== url || !isHex(token, 64)) {
    throw new Error(FOREIGN_VAULT);
  }
  return {
    v: 1,
    identity,
    settings,
    ...(photo && { photo }),
    contacts,
    invitationProgress,
    url,
    token,
    ...(typeof recoveryKey === 'string' && { recoveryKey }),
    ...(Array.isArray(uploadIds) && uploadIds.every(id => isHex(id, 16)) && { uploadIds }),
  };
}

/** The entries that a vault becomes on a device that takes the profile in. */
export function localValues(vault: AccountVault, record: AccountRecord): ProfileValue[] {
  const { identity, url, token, contacts, invitationProgress, settings } = vault;
  const { publicKey } = identity;
  const sealed = (value: unknown) => encryptLocal(value, identity, random);
  return [
    [deviceTokenKey(identity, url), sealed(token)],
    [serverAccessKey(publicKey), sealed({ url })],
    [contactsKey(publicKey), sealed(contacts)],
    [invitationProgressKey(publicKey), sealed(invitationProgress)],
    accountEntry(record, identity),
    [SETTINGS_KEY, JSON.stringify(settings)],
  ];
}

/** Opens what was sealed under one of the server's addresses, whichever it was. */
export async function openAccountVault<Value>(
  origin: string,
  open: (origin: string) => Promise<Value>,
  origins: readonly string[] = RIVU_LOGICAL_ORIGINS,
): Promise<{ origin: string; value: Value }> {
  const others = origins.includes(origin) ? origins.filter(known => known !== origin) : [];
  let failure: unknown;
  for (const known of [origin, ...others]) {
    try {
      return { origin: known, value: await open(known) };
    } catch (error) {
      failure = error;
    }
  }
  throw failure;
}

export function checkInvitationProgress(list: unknown): string[] {
  if (!Array.isArray(list) || !list.every(isProgress)) throw new Error('Не удалось прочитать приглашения.');
  return list;
}

function isProgress(entry: unknown): boolean {
  return typeof entry === 'string' && /^(?:done:[0-9a-f]{32}|ready:[0-9a-f]{32}:[0-9a-f]{32})$/.test(entry);
}
