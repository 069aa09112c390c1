import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { fileModule } from '../../e2e/phone/system/expo-files';
import { canonicalAddress } from './file-address';
import { createMemoryFiles } from './files.memory';

const folder = mkdtempSync(join(tmpdir(), 'rivu-'));
afterAll(() => rmSync(folder, { recursive: true }));
vi.mock('expo-file-system/legacy', () => ({}));
vi.mock('expo-file-system', () => {
  const native = fileModule(folder, new Map()) as unknown as Record<string, unknown>;
  return {
    File: native.FileSystemFile,
    Directory: native.FileSystemDirectory,
    FileMode: { ReadOnly: 'r' },
    Paths: { cache: { uri: native.cacheDirectory }, document: { uri: native.documentDirectory } },
  };
});

test('a file has one address, however it was written', async () => {
  const files = createMemoryFiles();
  const name = 'отчёт №1 (50%).txt';
  await files.write(`${files.cache}a/${encodeURIComponent(name)}`, 'текст');
  const [entry] = await files.list(`${files.cache}a`);
  expect(entry).toMatchObject({ name, kind: 'file', size: 10 });
  expect(await files.readText(entry!.uri)).toBe('текст');
  expect(await files.readText(`${files.cache}a/${name}`)).toBe('текст');
  expect(canonicalAddress(canonicalAddress(`file:/data/${name}`))).toBe(`file:///data/${encodeURIComponent(name)}`);
  await expect(files.write(`${files.cache}../secret`, '')).rejects.toThrow('Invalid file address');
  await files.remove(files.cache);
  expect(await files.info(entry!.uri)).toBeNull();
});

test('a phone reads and writes what its Java has no room for', async () => {
  const { files }: typeof import('./files') = await import(`${import.meta.dirname}/files.ts`);
  const uri = `${files.cache}film`;
  const text = 'Фильм '.repeat(3 * 2 ** 20);
  await files.write(uri, text);
  expect((await files.readText(uri)) === text).toBe(true);
  const content = Buffer.from(text);
  expect(content.equals(await files.read(uri))).toBe(true);
  expect(content.subarray(5).equals(await files.read(uri, 5, content.length))).toBe(true);
});
