import { isHex, isIntegerWithin, isRecord } from '@/basics/record-checks';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { inspectNativeIdentity, random } from '@/core/crypto/profile/native-profile';
import { accountKey } from '@/core/crypto/profile/stored-keys';
import type { AccountSettings } from '@/core/formats/account-settings';
import type { Contact } from '@/model/contacts/contact-record';
import type { OwnPhotoMark } from '@/model/contacts/own-profile/photo';
import { deviceTokenKey, readSealedToken } from '@/net/api/access/device-token';
import { serverOrigin } from '@/net/api/access/server-access';
import { isSignedOut } from '@/net/api/access/session';
import { keyValueStore } from '@/platform/key-value-store';
import { normalizeLogin } from '../service/login';

/** The profile's copy as it travels and as the server keeps it. */
export type SealedVault = { v: 1; iv: string; ciphertext: string };

/** What the device knows of the profile's account. */
export type AccountRecord = {
  login: string;
  /** The server's address under which the vault was sealed. */
  url: string;
  /** Of the password. */
  salt: string;
  /** Derived from the password; opens the vault. */
  key: string;
  /** Of the vault's text as the server holds it. */
  digest: string;
  /** The server's count of the vault's changes. */
  revision: number;
  /** When the server last took a vault; 0 before it has told. */
  updated: number;
  recoveryKey?: string;
  /** The person has let the server keep the recovery key. */
  isKeyShared?: boolean;
  /** Of the server's copy, as `AccountVault` has them. */
  uploadIds?: string[];
  /** An upload that the server may or may not have taken. */
  pending?: { vault: SealedVault; digest: string; revision: number; uploadIds?: string[] };
  /** What the server's copy brought and this device has yet to join with what it holds. */
  arrived?: { contacts: Contact[]; settings: AccountSettings; photo?: OwnPhotoMark };
};

/** The account of the signed-in profile; nothing when it has none. */
export async function readAccount(): Promise<AccountRecord | undefined> {
  if (isSignedOut()) return undefined;
  const identity = await inspectNativeIdentity();
  if (!identity) return undefined;
  const stored = await keyValueStore.getItem(accountKey(identity.publicKey));
  return stored === null ? undefined : checkAccount(decryptLocal(stored, identity));
}

export async function storeAccount(record: AccountRecord, identity: Identity): Promise<void> {
  await keyValueStore.setItem(...accountEntry(record, identity));
}

export function accountEntry(record: AccountRecord, identity: Identity): [key: string, text: string] {
  return [accountKey(identity.publicKey), encryptLocal(record, identity, random)];
}

/** The token by which the server knows the profile; nothing when the device has none for it. */
export async function readDeviceToken(identity: Identity, url: string): Promise<string | undefined> {
  const { sealed } = await readSealedToken(deviceTokenKey(identity, url));
  const token = sealed === null ? undefined : decryptLocal(sealed, identity);
  return isHex(token, 64) ? token : undefined;
}

function checkAccount(value: unknown): AccountRecord {
  if (!isRecord(value) || !isHex(value.key, 64) || !isIntegerWithin(value.revision, 1)) {
    throw new Error('Не удалось прочитать аккаунт.');
  }
  const record = value as AccountRecord;
  serverOrigin(record.url);
  normalizeLogin(record.login);
  return record;
}
