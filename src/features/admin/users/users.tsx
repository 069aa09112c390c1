/*
 * Shows the list of accounts, or in its stead one of three pages about a single account. The first
 * read feeds `useAdminUserPage`, and the page that comes out of it feeds both the quality access
 * and the list. Raising `revision` is how a change reaches the screen: the first list, the page on
 * show and the territories are all read again. Search, place and the touched row are kept here, so
 * they outlast a visit to an account's page.
 */
import { useState } from 'react';
import { t } from '@/core/i18n/language';
import { showAlert } from '@/platform/alert-dialog';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import { useAdminBack } from '../form/back-action';
import { useAdminRead } from '../form/periodic-read';
import type { AdminSectionProps } from '../section-props';
import { AdminUserReports } from './complaint-journal';
import { useAdminQualityAccess } from './quality-access';
import { UserTerritory } from './territory';
import { UserDeletion } from './user-deletion';
import { type AdminUser, accountName, parseTerritories, parseUserList } from './user-list';
import { UserListPage } from './user-list-page';
import { useAdminUserPage } from './user-pages';

type Opened = { readonly page: 'journal' | 'territory' | 'deletion'; readonly user: AdminUser };

/** All accounts of the server: their rights, where they are at home, complaints, and who is a dedicated client. */
export function AdminUsers({ client, minimal, onBack, backRef }: AdminSectionProps) {
  const [search, setSearch] = useState('');
  const [revision, setRevision] = useState(0);
  const [opened, setOpened] = useState<Opened>();
  /** The key of the account that something was done with last. The list, which is long, shows it when it comes back. */
  const [touched, setTouched] = useState<string>();
  const reading = useAdminRead(async () => parseUserList(await client.adminUsersPage()), [client, revision]);
  // Read anew, the list stays on show: whoever works through it doesn't lose their place.
  const [last, setLast] = useState(reading.data);
  // Set while rendering, so React renders again at once; the comparison ends that after one round.
  if (reading.data && reading.data !== last) setLast(reading.data);
  // The old list only bridges a read that is under way. Once a read has failed and nothing is
  // busy, `first` is undefined.
  const first = reading.data ?? (reading.busy ? last : undefined);
  const pages = useAdminUserPage(client, first, search, revision);
  const { page } = pages;
  const isPaged = first?.isPaged;
  // A server that doesn't page has the regions elsewhere.
  const territories = useAdminRead(
    async () => (isPaged === false ? parseTerritories(await client.adminTerritories()) : []),
    [client, isPaged, revision],
  );
  const quality = useAdminQualityAccess(client, last?.self, page?.users, last?.isPaged);
  const { isBusy, run } = useTask();
  const [notice, say] = useNotice();
  const refresh = () => setRevision(last => last + 1);
  const toList = () => setOpened(undefined);
  // Off while an account's page is open, because that page is given the same `backRef`.
  const leave = useAdminBack(backRef, onBack, {
    dirty: quality.state.dirty > 0,
    busy: isBusy || quality.state.busy,
    enabled: !opened,
  });

  const changeRole = ({ publicKey, admin }: AdminUser) => {
    setTouched(publicKey);
    return run(async () => {
      // Flips the role that the row showed when it was pressed. If the call fails, `refresh` isn't
      // reached.
      await client.adminRole(publicKey, !admin);
      refresh();
    }, say);
  };
  const askForRole = (user: AdminUser) => {
    const outcome = user.admin
      ? 'Права администратора будут сняты.'
      : 'Пользователь получит доступ к панели и управлению правами.';
    showAlert(t('Изменить права?'), `${accountName(user)} — ${t(outcome)}`, [
      { text: t('Отмена'), style: 'cancel' },
      { text: t('Подтвердить'), onPress: () => void changeRole(user) },
    ]);
  };

  // This return must stay below all hooks, since React needs them to run in the same order on each
  // render.
  if (opened) {
    const shared = { client, user: opened.user, onBack: toList, backRef };
    switch (opened.page) {
      case 'journal':
        return <AdminUserReports {...shared} />;
      case 'territory':
        return <UserTerritory {...shared} onSaved={refresh} />;
      case 'deletion':
        return (
          <UserDeletion
            {...shared}
            onDeleted={() => {
              // The neighbour is looked up before the refresh, while the deleted row is still
              // listed. With the account at 4 the list comes back to the row at 5; after the last
              // row there is none, and nothing is touched. An account no longer on the page gives
              // -1, and so the first row.
              const place = page?.users.findIndex(({ publicKey }) => publicKey === opened.user.publicKey) ?? 0;
              setTouched(page?.users[place + 1]?.publicKey);
              toList();
              refresh();
            }}
          />
        );
    }
  }
  return (
    <UserListPage
      search={search}
      onSearch={text => {
        setSearch(text);
        // The touched row belongs to the earlier results, so a new search forgets it.
        setTouched(undefined);
      }}
      reading={reading}
      pages={pages}
      territories={territories}
      quality={quality}
      showsActivity={!minimal}
      isBusy={isBusy}
      touched={touched}
      notice={notice}
      onBack={leave}
      onRefresh={refresh}
      onRole={askForRole}
      onOpen={(page, user) => {
        say('');
        setTouched(user.publicKey);
        setOpened({ page, user });
      }}
    />
  );
}
