import { expect, test } from 'vitest';
import { createMemorySecrets } from '@/platform/secrets.memory';
import { createMemoryBlobTable } from './blob-table.memory';
import { createSecureMessaging } from './secure-messaging';

const owner = '1'.repeat(64);

test('an instance outlives the app, sealed, and ends when it is retired', async () => {
  const [table, keys] = [createMemoryBlobTable(), createMemorySecrets()];
  const engine = createSecureMessaging(table, keys);
  expect(await engine.status(owner)).toBeNull();

  // Two at once must not seal under two keys.
  const [begun] = await Promise.all([engine.beginInstance(owner, true), engine.beginInstance('2'.repeat(64), true)]);
  expect(JSON.parse(begun)).toEqual({
    owner,
    instance: expect.stringMatching(/^[0-9a-f]{32}$/),
    revision: 0,
    ready: false,
    legacyBlocked: true,
    unusedRecovery: true,
    fences: [],
    authorities: [],
    upgradedPeers: [],
  });
  const restarted = createSecureMessaging(table, keys);
  expect(await restarted.status(owner)).toBe(begun);
  expect(JSON.parse(await restarted.status('2'.repeat(64)).then(String))).toMatchObject({ legacyBlocked: true });
  expect([...table.held.values()].join()).toMatch(/^[0-9a-f,]+$/);
  expect([...keys.entries.values()]).toMatchObject([{ access: 'after-first-unlock' }]);

  await restarted.retire(owner);
  expect(await restarted.status(owner)).toBeNull();
});

test('a state without its key still keeps the profile blocked', async () => {
  const table = createMemoryBlobTable();
  await createSecureMessaging(table, createMemorySecrets()).beginInstance(owner, true);
  const moved = createSecureMessaging(table, createMemorySecrets());
  expect(JSON.parse(String(await moved.status(owner)))).toMatchObject({ instance: '', legacyBlocked: true });
  await moved.beginInstance(owner, true);
  expect(JSON.parse(String(await moved.status(owner))).instance).not.toBe('');
});
