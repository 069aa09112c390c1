/*
 * Checks how exported files are named and that no copy of them outlives its use. The platform's
 * files and share sheet are replaced by versions in memory, whose contents the tests look at after
 * each export.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { files } from '@/platform/files.memory';
import { shareSheet } from '@/platform/share-sheet.memory';
import { exportedName, shareAdminFile, shareAdminJSON } from './export-file';

const left = () => [...files.held.keys()];
beforeEach(() => {
  shareSheet.shared = [];
  shareSheet.isAvailable = true;
  shareSheet.isReadLater = false;
});

// The emoji gives one “_” and not two, since the pattern works on whole code points.
test.each([
  ['rivu-consents-1766505600000.json', 'rivu-consents-1766505600000.json'],
  ['отчёт 1/2.pdf', 'отчёт_1_2.pdf'],
  ['😀', '_'],
  ['..', 'export.json'],
  ['', 'export.json'],
])('a file called "%s" leaves as "%s"', (name, exported) => expect(exportedName(name)).toBe(exported));

test('a long name fits on every disk', () => {
  // Cutting to 150 letters isn't enough here: “я” takes two bytes in UTF-8, which makes 300.
  expect(new TextEncoder().encode(exportedName('я'.repeat(200))).length).toBeLessThanOrEqual(255);
});

test('an exported list is shared as it is, and no copy of it stays', async () => {
  let seen = '';
  // Read while the sheet is open, because the file is gone when the export returns.
  shareSheet.shareFile = async uri => {
    seen = await files.readText(uri);
  };
  await shareAdminJSON('list', { login: 'аня' });
  expect(seen).toBe('{\n  "login": "аня"\n}');
  expect(left()).toEqual([]);
});

test('another app can still read it when the sheet has closed, but not for ever', async () => {
  vi.useFakeTimers();
  shareSheet.isReadLater = true;
  await shareAdminFile('list', 'text');
  expect(left()).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(left()).toEqual([]);
  vi.useRealTimers();
});

test('what is no longer wanted, or can’t be shared, leaves nothing behind either', async () => {
  let checks = 0;
  const check = () => {
    // The third check comes after the file was written, so this failure has something to remove.
    if (++checks === 3) throw new Error('Gone');
  };
  await expect(shareAdminFile('list', 'text', 'text/plain', check)).rejects.toThrow('Gone');
  shareSheet.isAvailable = false;
  await expect(shareAdminFile('list', 'text')).rejects.toThrow('Не удалось открыть меню отправки.');
  expect([left(), shareSheet.shared]).toEqual([[], []]);
});
