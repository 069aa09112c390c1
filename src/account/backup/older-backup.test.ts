/*
 * Builds a sealed backup file in memory and checks what `decryptBackup` returns for it and which
 * error each kind of damage brings. `fileOf` seals a profile and its preferences under a key
 * derived from `PASSWORD`, and the test then opens the result unchanged, with altered outer
 * fields, or with other sealed content. Salt, nonce and identity are random in each run, so the
 * expectations rest on values and messages, not on bytes.
 */
import { expect, test } from 'vitest';
import { encodeUtf8, hex } from '@/core/crypto/codecs';
import { makeIdentity } from '@/core/crypto/identity';
import { encryptLocal } from '@/core/crypto/local-sealing';
import { randomBytes } from '@/platform/random';
import { profileCopyPrefix } from '../profile-copy/profile-copy';
import { backupCrypto } from './backup-crypto';
import { decryptBackup } from './older-backup';

const PASSWORD = 'three quiet words';
const identity = makeIdentity(randomBytes);
const settings = JSON.stringify({ version: 1, displayName: 'Анна', mode: 'vps-relay' });
const ledger = `roda.security-events.v3:${identity.publicKey}`;

/** A file as earlier versions made it. */
async function fileOf(values: string[][], preferences: string[][] = [['roda.theme.v1', 'night']]): Promise<object> {
  // As hex these become 32 and 24 digits, the lengths `readFile` demands.
  const [salt, iv] = [randomBytes(16), randomBytes(12)];
  const profile = profileCopyPrefix + JSON.stringify({ v: 1, identity, values });
  const key = await backupCrypto.deriveKey(PASSWORD, salt);
  const ciphertext = hex(await key.seal(encodeUtf8(JSON.stringify({ profile, preferences })), iv));
  const head = { format: 'roda-encrypted-backup', version: 1, kdf: 'PBKDF2-SHA256', iterations: 600_000 };
  return { ...head, salt: hex(salt), iv: hex(iv), ciphertext };
}

test('a backup of an earlier version opens with its password', async () => {
  const values = [['roda.preferences.v1', settings]];
  const file = await fileOf(values);
  // `changes` replace outer fields after sealing, so the ciphertext stays as it was unless they
  // bring their own.
  const open = (changes: object, password = PASSWORD) =>
    decryptBackup(JSON.stringify({ ...file, ...changes }), password, backupCrypto);
  await expect(open({})).resolves.toMatchObject({
    name: 'Анна',
    copy: { values },
    preferences: [['roda.theme.v1', 'night']],
  });
  await expect(open({}, 'three')).rejects.toThrow('Неверный пароль или файл повреждён.');
  await expect(open({ iterations: 1 })).rejects.toThrow('Формат резервной копии не поддерживается.');
  // The length is right at 32, but capital digits are refused.
  await expect(open({ salt: 'A'.repeat(32) })).rejects.toThrow('Файл резервной копии повреждён.');
  await expect(decryptBackup('RODA', PASSWORD, backupCrypto)).rejects.toThrow('Выберите файл резервной копии');

  // Properly sealed, so it passes decryption and fails only on the repeated key: two entries, one
  // distinct key.
  const twice = await fileOf(values, [
    ['roda.theme.v1', 'night'],
    ['roda.theme.v1', 'day'],
  ]);
  await expect(open(twice)).rejects.toThrow('Содержимое резервной копии повреждено.');
  // One listed archive in the ledger is enough for the refusal, though password and seal are
  // right.
  const listed = encryptLocal({ v: 3, rows: [{ id: '1'.repeat(32), bytes: 9 }] }, identity, randomBytes);
  await expect(open(await fileOf([...values, [ledger, listed]]))).rejects.toThrow('отдельные защищённые архивы');
});
