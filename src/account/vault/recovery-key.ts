import { isHex, isTextWithin } from '@/basics/record-checks';
import { hex } from '@/core/crypto/codecs';
import { random } from '@/core/crypto/profile/native-profile';
import { accountCryptoModule } from '@/native/account-crypto-module';

/** The account's key, sealed with the recovery key. */
export type RecoveryVault = { v: 1; iv: string; ciphertext: string };

/** Whose key it is: a wrapped key opens for nobody else. */
export type RecoveryOwner = { origin: string; login: string; publicKey: string };

const LONGEST_CIPHERTEXT = 1024;

/** A second secret of the account beside its password: 64 hex characters. */
export function generateRecoveryKey(): string {
  return hex(random(32));
}

/** The key in groups that a person can read aloud. */
export function displayRecoveryKey(key: string): string {
  const groups = normalizeRecoveryKey(key).toUpperCase().match(/.{8}/g) ?? [];
  return ['RIVU', ...groups].join('-');
}

/** Takes a key as a person may have typed or pasted it. */
export function normalizeRecoveryKey(text: string): string {
  const key = text
    .trim()
    .replace(/^(?:rivu|roda)-/i, '')
    .replace(/[\s-]/g, '')
    .toLowerCase();
  if (!isHex(key, 64)) throw new Error('Введите сохранённый ключ восстановления.');
  return key;
}

/** Proves to the server that somebody has the key, without giving it away. */
export async function recoveryProof(key: string): Promise<string> {
  return accountCryptoModule().recoveryMaterial(normalizeRecoveryKey(key), 'authentication');
}

export async function wrapRecoveryKey(key: string, accountKey: string, owner: RecoveryOwner): Promise<RecoveryVault> {
  if (!isHex(accountKey, 64)) throw new Error('Не удалось проверить данные аккаунта.');
  const { iv, ciphertext } = await accountCryptoModule().encrypt(
    accountKey,
    await encryptionKey(key),
    contextOf(owner),
  );
  return { v: 1, iv, ciphertext };
}

/** Gives the account's key. */
export async function unwrapRecoveryKey(key: string, vault: unknown, owner: RecoveryOwner): Promise<string> {
  try {
    const { v, iv, ciphertext } = vault as RecoveryVault;
    if (v !== 1 || !isHex(iv, 24) || !isTextWithin(ciphertext, 1, LONGEST_CIPHERTEXT)) throw new Error('damaged');
    const accountKey = await accountCryptoModule().decrypt(ciphertext, iv, await encryptionKey(key), contextOf(owner));
    if (!isHex(accountKey, 64)) throw new Error('no key');
    return accountKey;
  } catch {
    throw new Error('Неверный ключ восстановления.');
  }
}

function encryptionKey(key: string): Promise<string> {
  return accountCryptoModule().recoveryMaterial(normalizeRecoveryKey(key), 'encryption');
}

function contextOf({ origin, login, publicKey }: RecoveryOwner): string {
  return JSON.stringify(['roda-recovery-v1', origin, login, publicKey]);
}
