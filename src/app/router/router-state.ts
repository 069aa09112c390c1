import { useEffect, useLayoutEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { clearLaunch, launchLink, watchLaunchLink } from '@/account/opening-link';
import { watchTogetherChat } from '@/chat/chat-requests';
import { closeSocial, socialRuntime } from '@/chat/letters/social-runtime';
import { closeStories } from '@/chat/stories/use-statuses';
import type { AccountSettings } from '@/core/formats/account-settings';
import { contactBook } from '@/model/contacts/contact-book';
import type { Contact } from '@/model/contacts/contact-record';
import { ownSettings } from '@/model/contacts/own-profile/own-settings';
import { useContacts, useOwnSettings } from '@/model/contacts/use-account';
import { readLaunch } from '@/net/api/access/launch-link';
import { takeBackRequest } from '@/platform/back-request';
import { arrive, forgetWanted, useArrivals } from '@/screens/shell/arrivals';
import { watchCacheSettingsNavigation } from '@/screens/shell/cache-warnings';
import { useMessenger, useMessengerSource } from '@/screens/shell/messenger-context';
import type { ConnectScreenProps, HomeScreenProps, HomeTab, SettingsSection } from '@/screens/shell/screen-properties';
import { watchAppHome } from '@/ui/kit/brand/app-home';
import { goUnlessAsked } from '@/ui/kit/windows/ask-to-discard';
import { hasBegunWork, hasFragileWork } from '@/ui/kit/windows/begun-work';
import { mediaViewerVisible } from '@/ui/kit/windows/chat-cover';
import { isEntryHidden, useEntryLock } from '../entry-lock/entry-lock';
import { useBadgeUpdateSetup, useIncomingCallSetup } from '../prompts/setup-prompts';
import { contactActions } from './contact-actions';
import { useNativeNotificationOpen } from './notification-open';

/** What stands over the home screen, or beside it in a wide window. */
export type ShownPlace =
  | { kind: 'personal'; contact: Contact; visit: number }
  | { kind: 'group'; id: string; visit: number }
  | Connection;

/** Where two people connect, with what a link has brought along. */
type Connection = { kind: 'connection' } & Pick<ConnectScreenProps, 'initialAccess' | 'invitation'>;

/**
 * The key of the contact, or the id of the group: the contact book has the rest. Another `visit` of the same chat begins without
 * the windows that lay over it.
 */
type ChatPlace = Chat<'personal'> | Chat<'group'>;
type Chat<Kind> = { kind: Kind; id: string; visit: number };
type Place = ChatPlace | Connection;

export type RouterState = {
  /** "missing" is a profile that has no name yet: somebody who has to sign in or register. */
  settings: AccountSettings | 'loading' | 'unreadable' | 'missing';
  restore(): void;
  chat: ShownPlace | undefined;
  closeChat(): void;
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
  /** What follows once the windows that close in this moment are gone. */
  const [next, setNext] = useState<() => void>();
  const hasSettings = typeof settings === 'object';
  const link = useSyncExternalStore(watchLaunchLink, launchLink);
  const launch = useMemo(() => readLaunch(link), [link]);

  const [ways] = useState(() => {
    let shown: Place | undefined;
    const show = (place: Place | undefined) => {
      // Until somebody leaves its page, a link to a server is still there after a reload.
      const isLeaving = shown?.kind === 'connection' && place?.kind !== 'connection';
      if (isLeaving && readLaunch(launchLink()).access) clearLaunch();
      shown = place;
      setPlace(place);
    };
    const then = (step: () => void) => setNext(() => step);
    /** The one way to leave what is shown: whoever would lose by it what they are making is asked. */
    const leave = (go: () => void) => {
      if (hasFragileWork()) then(() => goUnlessAsked(go));
      else go();
    };
    const isAt = (kind: ChatPlace['kind'], id: string) => shown?.kind === kind && shown.id === id;
    const showChat = (kind: ChatPlace['kind'], id: string) => {
      const last = isAt(kind, id) ? (shown as ChatPlace).visit : 0;
      show({ kind, id, visit: mediaViewerVisible() ? last + 1 : last });
    };
    /** From the list, which may stand beside the chat that is open. */
    const pick = (kind: ChatPlace['kind'], id: string) => {
      if (isAt(kind, id)) return;
      leave(() => {
        forgetWanted();
        showChat(kind, id);
      });
    };
    /** From anywhere in the app. Whoever is making something in that very chat stays at it. */
    const leadTo = (kind: ChatPlace['kind'], id: string) => {
      if (isAt(kind, id) && !socialRuntime.current().visible && hasBegunWork()) return;
      leave(() => {
        forgetWanted();
        closeSocial();
        closeStories();
        setTab(kind === 'group' ? 'groups' : 'contacts');
        then(() => showChat(kind, id));
      });
    };
    const connect = (given: Omit<Connection, 'kind'> = {}) => leave(() => show({ kind: 'connection', ...given }));
    const goHome = (tab: HomeTab = 'contacts', section?: SettingsSection, onLeft?: () => void) =>
      leave(() => {
        onLeft?.();
        show(undefined);
        setTab(tab);
        setError('');
        setSettingsRequest(section);
      });
    return {
      connect,
      goHome,
      returnHome: () => goHome(),
      closeChat: () => leave(() => show(undefined)),
      /** Its contact is gone, and all that was made there. */
      forgetChat: () => show(undefined),
      openContact: (peer: string) => leadTo('personal', peer),
      openGroup: (id: string) => leadTo('group', id),
      async connected({ publicKey }: Contact) {
        await contactBook.refresh();
        showChat('personal', publicKey);
        if (contactBook.snapshot().isUnreadable) setError('Не удалось обновить список близких.');
      },
      home: {
        ...contactActions(messenger),
        onTabChange: (tab: HomeTab, onLeft?: () => void) =>
          leave(() => {
            onLeft?.();
            setTab(tab);
            show(undefined);
          }),
        onOpen: ({ publicKey }: Contact) => pick('personal', publicKey),
        onOpenGroup: (id: string) => pick('group', id),
        onAdd: () => connect(),
        onInvitation: () => connect({ invitation: readLaunch(launchLink()).contact }),
        onHome: (onLeft?: () => void) => goHome(undefined, undefined, onLeft),
        onSettingsOpened: () => setSettingsRequest(undefined),
      },
    };
  });
  const { connect, goHome, returnHome, closeChat, forgetChat, openContact, openGroup } = ways;
  useEffect(() => {
    if (!next) return;
    setNext(undefined);
    next();
  }, [next]);

  useEffect(() => setError(isUnreadable ? UNREADABLE_CONTACTS : ''), [isUnreadable]);
  useEffect(() => {
    const { access, error } = launch;
    if (!hasSettings || !(access || error)) return;
    if (error) {
      setError(error);
      clearLaunch();
    }
    if (!access) return;
    const text = 'Приглашение откроется, когда вы здесь закончите.';
    return arrive({ kind: 'invitation', text, go: () => connect({ initialAccess: access }) });
  }, [launch, hasSettings, connect]);
  useBackBehindScreens(tab !== 'contacts', returnHome);
  useBackBehindScreens(place !== undefined, closeChat);

  const chat = shownPlace(place, contacts);
  const isContactGone = place !== undefined && chat === undefined;
  useEffect(() => {
    if (isContactGone) forgetChat();
  }, [isContactGone, forgetChat]);

  // A wish for a contact that is still unknown waits until they are there. What opens behind the lock would count as seen.
  const isLocked = isEntryHidden(useEntryLock());
  const wish = useMessenger(({ navigate }) => navigate);
  const isKnown = contacts.some(({ publicKey }) => publicKey === wish);
  useEffect(() => {
    if (wish === undefined || !isKnown || isLocked) return;
    messenger.current().open(undefined);
    openContact(wish);
  }, [wish, isKnown, isLocked, openContact, messenger]);

  useArrivals(hasSettings && !isLocked, place?.kind === 'connection' && place.initialAccess !== undefined);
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
        // Whoever is still registering has nowhere to go.
        if (!hasSettings) return;
        if (target === 'connection') connect();
        else if (target === 'profile') goHome('settings', 'account');
        else goHome();
      }),
    [hasSettings, connect, goHome],
  );

  useEffect(
    () =>
      watchCacheSettingsNavigation(owner => {
        if (owner === messenger.current().hub?.publicKey && hasSettings) goHome('settings', 'security');
      }),
    [messenger, hasSettings, goHome],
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
  const contact = contacts.find(({ publicKey }) => publicKey === place.id);
  return contact && { kind: 'personal', contact, visit: place.visit };
}

/**
 * As `useBackRequest`, for what lies behind all that the screens take with that: layout effects come first, so what a screen opens
 * with ends before it closes.
 */
function useBackBehindScreens(isActive: boolean, goBack: () => void): void {
  useLayoutEffect(() => (isActive ? takeBackRequest(goBack) : undefined), [isActive, goBack]);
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
