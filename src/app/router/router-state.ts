import { useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { clearLaunch, launchLink, watchLaunchLink } from '@/account/invitation-link';
import { watchTogetherChat } from '@/chat/chat-requests';
import type { AccountSettings } from '@/core/formats/account-settings';
import { contactBook } from '@/model/contacts/contact-book';
import type { Contact } from '@/model/contacts/contact-record';
import { ownSettings } from '@/model/contacts/own-profile/own-settings';
import { useContacts, useOwnSettings } from '@/model/contacts/use-account';
import { readLaunch } from '@/net/api/access/launch-link';
import { watchCacheSettingsNavigation } from '@/screens/shell/cache-warnings';
import { useMessenger, useMessengerSource } from '@/screens/shell/messenger-context';
import type { ConnectScreenProps, HomeScreenProps, HomeTab, SettingsSection } from '@/screens/shell/screen-properties';
import { watchAppHome } from '@/ui/kit/brand/app-home';
import { useBackRequest } from '@/ui/kit/windows/back-request';
import { hasBegunWork } from '@/ui/kit/windows/begun-work';
import { mediaViewerVisible } from '@/ui/kit/windows/chat-cover';
import { isEntryHidden, useEntryLock } from '../entry-lock/entry-lock';
import { useBadgeUpdateSetup, useIncomingCallSetup } from '../prompts/setup-prompts';
import { contactActions } from './contact-actions';
import { useNativeNotificationOpen } from './notification-open';

/** What stands over the home screen, or beside it in a wide window. */
export type ShownPlace =
  | { kind: 'personal'; contact: Contact; visit: number }
  | { kind: 'group'; id: string }
  | Connection;

/** Where two people connect, with what a link has brought along. */
type Connection = { kind: 'connection' } & Pick<ConnectScreenProps, 'initialAccess' | 'invitation'>;

/**
 * A contact is named by the key alone: the contact book has the rest. Another `visit` of the same chat begins without the windows
 * that lay over it.
 */
type Place = { kind: 'personal'; peer: string; visit: number } | Exclude<ShownPlace, { kind: 'personal' }>;

export type RouterState = {
  /** "missing" is a profile that has no name yet: somebody who has to sign in or register. */
  settings: AccountSettings | 'loading' | 'unreadable' | 'missing';
  restore(): void;
  chat: ShownPlace | undefined;
  closeChat(): void;
  returnHome(): void;
  connected: ConnectScreenProps['onReady'];
  /** All that the home screen gets but the settings; `externalError` is still to be translated. Its functions stay the same. */
  home: Omit<HomeScreenProps, 'settings'>;
};

const UNREADABLE_CONTACTS = 'Не удалось открыть список собеседников. Ваши данные сохранены.';
const NOBODY: readonly Contact[] = [];

/** Where the user is in the app, and the ways from there. */
export function useRouter(): RouterState {
  const messenger = useMessengerSource();
  const stored = useStoredSettings();
  const { value: known, isUnreadable } = useContacts();
  const contacts = known ?? NOBODY;
  // Before their contacts are read, people would be greeted like somebody new.
  const isEarly = typeof stored.settings === 'object' && !known && !isUnreadable;
  const settings = isEarly ? 'loading' : stored.settings;
  const [place, setPlace] = useState<Place>();
  const [tab, setTab] = useState<HomeTab>('contacts');
  const [error, setError] = useState('');
  const [settingsRequest, setSettingsRequest] = useState<SettingsSection>();
  const hasSettings = typeof settings === 'object';
  const link = useSyncExternalStore(watchLaunchLink, launchLink, launchLink);
  const launch = useMemo(() => readLaunch(link), [link]);

  const [ways] = useState(() => {
    const closeChat = () => {
      // Until somebody leaves its page, a link to a server is still there after a reload.
      if (readLaunch(launchLink()).access) clearLaunch();
      setPlace(undefined);
    };
    const openContact = (peer: string) => {
      const isNew = mediaViewerVisible() && !hasBegunWork();
      setPlace(before => {
        const last = before?.kind === 'personal' ? before.visit : 0;
        return { kind: 'personal', peer, visit: isNew ? last + 1 : last };
      });
    };
    const returnHome = () => {
      closeChat();
      setTab('contacts');
      setError('');
    };
    return {
      closeChat,
      openContact,
      openGroup(id: string) {
        setTab('groups');
        setPlace({ kind: 'group', id });
      },
      returnHome,
      async connected({ publicKey }: Contact) {
        await contactBook.refresh();
        openContact(publicKey);
        if (contactBook.snapshot().isUnreadable) setError('Не удалось обновить список близких.');
      },
      home: {
        ...contactActions(messenger),
        onTabChange(next: HomeTab) {
          setTab(next);
          closeChat();
        },
        onOpen: ({ publicKey }: Contact) => openContact(publicKey),
        onOpenGroup: (id: string) => setPlace({ kind: 'group', id }),
        onAdd: () => setPlace({ kind: 'connection' }),
        onInvitation: () => setPlace({ kind: 'connection', invitation: readLaunch(launchLink()).contact }),
        onHome: returnHome,
        onSettingsOpened: () => setSettingsRequest(undefined),
      },
    };
  });
  const { closeChat, openContact, openGroup, returnHome } = ways;

  useEffect(() => setError(isUnreadable ? UNREADABLE_CONTACTS : ''), [isUnreadable]);
  useEffect(() => {
    const { access, error } = launch;
    if (!hasSettings || !(access || error)) return;
    if (access) setPlace({ kind: 'connection', initialAccess: access });
    if (!error) return;
    setError(error);
    clearLaunch();
  }, [launch, hasSettings]);
  useBackRequest(tab !== 'contacts', returnHome);
  useBackRequest(place !== undefined, closeChat);

  const chat = shownPlace(place, contacts);
  const isContactGone = place !== undefined && chat === undefined;
  useEffect(() => {
    if (isContactGone) closeChat();
  }, [isContactGone, closeChat]);

  // A wish for a contact that is still unknown waits until they are there. What opens behind the lock would count as seen.
  const isLocked = isEntryHidden(useEntryLock());
  const wish = useMessenger(({ navigate }) => navigate);
  const isKnown = contacts.some(({ publicKey }) => publicKey === wish);
  useEffect(() => {
    if (wish === undefined || !isKnown || isLocked) return;
    setTab('contacts');
    openContact(wish);
    messenger.current().open(undefined);
  }, [wish, isKnown, isLocked, openContact, messenger]);

  useNativeNotificationOpen(hasSettings, chat, openGroup);

  const { owner, isCalling } = useMessenger(({ hub, chatCovered }) => ({
    owner: hub?.publicKey,
    isCalling: !!hub?.isCalling || chatCovered,
  }));
  const isQuiet = hasSettings && tab === 'contacts' && !place && !isCalling;
  useIncomingCallSetup(owner, isQuiet);
  useBadgeUpdateSetup(owner, isQuiet);

  useEffect(
    () =>
      watchTogetherChat(({ owner, id }) => {
        const { hub, open } = messenger.current();
        if (owner !== hub?.publicKey) return;
        const key = id.slice(id.indexOf(':') + 1);
        if (id.startsWith('personal:')) return open(key);
        openGroup(key);
      }),
    [messenger, openGroup],
  );

  useEffect(
    () =>
      watchAppHome(target => {
        returnHome();
        const isProfile = target === 'profile' && hasSettings;
        setSettingsRequest(isProfile ? 'account' : undefined);
        if (isProfile) setTab('settings');
        if (target === 'connection' && hasSettings) setPlace({ kind: 'connection' });
      }),
    [hasSettings, returnHome],
  );

  useEffect(
    () =>
      watchCacheSettingsNavigation(owner => {
        if (owner !== messenger.current().hub?.publicKey || !hasSettings) return;
        returnHome();
        setSettingsRequest('security');
        setTab('settings');
      }),
    [messenger, hasSettings, returnHome],
  );

  return {
    ...ways,
    settings,
    restore: stored.restore,
    chat,
    home: { ...ways.home, contacts, tab, externalError: error, settingsRequest, pending: launch.contact },
  };
}

function shownPlace(place: Place | undefined, contacts: readonly Contact[]): ShownPlace | undefined {
  if (place?.kind !== 'personal') return place;
  const contact = contacts.find(({ publicKey }) => publicKey === place.peer);
  return contact && { kind: 'personal', contact, visit: place.visit };
}

function useStoredSettings(): Pick<RouterState, 'settings' | 'restore'> {
  const { value, isUnreadable } = useOwnSettings();
  const [isRestoring, setRestoring] = useState(false);
  const restore = () => {
    setRestoring(true);
    void ownSettings.refresh().then(() => setRestoring(false));
  };
  if (value === undefined) return { settings: isUnreadable && !isRestoring ? 'unreadable' : 'loading', restore };
  return { settings: value ?? 'missing', restore };
}
