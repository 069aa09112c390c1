/*
 * Draws one tab at a time between a shared header and tab bar, and keeps here the state that must
 * outlast a change of tab: the search text, the call filter, the settings section and the open
 * question about a favourite. The search text and filter start from the session's stored view and
 * are copied back to it after each change, so a newly mounted screen resumes with them. Tab
 * changes go out through onTabChange together with a callback that resets scrolling and settings.
 * Messages from calls, favourites and the parent are gathered into one notices element, which is
 * handed to whichever tab is drawn.
 */
import { useEffect, useRef, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { Contact } from '@/model/contacts/contact-record';
import { useInsets } from '@/platform/window-frame';
import { placeCall } from '@/screens/calls/place-call';
import { GroupList } from '@/screens/groups/list/group-list';
import { SettingsPanel } from '@/screens/settings/hub/settings-panel';
import { AndroidSigningUpdateNotice } from '@/screens/settings/update/update-notice';
import { useHub, useMessengerSource } from '@/screens/shell/messenger-context';
import type { HomeScreenProps, HomeTab, SettingsSection } from '@/screens/shell/screen-properties';
import { TutorialFrame } from '@/screens/shell/tutorial-targets';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useNotice } from '@/ui/kit/hooks/use-task';
import { SectionTypography } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';
import type { ContactListHandle } from './board/contact-list';
import { FavoriteConfirmation } from './board/favorite-confirmation';
import { CallHistory } from './calls/call-history';
import { HomeHeader } from './home-header';
import { HomeIconNotice } from './home-icon-notice';
import { HomeNotices } from './home-notices';
import { homeViewOf } from './home-view';
import { BoardTab } from './tabs/board-tab';
import { HomeTabBar } from './tabs/tab-bar';
import { useFavorites } from './use-favorites';

