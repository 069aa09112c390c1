/*
 * Lays out the list of accounts: search, refresh, the controls for dedicated clients, the
 * messages, a card for each account and the buttons between pages. The data arrives from separate
 * sources, namely the page on show, the territories and the quality draft, and they are joined
 * here by public key. The switches write into the draft, which the controls above the list save
 * for all pages together. Other actions go up to the parent, which also says which account was
 * touched last.
 */
import { View } from 'react-native';
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import type { Notice } from '@/ui/kit/hooks/use-task';
import { RevealedPart } from '@/ui/kit/pages/page';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { AdminField } from '../form/fields';
import { AdminPageHead } from '../form/page-parts';
import type { useAdminRead } from '../form/periodic-read';
import { DedicatedClients } from './dedicated-clients';
import type { useAdminQualityAccess } from './quality-access';
import { UserCard } from './user-card';
import type { AdminUser, AdminUserList, Territory } from './user-list';
import type { useAdminUserPage } from './user-pages';

type UserListPageProps = {
  search: string;
  onSearch: (text: string) => void;
  /** Of the list's first page. */
  reading: Pick<ReturnType<typeof useAdminRead<AdminUserList>>, 'error' | 'busy'>;
  /** The page on show. */
  pages: ReturnType<typeof useAdminUserPage>;
  /**
   * Read apart from the accounts. If that fails, the message is shown and the cards are still
   * drawn, with whatever region and city the accounts bring along.
   */
  territories: Pick<ReturnType<typeof useAdminRead<Territory[]>>, 'data' | 'error'>;
  quality: ReturnType<typeof useAdminQualityAccess>;
  showsActivity: boolean;
  isBusy: boolean;
  /** The key of the account that something was done with last, and what went wrong with it. */
  touched: string | undefined;
  /**
   * Shown inside the card of the `touched` account, not among the messages above the list.
   */
  notice: Notice | undefined;
  onBack: () => void;
  onRefresh: () => void;
  onRole: (user: AdminUser) => void;
  onOpen: (page: 'journal' | 'territory' | 'deletion', user: AdminUser) => void;
};

export function UserListPage(props: UserListPageProps) {
  const { search, reading, pages, territories, quality, showsActivity, isBusy, touched, notice } = props;
  const { onSearch, onBack, onRefresh, onRole, onOpen } = props;
  const { draft, state } = quality;
  // An arrow function written straight into the card would be new on every render, so each card
  // would get changed props with every letter typed into the search.
  const onJournal = useSteadyHandler((user: AdminUser) => onOpen('journal', user));
  const onTerritory = useSteadyHandler((user: AdminUser) => onOpen('territory', user));
  const onDelete = useSteadyHandler((user: AdminUser) => onOpen('deletion', user));
  const steadyRole = useSteadyHandler(onRole);

  const { page } = pages;
  const query = search.trim().toLowerCase();
  // A paged list is shown as it came, while a complete one is filtered here. ' Vera ' becomes
  // 'vera' and matches any login that contains it; an empty query matches all of them.
  const users = page?.users.filter(({ login }) => page.isPaged || login.includes(query)) ?? [];
  // Without data the map is empty, and the lookups below fall back to empty text.
  const places = new Map(territories.data?.map(territory => [territory.publicKey, territory]));
  // Entries without text are filtered out below. The territory error gets a prefix, to tell it
  // from a failure of the list itself.
  const errors = [reading.error, territories.error && `${t('Регион и город')}: ${t(territories.error)}`, pages.error];

  // Loading the list anew runs through the draft, which drops its choices only once `pages.reload`
  // has brought a list for the same administrator. 'Ничего не найдено' needs a loaded page, so it
  // doesn't show up during the first read.
  return (
    <>
      <AdminPageHead title="Пользователи" busy={isBusy} onLeave={onBack} />
      <AdminField label="Поиск по логину" value={search} onChange={onSearch} />
      <SectionText style={g.small}>
        {t('Регион и город задаёт администратор. Они используются только для выбора аудитории рассылок.')}
      </SectionText>
      <Button secondary disabled={reading.busy || isBusy} onPress={onRefresh}>
        {t('Обновить')}
      </Button>
      <DedicatedClients
        draft={draft}
        state={state}
        isBusy={isBusy}
        onSaved={onRefresh}
        onReload={() => draft.reload(pages.reload)}
      />
      {pages.busy && !reading.error && <SectionText style={g.body}>{t('Загружаем…')}</SectionText>}
      {errors.filter(Boolean).map(error => (
        <SectionText key={error} accessibilityRole="alert" style={g.error}>
          {t(error)}
        </SectionText>
      ))}
      {page && users.length === 0 && <SectionText style={g.small}>{t('Ничего не найдено')}</SectionText>}
      {users.map(user => {
        // The two frames are different components, so React mounts a card anew when its account
        // becomes the touched one or stops being it.
        const Frame = user.publicKey === touched ? RevealedPart : View;
        // An empty region or city on the account gives way to the one from the territories. The
        // own account can't be deleted, nor the one with the support's login. An empty login is
        // let through before that comparison, because two empty texts would be equal and every
        // account without a login would then be locked.
        return (
          <Frame key={user.publicKey}>
            <UserCard
              user={user}
              region={user.region || (places.get(user.publicKey)?.region ?? '')}
              city={user.city || (places.get(user.publicKey)?.city ?? '')}
              isDedicated={draft.value(user.publicKey)}
              isDeletable={user.publicKey !== page?.self && (user.login === '' || user.login !== page?.supportLogin)}
              showsActivity={showsActivity}
              isBusy={isBusy}
              isChoiceLocked={state.busy || !state.authorized || state.conflict}
              failure={user.publicKey === touched ? notice : undefined}
              onRole={steadyRole}
              onTerritory={onTerritory}
              onJournal={onJournal}
              onDelete={onDelete}
              onDedicated={draft.change}
            />
          </Frame>
        );
      })}
      {pages.previous && (
        <Button secondary onPress={pages.previous}>
          {t('Назад')}
        </Button>
      )}
      {pages.next && (
        <Button secondary onPress={pages.next}>
          {t('Далее')}
        </Button>
      )}
    </>
  );
}
