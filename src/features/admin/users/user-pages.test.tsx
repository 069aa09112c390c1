/*
 * Runs `useAdminUserPage` against a fake client whose replies name their own request, so the login
 * on show tells which place and query the page was read for. The first test also logs the requests
 * and compares them in order at the end, which catches a read too many as well as a missing one.
 * The second checks the refusal of a foreign reply.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import type { ServerClient } from '@/net/api/client/server-client';
import { parseUserList } from './user-list';
import { useAdminUserPage } from './user-pages';

/** The server's list, by what was asked: a page is named by its one account. */
const list = (login: string, next: string | null, self = 'me') => ({
  self,
  users: [{ publicKey: login, login, dedicatedClient: false, qualityRevision: 0 }],
  nextUserCursor: next,
});
const first = parseUserList(list('anna', 'anna'));

test('the place in the list outlives a refresh and a search that was only typed', async () => {
  vi.useFakeTimers();
  const asked: string[] = [];
  const client = {
    async adminUsersPage(after: string, query: string) {
      asked.push(`${after}?${query}`);
      return list(`${after}>${query}`, query ? null : `${after}+`);
    },
  } as unknown as ServerClient;
  // `client` and `first` stay the same objects across rerenders, so only a new search, revision or
  // place can cause a read.
  const { result, rerender } = renderHook(({ search, revision }) => useAdminUserPage(client, first, search, revision), {
    initialProps: { search: '', revision: 0 },
  });
  const shown = () => result.current.page?.users[0]?.login;
  const settle = (ms = 0) => act(() => vi.advanceTimersByTimeAsync(ms));
  expect(shown()).toBe('anna');
  for (let page = 0; page < 2; page++) {
    act(() => result.current.next!());
    await settle();
  }
  expect(shown()).toBe('anna+>');

  rerender({ search: '', revision: 1 });
  // The place is unchanged, so the old page stays while revision 1 is being read.
  expect(shown()).toBe('anna+>');
  await settle();
  // The pause is 180 ms: 100 ms after " B" its timer is dropped, and " Bo " is asked for only in
  // the second 100 ms, as "bo".
  for (const search of [' B', ' Bo ']) {
    rerender({ search, revision: 1 });
    await settle(100);
  }
  expect(shown()).toBeUndefined();
  await settle(100);
  expect(shown()).toBe('>bo');
  rerender({ search: '', revision: 1 });
  await settle();
  expect(shown()).toBe('anna+>');
  act(() => result.current.previous!());
  await settle();
  expect(asked).toEqual(['anna?', 'anna+?', 'anna+?', '?bo', 'anna+?', 'anna?']);
  vi.useRealTimers();
});

test('a page that was read for another administrator isn’t shown', async () => {
  const client = { adminUsersPage: async () => list('vera', null, 'other') } as unknown as ServerClient;
  const { result } = renderHook(() => useAdminUserPage(client, first, '', 0));
  act(() => result.current.next!());
  await vi.waitFor(() =>
    expect(result.current.error).toBe('Аккаунт администратора изменился. Откройте список заново.'),
  );
  expect(result.current.page).toBeUndefined();
});
