import { clearLaunch, launchLink } from '@/account/opening-link';
import { hasSameMembers } from '@/basics/same-members';
import { closeSocial, socialRuntime } from '@/chat/letters/social-runtime';
import { closeStories } from '@/chat/stories/use-statuses';
import { contactBook } from '@/model/contacts/contact-book';
import type { Contact } from '@/model/contacts/contact-record';
import { readLaunch } from '@/net/api/access/launch-link';
import { forgetWanted } from '@/screens/shell/arrivals';
import type { MessengerSource } from '@/screens/shell/messenger-context';
import type { ConnectScreenProps, HomeTab, SettingsSection } from '@/screens/shell/screen-properties';
import { goUnlessAsked } from '@/ui/kit/windows/ask-to-discard';
import { hasBegunWork, hasFragileWork } from '@/ui/kit/windows/begun-work';
import { mediaViewerVisible } from '@/ui/kit/windows/chat-cover';
import { contactActions } from './contact-actions';

/**
 * The key of the contact, or the id of the group: the contact book has the rest. Another `visit` of the same chat begins without
 * the windows that lay over it.
 */
type ChatPlace = Chat<'personal'> | Chat<'group'>;
type Chat<Kind> = { kind: Kind; id: string; visit: number };

/** Where two people connect, with what a link has brought along. */
export type Connection = { kind: 'connection' } & Pick<ConnectScreenProps, 'initialAccess' | 'invitation'>;

export type Place = ChatPlace | Connection;

/** Where the user is in the app. */
export type Whereabouts = {
  /** What stands over the home screen, or beside it in a wide window. */
  place: Place | undefined;
  tab: HomeTab;
  /** The page of the settings that is to open there. */
  settingsRequest: SettingsSection | undefined;
  /** What the home screen has to say, in Russian. */
  error: string;
};

export const START: Whereabouts = { place: undefined, tab: 'contacts', settingsRequest: undefined, error: '' };

export type Ways = ReturnType<typeof createWays>;

/**
 * The ways through the app, which begin at `START`. `show` draws where they lead, and `afterwards` takes the next step once the
 * windows that close in this moment are gone.
 */
export function createWays(
  messenger: MessengerSource,
  show: (now: Whereabouts) => void,
  afterwards: (step: () => void) => void,
) {
  let now = START;
  const go = (part: Partial<Whereabouts>) => {
    const next = { ...now, ...part };
    // Until somebody leaves its page, a link to a server is still there after a reload.
    const isLeaving = now.place?.kind === 'connection' && next.place?.kind !== 'connection';
    if (isLeaving && readLaunch(launchLink()).access) clearLaunch();
    if (hasSameMembers(now, next)) return;
    now = next;
    show(now);
  };
  /** The one way to leave what is shown: whoever would lose by it what they are making is asked. */
  const leave = (then: () => void) => {
    if (hasFragileWork()) afterwards(() => goUnlessAsked(then));
    else then();
  };
  const lastVisit = (kind: ChatPlace['kind'], id: string) =>
    now.place?.kind === kind && now.place.id === id ? now.place.visit : undefined;
  const showChat = (kind: ChatPlace['kind'], id: string) => {
    const last = lastVisit(kind, id) ?? 0;
    go({ place: { kind, id, visit: mediaViewerVisible() ? last + 1 : last } });
  };
  /** From the list, which may stand beside the chat that is open. */
  const pick = (kind: ChatPlace['kind'], id: string) => {
    if (lastVisit(kind, id) !== undefined) return;
    leave(() => {
      forgetWanted();
      showChat(kind, id);
    });
  };
  /** From anywhere in the app. Whoever is making something in that very chat stays at it. */
  const leadTo = (kind: ChatPlace['kind'], id: string) => {
    if (lastVisit(kind, id) !== undefined && !socialRuntime.current().visible && hasBegunWork()) return;
    leave(() => {
      forgetWanted();
      closeSocial();
      closeStories();
      go({ tab: kind === 'group' ? 'groups' : 'contacts' });
      afterwards(() => showChat(kind, id));
    });
  };
  const connect = (given: Omit<Connection, 'kind'> = {}) =>
    leave(() => go({ place: { kind: 'connection', ...given } }));
  const goHome = (tab: HomeTab = 'contacts', settingsRequest?: SettingsSection, onLeft?: () => void) =>
    leave(() => {
      onLeft?.();
      go({ place: undefined, tab, settingsRequest, error: '' });
    });
  return {
    connect,
    goHome,
    returnHome: () => goHome(),
    closeChat: () => leave(() => go({ place: undefined })),
    /** Its contact is gone, and all that was made there. */
    forgetChat: () => go({ place: undefined }),
    openContact: (peer: string) => leadTo('personal', peer),
    openGroup: (id: string) => leadTo('group', id),
    async connected({ publicKey }: Contact) {
      await contactBook.refresh();
      showChat('personal', publicKey);
      if (contactBook.snapshot().isUnreadable) go({ error: 'Не удалось обновить список близких.' });
    },
    tell: (error: string) => go({ error }),
    /** Those of the home screen. */
    home: {
      ...contactActions(messenger),
      onTabChange: (tab: HomeTab, onLeft?: () => void) =>
        leave(() => {
          onLeft?.();
          go({ place: undefined, tab });
        }),
      onOpen: ({ publicKey }: Contact) => pick('personal', publicKey),
      onOpenGroup: (id: string) => pick('group', id),
      onAdd: () => connect(),
      onInvitation: () => connect({ invitation: readLaunch(launchLink()).contact }),
      onHome: (onLeft?: () => void) => goHome(undefined, undefined, onLeft),
      onSettingsOpened: () => go({ settingsRequest: undefined }),
    },
  };
}
