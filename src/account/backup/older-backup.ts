/*
 * Turns the text of a password-sealed JSON file into a backup summary. The outer fields are
 * checked first, then the key is derived and the seal opened, and only then are the preferences
 * and the profile inside examined. Each stage relies on the one before it and stops with its own
 * message. Nothing is stored here: the caller gets the summary or an error.
 */
import { parseJson } from '@/basics/json';
import { isExactRecord, isHex, isRecord, isTextWithin } from '@/basics/record-checks';
import { decodeUtf8, unhex } from '@/core/crypto/codecs';
import { inspectSecureArchiveLedger } from '@/secure/backup/ledger-checks';
import { assertStandaloneProfile, inspectProfileCopy } from '../profile-copy/profile-copy';
import type { BackupCryptoProvider } from './backup-crypto';
import type { BackupSummary } from './inspector';
import { backupPreferenceKeys, LONGEST_PREFERENCE } from './preferences';

/** Characters of the longest file. */
export const backupLimit = 8_000_000;

/** Opens a backup of earlier versions: one sealed text without any files. */
export async function decryptBackup(
  text: string,
  password: string,
  provider: BackupCryptoProvider,
): Promise<BackupSummary> {
  // Comes before parsing and key derivation, so oversized input costs neither.
  if (text.length > backupLimit || password.length > 1024)
    throw new Error('Файл слишком большой или пароль недопустим.');
  const { salt, iv, ciphertext } = readFile(text);
  let clear: Uint8Array;
  try {
    const key = await provider.deriveKey(password, unhex(salt));
    clear = await key.open(unhex(ciphertext), unhex(iv));
  } catch {
    // A wrong password and an altered ciphertext both end here, so the message names both.
    throw new Error('Неверный пароль или файл повреждён. Данные не изменены.');
  }
  const content: unknown = JSON.parse(decodeUtf8(clear));
  if (!isContent(content)) throw new Error('Содержимое резервной копии повреждено.');
  const summary = inspectProfileCopy(content.profile, inspectSecureArchiveLedger);
  assertStandaloneProfile(summary.copy, inspectSecureArchiveLedger);
  // The sealed content has just a profile and preferences, so no letters are counted.
  return { ...summary, preferences: content.preferences, letters: 0 };
}

function readFile(text: string): { salt: string; iv: string; ciphertext: string } {
  const file = parseJson(text);
  if (file === undefined) throw new Error('Выберите файл резервной копии «RUVI».');
  // JSON that isn't a record, such as `5`, leaves all fields undefined and is refused as an
  // unsupported format.
  const { format, version, kdf, iterations, salt, iv, ciphertext } = isRecord(file) ? file : {};
  // `deriveKey` is given no iteration count, so a file naming another one can't be opened and is
  // refused here.
  if (format !== 'roda-encrypted-backup' || version !== 1 || kdf !== 'PBKDF2-SHA256' || iterations !== 600_000) {
    throw new Error('Формат резервной копии не поддерживается.');
  }
  // `isHex` wants an expected length, so the ciphertext is measured against its own. Empty and odd
  // lengths need their own checks: 7 digits make no whole number of bytes.
  const length = typeof ciphertext === 'string' ? ciphertext.length : 0;
  if (!isHex(salt, 32) || !isHex(iv, 24) || length === 0 || length % 2 || !isHex(ciphertext, length)) {
    throw new Error('Файл резервной копии повреждён.');
  }
  return { salt, iv, ciphertext };
}

function isContent(value: unknown): value is { profile: string; preferences: [key: string, value: string][] } {
  if (!isExactRecord(value, ['profile', 'preferences']) || !Array.isArray(value.preferences)) return false;
  const { profile, preferences } = value;
  // A malformed pair becomes `undefined`, which is no known key. The order of the checks below
  // matters: the last one takes each pair apart, which the key check has by then shown to be an
  // array of two. An empty list passes.
  const keys = preferences.map(pair => (Array.isArray(pair) && pair.length === 2 ? pair[0] : undefined));
  return (
    typeof profile === 'string' &&
    new Set(keys).size === keys.length &&
    keys.every(key => backupPreferenceKeys.includes(key)) &&
    preferences.every(([, held]) => isTextWithin(held, 0, LONGEST_PREFERENCE))
  );
}
