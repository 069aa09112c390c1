/*
 * Checks which links count as invitations, and how a waiting one behaves when loading, capturing
 * and clearing overlap or the app restarts. The store is tested on a storage of its own first,
 * then through the module's shared state, which lasts from one test to the next unless the modules
 * are reset.
 */
import { expect, test, vi } from 'vitest';
import { incomingLinks } from '@/platform/incoming-links.memory';
import {
  captureInvitationLink,
  createPendingInvitationStore,
  nativeInvitationToken,
  pendingInvitationLink,
} from './opening-link';

const token = `${'a1'.repeat(16)}.${'b2'.repeat(32)}`;
const other = `${'c3'.repeat(16)}.${'d4'.repeat(32)}`;

// The fragment goes before the query, even when it is empty: `#invite=` yields an empty text, not
// null, so the good token in the query isn't used.
test.each([
  [`rivu://invite#invite=${token}`, token],
  [`vodudi://invite?invite=${token}`, token],
  [`app.roda.messenger://invite?invite=${other}#invite=${token}`, token],
  [`rivu://invite?invite=${token}#invite=`, null],
  [`rivu://chat#invite=${token}`, null],
  [`https://invite/#invite=${token}`, null],
  [`rivu://invite#invite=${token.toUpperCase()}`, null],
  [`rivu://invite#invite=${token.replace('.', '')}`, null],
  ['no link', null],
])('%s', (link, expected) => {
  expect(nativeInvitationToken(link)).toBe(expected);
});

test('the newest invitation waits, on the device too, until it is answered', async () => {
  let stored: string | null = other;
  const steps: string[] = [];
  const store = createPendingInvitationStore({
    get: async () => stored,
    set: async value => {
      // Slower than the removal behind it.
      await new Promise(resolve => setTimeout(resolve, 5));
      steps.push('set');
      stored = value;
    },
    remove: async () => {
      steps.push('remove');
      stored = null;
    },
  });
  const changes: (string | null)[] = [];
  store.watch(() => changes.push(store.get()));

  const loading = store.load();
  // Capturing changes the store before its first wait, while load still waits for the storage.
  // Load then sees a newer generation and drops what it read.
  const capturing = store.capture(`rivu://invite#invite=${token}`);
  await loading;
  expect(store.get()).toBe(token);
  expect(await store.clear(other)).toBe(false);
  // The removal queues behind the slow write. Run side by side, the write would end last and bring
  // the answered token back.
  expect(await store.clear(token)).toBe(true);
  expect(await capturing).toBe(true);
  // Two changes only: neither the dropped load nor the refused clear notifies anybody.
  expect([steps, stored, changes]).toEqual([['set', 'remove'], null, [token, null]]);

  stored = other;
  await store.load();
  expect(store.get()).toBe(other);
});

test('a link that reaches the running app wins over the one that opened it, however late that is known', async () => {
  let answer = (_link: string) => {};
  // Has to be in place before captureInvitationLink, which asks for the opening link only once.
  incomingLinks.opener = new Promise(resolve => (answer = resolve));
  captureInvitationLink();
  incomingLinks.open(`rivu://invite#invite=${token}`);
  answer(`rivu://invite#invite=${other}`);
  await incomingLinks.opener;
  expect(pendingInvitationLink()).toBe(token);
});

// A link is kept for 30 minutes, so these two end one minute from now and one minute ago.
test.each([
  ['29 minutes ago still waits', 29, true],
  ['31 minutes ago is forgotten', 31, false],
])('a personal link of %s after a restart', async (_, minutes, isKept) => {
  // Fresh modules stand for the restart. The secrets are imported after the reset, so that the
  // test and the app share one instance.
  vi.resetModules();
  const { secrets } = await import('@/platform/secrets');
  const app = await import('./opening-link');
  const link = 'https://rivu.example/open.html#contact=anna';
  const expires = Date.now() + (30 - minutes) * 60_000;
  await secrets.set('roda.launch.v1', JSON.stringify({ link, expires }), 'when-unlocked');
  app.captureInvitationLink();
  // captureInvitationLink returns nothing to wait for, so a timer turn gives the reading time to
  // finish.
  await new Promise(resolve => setTimeout(resolve));
  expect(app.launchLink()).toBe(isKept ? link : null);
});
