import { useCallback, useEffect, useRef, useState } from 'react';
import { watchTogetherChat } from '@/chat/chat-requests';
import type { AccountSettings } from '@/core/formats/account-settings';
import { watchAccountChanges } from '@/model/contacts/account-changes';
import { listContacts } from '@/model/contacts/contact-list';
import type { Contact } from '@/model/contacts/contact-record';
import { loadSettings } from '@/model/contacts/own-profile/settings';
import { useMessenger } from '@/screens/shell/messenger-context';
import type { ConnectScreenProps, HomeScreenProps, HomeTab } from '@/screens/shell/screen-properties';
import { watchAppHome } from '@/ui/kit/brand/app-home';
import { useBackRequest } from '@/ui/kit/windows/back-request';
import { contactActions } from './contact-actions';

/** What stands over the home screen, or beside it in a wide window. */
export type OpenChat = { kind: 'personal'; contact: Contact } | { kind: 'group'; id: string } | { kind: 'connection' };

export type RouterState = {
  /** "missing" is a profile that has no name yet: somebody who has to sign in or register. */
  settings: AccountSettings | 'loading' | 'unreadable' | 'missing';
  restore(): void;
  chat: OpenChat | null;
  closeChat(): void;
  returnHome(): void;
  connected: ConnectScreenProps['onReady'];
  /** All that the home screen gets but the settings; `externalError` is still to be translated. */
  home: Omit<HomeScreenProps, 'settings'>;
};

/** Where the user is in the app, and the ways from there. */
export function useRouter(): RouterState {
  const { hub, revision, navigate, open, setEnabled } = useMessenger();
  const [settings, setSettings] = useState<RouterState['settings']>('loading');
  const [chat, setChat] = useState<OpenChat | null>(null);
  const [tab, setTab] = useState<HomeTab>('Чаты');
  const [error, setError] = useState('');
  const [profileSettingsRequest, setProfileSettingsRequest] = useState(false);
  const hasSettings = typeof settings === 'object';

  const restore = useCallback(() => {
    setSettings('loading');
    loadSettings().then(
      stored => setSettings(stored ?? 'missing'),
      () => setSettings('unreadable'),
    );
  }, []);
  useEffect(restore, [restore]);
  useEffect(() => {
    // Until they are read the messenger stays as it is: after a lock it may carry a call.
    if (hasSettings || settings === 'missing') setEnabled(hasSettings);
  }, [hasSettings, settings, setEnabled]);

  const leaveContact = useCallback(
    (isGone: (publicKey: string) => boolean) =>
      setChat(current => (current?.kind === 'personal' && isGone(current.contact.publicKey) ? null : current)),
    [],
  );
  const { contacts, setContacts, readContacts } = useContacts(hasSettings, chat !== null, leaveContact, setError);

  const openGroupNotice = useCallback((id: string) => {
    setTab('Общие чаты');
    setChat({ kind: 'group', id });
  }, []);
  const openContact = useCallback((contact: Contact) => setChat({ kind: 'personal', contact }), []);
  const closeChat = useCallback(() => setChat(null), []);
  const returnHome = useCallback(() => {
    setChat(null);
    setTab('Чаты');
    setError('');
  }, []);

  useBackRequest(tab !== 'Чаты', returnHome);
  useBackRequest(chat !== null, closeChat);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a wish for a contact that is still unknown waits for the next change
  useEffect(() => {
    if (navigate === null) return;
    const contact = hub?.dialogs.get(navigate)?.contact ?? contacts.find(known => known.publicKey === navigate);
    if (!contact) return;
    setTab('Чаты');
    openContact(contact);
    open(null);
  }, [navigate, revision, contacts]);

  useEffect(
    () =>
      watchTogetherChat(({ owner, id }) => {
        if (owner !== hub?.publicKey) return;
        const key = id.slice(id.indexOf(':') + 1);
        if (id.startsWith('personal:')) return open(key);
        openGroupNotice(key);
      }),
    [hub, open, openGroupNotice],
  );

  useEffect(
    () =>
      watchAppHome(target => {
        returnHome();
        const isProfile = target === 'profile' && hasSettings;
        setProfileSettingsRequest(isProfile);
        if (isProfile) setTab('Настройки');
      }),
    [hasSettings, returnHome],
  );

  const actions = contactActions({
    hub,
    showContacts: setContacts,
    replaceContact: contact =>
      setChat(current =>
        current?.kind === 'personal' && current.contact.publicKey === contact.publicKey
          ? { kind: 'personal', contact }
          : current,
      ),
    leaveContact: publicKey => leaveContact(key => key === publicKey),
    showSettings: setSettings,
  });
  return {
    settings,
    restore,
    chat,
    closeChat,
    returnHome,
    connected(contact) {
      openContact(contact);
      void readContacts('Не удалось обновить список близких.');
    },
    home: {
      onUpdate: actions.updateContact,
      onFavorite: actions.updateFavorite,
      onSound: actions.updateContactSound,
      onDelete: actions.deleteContact,
      onReorder: actions.updateContactOrder,
      onSaveProfile: actions.saveProfile,
      contacts,
      tab,
      onTabChange(next) {
        setTab(next);
        closeChat();
      },
      onOpen: openContact,
      onOpenGroup: id => setChat({ kind: 'group', id }),
      onAdd: () => setChat({ kind: 'connection' }),
      onHome: returnHome,
      externalError: error,
      profileSettingsRequest,
      onProfileSettingsOpened: () => setProfileSettingsRequest(false),
    },
  };
}

/** The contact list as it is stored; of readings that overlap only the newest counts. */
function useContacts(
  isWanted: boolean,
  isChatOpen: boolean,
  leaveContact: (isGone: (publicKey: string) => boolean) => void,
  setError: (text: string) => void,
) {
  const [contacts, setContacts] = useState<readonly Contact[]>([]);
  const latest = useRef(0);
  const readContacts = useCallback(
    async (failure: string) => {
      const own = ++latest.current;
      try {
        const stored = await listContacts();
        if (own !== latest.current) return;
        setContacts(stored);
        leaveContact(key => !stored.some(contact => contact.publicKey === key));
      } catch {
        if (own === latest.current) setError(failure);
      }
    },
    [leaveContact, setError],
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever comes from a chat finds the list as it is now
  useEffect(() => {
    if (!isWanted) return;
    const read = () => void readContacts('Не удалось открыть список собеседников. Ваши данные сохранены.');
    read();
    const stop = watchAccountChanges(read);
    return () => {
      latest.current++;
      stop();
    };
  }, [isWanted, isChatOpen, readContacts]);
  return { contacts, setContacts, readContacts };
}
