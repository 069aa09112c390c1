import { useEffect, useLayoutEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { launchLink, watchLaunchLink } from '@/account/opening-link';
import type { AccountSettings } from '@/core/formats/account-settings';
import type { Contact } from '@/model/contacts/contact-record';
import { ownSettings } from '@/model/contacts/own-profile/own-settings';
import { useContacts, useOwnSettings } from '@/model/contacts/use-account';
import { readLaunch } from '@/net/api/access/launch-link';
import { takeBackRequest } from '@/platform/back-request';
import { useMessengerSource } from '@/screens/shell/messenger-context';
import type { ConnectScreenProps, HomeScreenProps } from '@/screens/shell/screen-properties';
import { useSetupPrompts } from '../prompts/setup-prompts';
import { type Connection, createWays, type Place, START } from './ways';
import { useWaysFromElsewhere } from './ways-from-elsewhere';

/** What stands over the home screen, or beside it in a wide window. */
export type ShownPlace =
  | { kind: 'personal'; contact: Contact; visit: number }
  | { kind: 'group'; id: string; visit: number }
  | Connection;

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
  const hasSettings = typeof settings === 'object';
  const link = useSyncExternalStore(watchLaunchLink, launchLink);
  const launch = useMemo(() => readLaunch(link), [link]);

  const [{ place, tab, settingsRequest, error }, show] = useState(START);
  const [next, setNext] = useState<() => void>();
  const [ways] = useState(() => createWays(messenger, show, step => setNext(() => step)));
  const { returnHome, closeChat, forgetChat, tell } = ways;
  useEffect(() => {
    if (!next) return;
    setNext(undefined);
    next();
  }, [next]);
  useEffect(() => tell(isUnreadable ? UNREADABLE_CONTACTS : ''), [isUnreadable, tell]);
  useBackBehindScreens(tab !== 'contacts', returnHome);
  // A tab that changes under an open chat is behind it, too.
  useBackBehindScreens(place !== undefined, closeChat, tab);

  const chat = shownPlace(place, contacts);
  const isContactGone = place !== undefined && chat === undefined;
  useEffect(() => {
    if (isContactGone) forgetChat();
  }, [isContactGone, forgetChat]);

  useWaysFromElsewhere(ways, { hasSettings, contacts, chat, launch });
  useSetupPrompts(hasSettings && tab === 'contacts' && !place);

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
function useBackBehindScreens(isActive: boolean, goBack: () => void, behind?: string): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: the last one who asks is the first to go
  useLayoutEffect(() => (isActive ? takeBackRequest(goBack) : undefined), [isActive, goBack, behind]);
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
