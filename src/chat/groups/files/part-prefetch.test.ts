/*
 * Checks how sealed parts fetched ahead are held: low indexes in memory, later ones in a temporary
 * folder, and none handed out before `committed`. The tests share one module-wide slot, so each
 * one has to end with it empty.
 */
import { expect, test } from 'vitest';
import { files } from '@/platform/files';
import { clearGroupMediaPrefetch, groupMediaPrefetch } from './part-prefetch';
import { createGroupPrefetchDisk } from './prefetch-disk';

const box = (letter: string) => ({ nonce: 'a'.repeat(48), ciphertext: letter.repeat(64) });
const folders = async () => (await files.list(files.cache)).filter(({ name }) => name.startsWith('rivu-preview-'));

test('parts wait in memory and, the later ones, on the disk until their file is complete', async () => {
  const owner = {};
  const prefetch = groupMediaPrefetch(owner, 'a', true, 60, createGroupPrefetchDisk)!;
  expect(groupMediaPrefetch({}, 'b', true)).toBeUndefined();
  // With a count of 60 the valid indexes are 0 to 59, so 60 and -1 drop out. Index 59 is past the
  // 47 kept in memory, which makes the disk.
  expect(await prefetch.missing([0, 5, 59, 60, -1])).toEqual([0, 5, 59]);
  await prefetch.save(5, box('5'));
  await prefetch.save(59, box('9'));
  await expect(prefetch.save(0, { ...box('0'), nonce: 'a'.repeat(47) })).rejects.toThrow('Неверный фрагмент файла.');
  expect([await prefetch.missing([0, 5, 59]), await prefetch.take(5)]).toEqual([[0], undefined]);
  expect(await folders()).toHaveLength(1);

  prefetch.committed();
  await prefetch.save(0, box('0'));
  // Taking 59 and 5 empties the store and releases it. Part 0 came after `committed`, so it was
  // never kept.
  expect([await prefetch.take(59), await prefetch.take(5), await prefetch.take(0)]).toEqual([
    box('9'),
    box('5'),
    undefined,
  ]);
  expect([groupMediaPrefetch(owner, 'a'), await folders()]).toEqual([undefined, []]);
});

test('a device without room keeps what fits into memory', async () => {
  const owner = {};
  const prefetch = groupMediaPrefetch(owner, 'a', true, 60, async () => undefined)!;
  // 46 is the last index held in memory; 47 would need the disk.
  expect(await prefetch.missing([46, 47])).toEqual([46]);
  clearGroupMediaPrefetch(owner, key => key === 'a');
  expect(groupMediaPrefetch(owner, 'a')).toBe(prefetch);
  clearGroupMediaPrefetch(owner);
  expect(groupMediaPrefetch(owner, 'a')).toBeUndefined();
});
