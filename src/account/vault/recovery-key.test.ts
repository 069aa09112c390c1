/*
 * Checks the recovery key from its written form to the exported file. The first two tests cover
 * reading a key back and wrapping the account key with it; the last follows the file through the
 * in-memory storage and share sheet, until it is removed. All share one key, generated anew for
 * each run.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { files } from '@/platform/files.memory';
import { shareSheet } from '@/platform/share-sheet.memory';
import { nativeServerOrigin } from '../service/origin';
import { clearRecoveryExports, exportRecoveryKey } from './recovery-export';
import {
  displayRecoveryKey,
  generateRecoveryKey,
  normalizeRecoveryKey,
  unwrapRecoveryKey,
  wrapRecoveryKey,
} from './recovery-key';

afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});
const key = generateRecoveryKey();
const shown = displayRecoveryKey(key);

test('a key is taken however a person writes it down, and nothing else is', () => {
  // Eight groups of eight make the 64 hex digits of the key.
  expect(shown).toMatch(/^RIVU(-[0-9A-F]{8}){8}$/);
  const written = [
    key,
    shown,
    ` ${shown.toLowerCase()}\n`,
    shown.replace('RIVU', 'roda'),
    key.toUpperCase().replace(/.{16}/g, '$& \n'),
  ];
  for (const text of written) expect(normalizeRecoveryKey(text)).toBe(key);
  // One digit too few, one too many, and separators other than the hyphen.
  for (const text of ['', key.slice(1), `${key}0`, shown.replace('RIVU-', 'RIVU '), shown.replaceAll('-', '.')]) {
    expect(() => normalizeRecoveryKey(text)).toThrow('Введите сохранённый ключ восстановления.');
  }
});

test('a wrapped account key opens with this key for this account alone', async () => {
  const owner = { origin: 'https://rivu.test', login: 'anna', publicKey: 'a'.repeat(64) };
  const accountKey = 'c'.repeat(64);
  const vault = await wrapRecoveryKey(shown, accountKey, owner);
  expect(await unwrapRecoveryKey(key, vault, owner)).toBe(accountKey);
  // Another key, another login, an overlong ciphertext, no vault and no key all end in the same
  // message, so it doesn't tell which part was wrong.
  const wrong: Parameters<typeof unwrapRecoveryKey>[] = [
    [generateRecoveryKey(), vault, owner],
    [key, vault, { ...owner, login: 'boris' }],
    [key, { ...vault, ciphertext: vault.ciphertext.padEnd(1025, 'A') }, owner],
    [key, null, owner],
    ['', vault, owner],
  ];
  for (const tried of wrong) await expect(unwrapRecoveryKey(...tried)).rejects.toThrow('Неверный ключ восстановления.');
  await expect(wrapRecoveryKey(key, accountKey.toUpperCase(), owner)).rejects.toThrow(
    'Не удалось проверить данные аккаунта.',
  );
});

test('the file with the key waits a day for whoever reads it', async () => {
  vi.useFakeTimers();
  const share = vi.spyOn(shareSheet, 'shareFile').mockImplementation(async uri => {
    const lines = (await files.readText(uri)).split('\n');
    expect(uri).toMatch(/\/rivu-recovery-key\.txt$/);
    expect(lines).toEqual([expect.any(String), nativeServerOrigin(), 'anna', shown, '', expect.any(String)]);
  });
  await exportRecoveryKey('anna', key);
  expect(share).toHaveBeenCalledTimes(1);
  expect(files.held.size).toBe(1);
  // The async variant also lets the removal that the timer starts run to its end.
  await vi.advanceTimersByTimeAsync(86_400_000);
  expect(files.held.size).toBe(0);
  // After a failed share the file goes at once, without the day's wait.
  share.mockRejectedValue(new Error('The sheet broke'));
  await expect(exportRecoveryKey('anna', key)).rejects.toThrow('The sheet broke');
  expect(files.held.size).toBe(0);

  // Written directly, as if left by an earlier run: no timer knows of it.
  await files.write(`${files.cache}rivu-recovery-export/rivu-recovery-key.txt`, shown);
  await clearRecoveryExports();
  expect(files.held.size).toBe(0);
});