/** The main screen of somebody who has a name: their contacts, their calls, and the settings. */
export function HomeScreen(props: HomeScreenProps) {
  const { settings, contacts, tab, externalError, onTabChange, onOpen, onAdd, onHome } = props;
  const { settingsRequest, onSettingsOpened } = props;
  const insets = useInsets();
  const messenger = useMessengerSource();
  // A missing hub gives the empty string, which is not in the list, so nobody is asked for an
  // account before a state is known.
  const needsAccount = useHub(hub =>
    ['unconfigured', 'profile-error', 'unauthorized', 'deleted'].includes(hub?.server ?? ''),
  );
  // Holds firstWidth, or 0 without one, until onLayout reports the measured width. Both are
  // rounded down: 390.6 becomes 390.
  const [width, setWidth] = useState(Math.floor(props.firstWidth ?? 0));
  // The initialiser keeps one mutable object for as long as the screen is mounted. Writing to it
  // draws nothing anew, which is why the query and filter also have React state.
  const [view] = useState(() => homeViewOf(messenger));
  const [query, setQuery] = useState(view.query);
  const [callFilter, setCallFilter] = useState(view.callFilter);
  // visit grows with each request, so asking for the section that is already open still produces
  // new properties for the panel.
  const [settingsPage, setSettingsPage] = useState<{ section: SettingsSection; visit: number }>({
    section: 'main',
    visit: 0,
  });
  // A counter rather than a flag: each press of the header's button in the groups tab hands
  // GroupList a different number, so a second press can be told from the first.
  const [groupRequest, setGroupRequest] = useState(0);
  const [error, say] = useNotice();
  const favorites = useFavorites(props.onFavorite);
  const { candidate } = favorites;
  const list = useRef<ContactListHandle>(null);
  const isBoard = tab === 'contacts';
  const isGroups = tab === 'groups';
  // Somebody without an account but with contacts can still add: needsAccount with three contacts
  // gives true, with none it gives false and the header gets no onAdd.
  const canAdd = isBoard && !(needsAccount && contacts.length === 0);

  useEffect(() => {
    Object.assign(view, { query, callFilter });
  }, [view, query, callFilter]);
  /** At its top. */
  const openSettings = useSteadyHandler((section: SettingsSection) =>
    setSettingsPage(({ visit }) => ({ section, visit: visit + 1 })),
  );
  // The stored offsets are cleared as well as the mounted list, because a list that is not drawn
  // now takes its starting position from them when it mounts. Outside the contacts tab the ref may
  // be empty, hence the optional call.
  const toTop = useSteadyHandler(() => {
    Object.assign(view, { offset: 0, callOffset: 0 });
    list.current?.scrollTo({ y: 0, animated: false });
    openSettings('main');
  });
  // Unlike a change of tab, this also empties the search and the notice. It happens only when
  // onHome runs the callback, so the parent decides whether and when.
  const returnHome = () =>
    onHome(() => {
      setQuery('');
      say('');
      toTop();
    });
  const changeTab = (next: HomeTab) => onTabChange(next, toTop);
  // The order matters: toTop selects the main section, and the second call replaces it. From visit
  // 3, 'update' ends up as visit 5, since both updates build on the previous state.
  const leadTo = (section: SettingsSection) =>
    onTabChange('settings', () => {
      toTop();
      openSettings(section);
    });
  // The old message is cleared first so that it doesn't stand there while the call is being
  // placed; whatever text placeCall resolves to is then shown.
  const call = async ({ publicKey }: Contact, isVideo: boolean) => {
    say('');
    say(await placeCall(messenger.current(), publicKey, isVideo));
  };
  // A request that arrives while another tab is open waits, because tab is a dependency too.
  // onSettingsOpened is called only after the section has been chosen, so the parent learns that
  // the request was used.
  useEffect(() => {
    if (!settingsRequest || tab !== 'settings') return;
    openSettings(settingsRequest);
    onSettingsOpened();
  }, [settingsRequest, tab, openSettings, onSettingsOpened]);

  const notices = <HomeNotices error={error} externalError={externalError} favorite={favorites.notice} />;
  return (
    <View
      onLayout={({ nativeEvent }) => setWidth(Math.floor(nativeEvent.layout.width))}
      style={[styles.screen, { backgroundColor: isBoard ? colors.homeBackground : colors.background }]}
    >
      <SectionTypography enabled={!isBoard} scale={tab === 'settings' ? 1.12 : 1.06}>
        <HomeHeader
          settings={settings}
          isBoard={isBoard}
          onHome={returnHome}
          addLabel={t(isGroups ? 'Создать общий чат' : 'Добавить собеседника')}
          addHint={isGroups ? 'create-group' : 'invite'}
          onAdd={isGroups ? () => setGroupRequest(groupRequest + 1) : canAdd ? onAdd : undefined}
        />
        <AndroidSigningUpdateNotice onOpen={() => leadTo('update')} />
        {isBoard && <HomeIconNotice onOpen={() => leadTo('install')} />}
        <TutorialFrame>
          {isBoard && (
            <BoardTab
              {...props}
              query={query}
              onQuery={setQuery}
              availableWidth={Math.max(0, width - uiSize(36))}
              list={list}
              needsAccount={needsAccount}
              favorites={favorites}
              notices={notices}
            />
          )}
          {tab === 'calls' && (
            <CallHistory
              contacts={contacts}
              filter={callFilter}
              onFilter={setCallFilter}
              onOpen={onOpen}
              onCall={call}
              onFavorite={contact =>
                contact.favorite ? favorites.favoriteNoticeFor(contact) : favorites.requestFavorite(contact)
              }
              say={say}
              notices={notices}
            />
          )}
          {isGroups && <GroupList onOpen={props.onOpenGroup} createRequest={groupRequest} listHeader={notices} />}
          {tab === 'settings' && (
            <SettingsPanel
              {...settingsPage}
              settings={settings}
              contacts={contacts}
              onSection={openSettings}
              onSaveProfile={props.onSaveProfile}
              onUpdate={props.onUpdate}
              notices={notices}
            />
          )}
        </TutorialFrame>
      </SectionTypography>
      <HomeTabBar tab={tab} onSelect={changeTab} bottomInset={insets.bottom} />
      {candidate && (
        <FavoriteConfirmation
          contact={candidate}
          onConfirm={() => favorites.confirmFavorite(candidate)}
          onClose={favorites.close}
        />
      )}
    </View>
  );
}

const styles = StyleSheet.create({ screen: { flex: 1 } });
