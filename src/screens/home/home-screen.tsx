import { type ReactNode, type RefObject, useEffect, useMemo, useRef, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { changeBlockedContact } from '@/chat/personal/messenger/blocked-contacts';
import { t } from '@/core/i18n/language';
import { isConnectionNotice, visibleError } from '@/core/i18n/readable-errors';
import { useLanguage } from '@/core/i18n/use-language';
import { contactQueryMatcher } from '@/model/contacts/contact-query';
import type { Contact } from '@/model/contacts/contact-record';
import { useInsets } from '@/platform/window-frame';
import { AccountPanel } from '@/screens/account/entry/account-panel';
import { useHub, useMessengerSource } from '@/screens/shell/messenger-context';
import type { HomeScreenProps, HomeTab } from '@/screens/shell/screen-properties';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText, SectionTypography } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useThemePreference } from '@/ui/theme/theme-preference';
import { colors } from '@/ui/theme/themed-styles';
import { CloseContacts } from './board/close-contacts';
import type { ContactListHandle } from './board/contact-list';
import { ContactRemoval, type ContactRemovalRequest } from './board/contact-removal';
import { FavoriteConfirmation } from './board/favorite-confirmation';
import { ContactSearch, EmptyBoard } from './contact-search';
import { HomeHeader } from './home-header';
import { PlainSettings } from './plain-settings';
import { HomeTabBar } from './tabs/tab-bar';

const FAVORITE_NOTICE_MS = 4000;

/** The main screen of somebody who has a name: their contacts, and the settings. */
export function HomeScreen(props: HomeScreenProps) {
  const { settings, contacts, tab, externalError, onTabChange, onAdd, onHome } = props;
  useLanguage();
  useThemePreference();
  const insets = useInsets();
  const [width, setWidth] = useState(0);
  const [query, setQuery] = useState('');
  const list = useRef<ContactListHandle>(null);
  const needsAccount = useHub(hub => ['unconfigured', 'profile-error', 'unauthorized'].includes(hub?.server ?? ''));
  const isBoard = tab === 'Чаты';
  const isNewcomer = needsAccount && contacts.length === 0;

  const toTop = () => list.current?.scrollTo({ y: 0, animated: false });
  const returnHome = () => {
    setQuery('');
    toTop();
    onHome();
  };
  const changeTab = (next: HomeTab) => {
    onTabChange(next);
    toTop();
  };
  const error = visibleError(externalError);
  const notice = error !== '' && !isConnectionNotice(error, t) && (
    <TransientNotice accessibilityRole="alert" style={g.error}>
      {t(error)}
    </TransientNotice>
  );
  return (
    <SectionTypography enabled={!isBoard} scale={1.12}>
      <View
        onLayout={({ nativeEvent }) => setWidth(Math.floor(nativeEvent.layout.width))}
        style={[styles.screen, { backgroundColor: isBoard ? colors.homeBackground : colors.background }]}
      >
        <HomeHeader
          isBoard={isBoard}
          name={settings.displayName}
          onHome={returnHome}
          onAdd={isBoard && !isNewcomer ? onAdd : undefined}
        />
        {isBoard ? (
          <Board
            {...props}
            query={query}
            onQuery={setQuery}
            availableWidth={Math.max(0, width - uiSize(36))}
            list={list}
            notice={notice}
            needsAccount={needsAccount}
            isNewcomer={isNewcomer}
          />
        ) : (
          <PlainSettings mode={settings.mode}>{notice}</PlainSettings>
        )}
        <HomeTabBar tab={tab} onSelect={changeTab} bottomInset={insets.bottom} />
      </View>
    </SectionTypography>
  );
}

type BoardProps = HomeScreenProps & {
  query: string;
  onQuery: (text: string) => void;
  availableWidth: number;
  list: RefObject<ContactListHandle | null>;
  notice: ReactNode;
  /** The server doesn't know this profile, or no longer. */
  needsAccount: boolean;
  /** Somebody without account and contacts, who has nothing to search. */
  isNewcomer: boolean;
};

function Board(props: BoardProps) {
  useLanguage();
  const { contacts, query, onQuery, notice, needsAccount, isNewcomer, settings } = props;
  const { onOpen, onFavorite, onDelete, onReorder, onSound } = props;
  const messenger = useMessengerSource();
  const [removal, setRemoval] = useState<ContactRemovalRequest>();
  const [candidate, setCandidate] = useState<Contact>();
  const [favored, setFavored] = useState('');
  const isSearching = query.trim() !== '';
  const shown = useMemo(
    () => (isSearching ? contacts.filter(contactQueryMatcher(query)) : contacts),
    [contacts, query, isSearching],
  );
  useEffect(() => {
    if (favored === '') return;
    const end = setTimeout(() => setFavored(''), FAVORITE_NOTICE_MS);
    return () => clearTimeout(end);
  }, [favored]);

  const ask = (contact: Contact) => {
    setFavored('');
    setCandidate(contact);
  };
  const changeFavorite = async (contact: Contact) => {
    await onFavorite(contact, !contact.favorite);
    if (!contact.favorite) setFavored(contact.name + t(' — в избранном'));
  };
  const remove = async ({ contact: { publicKey }, kind }: ContactRemovalRequest) => {
    // They may have gone while the question was open.
    const contact = contacts.find(known => known.publicKey === publicKey);
    if (contact) await (kind === 'favorite' ? onFavorite(contact, false) : onDelete(contact));
  };
  const block = async ({ contact: { publicKey } }: ContactRemovalRequest) => {
    const { hub } = messenger.current();
    if (hub && [hub.active, hub.upgrading?.peer].includes(publicKey)) {
      throw new Error('Сначала завершите текущий звонок.');
    }
    const blocked = await changeBlockedContact(publicKey, true);
    hub?.applyBlocklist(blocked.map(contact => contact.publicKey));
  };
  const header = (
    <View style={styles.head}>
      {notice}
      {favored !== '' && (
        <SectionText accessibilityLiveRegion="polite" style={[styles.favored, { color: colors.green }]}>
          {favored}
        </SectionText>
      )}
      {needsAccount && <AccountPanel mode={settings.mode} />}
      {!isNewcomer && <ContactSearch query={query} onChange={onQuery} />}
      {contacts.length > 0 && shown.length === 0 && (
        <SectionText style={g.body}>{t('Никого не нашли. Попробуйте другое имя.')}</SectionText>
      )}
      {contacts.length === 0 && !isNewcomer && <EmptyBoard />}
    </View>
  );
  return (
    <View style={styles.body}>
      <CloseContacts
        contacts={shown}
        searching={isSearching}
        availableWidth={props.availableWidth}
        onOpen={onOpen}
        onRemove={setRemoval}
        onFavorite={ask}
        onReorder={onReorder}
        onSound={onSound}
        favoriteBusy={candidate !== undefined}
        listHeader={header}
        listScrollRef={props.list}
      />
      {candidate && (
        <FavoriteConfirmation
          contact={candidate}
          onConfirm={() => changeFavorite(candidate)}
          onClose={() => setCandidate(undefined)}
        />
      )}
      {removal && (
        <ContactRemoval
          request={removal}
          onConfirm={() => remove(removal)}
          onBlock={() => block(removal)}
          onClose={() => setRemoval(undefined)}
        />
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  screen: { flex: 1 },
  body: { flex: 1 },
  head: { gap: uiSize(12), paddingVertical: uiSize(12) },
  favored: { fontSize: uiSize(13) },
});
