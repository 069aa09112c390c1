import { useEffect, useState } from 'react';
import { failureText } from '@/core/i18n/failure-text';
import type { ServerClient } from '@/net/api/client/server-client';
import { OTHER_ADMINISTRATOR } from './quality-access';
import { type AdminUserList, parseUserList } from './user-list';

const TYPING_PAUSE_MS = 180;
const FIRST_PAGE: readonly string[] = [''];

/**
 * The accounts on show: `first` itself, or another page of the same list. With another `revision` it is read anew, and stays
 * on show meanwhile. Where somebody stands in the list outlives that, as it outlives a search that was only typed.
 */
export function useAdminUserPage(
  client: ServerClient,
  first: AdminUserList | undefined,
  search: string,
  revision: number,
) {
  const query = search.trim().toLowerCase();
  const self = first?.self;
  /** The places from which the pages up to this one were read. */
  const [trail, setTrail] = useState({ query: '', cursors: FIRST_PAGE });
  const cursors = trail.query === query ? trail.cursors : FIRST_PAGE;
  const cursor = cursors.at(-1)!;

  const [fetched, setFetched] = useState<{ place: string; page?: AdminUserList; error: string }>();
  const isFirst = query === '' && cursor === '';
  const place = JSON.stringify([self, query, cursor]);
  const isFetching = first?.isPaged === true && !isFirst;
  // biome-ignore lint/correctness/useExhaustiveDependencies: another revision is another reason to read
  useEffect(() => {
    if (!isFetching) return;
    let isWanted = true;
    const fetchPage = async () => {
      const page = parseUserList(await client.adminUsersPage(cursor, query));
      if (page.self !== self) throw new Error(OTHER_ADMINISTRATOR);
      return { place, page, error: '' };
    };
    const timer = setTimeout(
      async () => {
        const outcome = await fetchPage().catch(failure => ({ place, error: failureText(failure) }));
        if (isWanted) setFetched(outcome);
      },
      query !== '' && cursor === '' ? TYPING_PAUSE_MS : 0,
    );
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [client, self, query, cursor, place, isFetching, revision]);

  const { page, error = '' } = isFetching ? (fetched?.place === place ? fetched : {}) : { page: first };
  const open = (next: readonly string[]) => setTrail({ query, cursors: next });
  return {
    page,
    error,
    busy: page === undefined && error === '',
    next: page?.next === undefined ? undefined : () => open([...cursors, page.next!]),
    previous: cursors.length > 1 ? () => open(cursors.slice(0, -1)) : undefined,
    /** Reads the same page once more, and only gives it back. */
    reload: async () =>
      parseUserList(await (first?.isPaged ? client.adminUsersPage(cursor, query) : client.adminOverview(24))),
  };
}
