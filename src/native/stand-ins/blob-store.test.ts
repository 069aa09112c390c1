import { expect, test } from 'vitest';
import { createBlobStore } from './blob-store';
import { createMemoryBlobTable } from './blob-table.memory';

test('a removed text never comes back from an older store, whatever was there', async () => {
  const store = createBlobStore(createMemoryBlobTable());
  expect(await store.localBlobImport('voice', 'a', 'old')).toEqual({ kind: 'value', value: 'old' });
  expect(await store.localBlobImport('voice', 'a', 'older')).toEqual({ kind: 'value', value: 'old' });
  await store.localBlobRemove('voice', 'absent');
  await store.localBlobRemove('voice', 'a');
  for (const key of ['a', 'absent']) {
    expect(await store.localBlobImport('voice', key, 'old')).toEqual({ kind: 'removed' });
  }
  expect(await store.localBlobKeys('voice', '')).toEqual([]);

  await store.localBlobSet('voice', 'a', 'new');
  expect(await store.localBlobImport('voice', 'a', 'old')).toEqual({ kind: 'value', value: 'new' });
  expect(await store.localBlobGet('attachment', 'a')).toBeNull();
});

test('receipts have exactly their members and count UTF-16 units', async () => {
  const store = createBlobStore(createMemoryBlobTable());
  const receipt = { v: 1, namespace: 'stage', key: 'k', ticket: 't' };
  expect(await store.localBlobSetVerified('stage', 'k', '👋я', 't')).toEqual({ ...receipt, utf16Length: 3 });
  expect(await store.localBlobGetOrSetVerified('stage', 'k', 'other', 't')).toEqual({
    ...receipt,
    kind: 'existing',
    value: '👋я',
    utf16Length: 3,
  });
  expect(await store.localBlobGetOrSetVerified('stage', 'k', '👋я', 't')).toEqual({
    ...receipt,
    kind: 'input',
    utf16Length: 3,
  });
});
