import { expect, test } from 'vitest';
import { canonicalAddress } from './file-address';
import { createMemoryFiles } from './files.memory';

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
