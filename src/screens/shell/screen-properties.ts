import type { ComponentType } from 'react';
import type { AccountSettings } from '@/core/formats/account-settings';
import type { ContactChanges } from '@/model/contacts/contact-list';
import type { ContactSection } from '@/model/contacts/contact-order';
import type { Contact } from '@/model/contacts/contact-record';
import type { ContactInvitation } from '@/net/api/access/invitation';
import type { ServerAccess } from '@/net/api/access/server-access';

/** The tabs of the home screen. */
export type HomeTab = 'contacts' | 'calls' | 'groups' | 'settings';

/** The pages of the settings, from the one that leads to all others. */
export type SettingsSection =
  | 'main'
  | 'account'
  | 'security'
  | 'themes'
  | 'language'
  | 'sound'
  | 'quality'
  | 'contacts'
  | 'help'
  | 'controls'
  | 'install'
  | 'advanced'
  | 'update';

export type ContactActions = {
  /** What the user set about a contact; all else stays as it is by then. */
  onUpdate: (contact: Contact, changes: ContactChanges) => Promise<void>;
  onFavorite: (contact: Contact, favorite: boolean) => Promise<void>;
  onSound: (contact: Contact, sound: boolean) => Promise<void>;
  onDelete: (contact: Contact) => Promise<void>;
};

export type HomeScreenProps = ContactActions & {
  settings: AccountSettings;
  contacts: readonly Contact[];
  tab: HomeTab;
  /** `onLeft` follows once nothing holds the user back: they may be asked about what they are making. */
  onTabChange: (tab: HomeTab, onLeft?: () => void) => void;
  onOpen: (contact: Contact) => void;
  onOpenGroup: (id: string) => void;
  /** Leads to the screen on which two people connect. */
  onAdd: () => void;
  /** By the link that has opened the app, until it was followed. */
  pending?: ContactInvitation | undefined;
  onInvitation: () => void;
  onReorder: (section: ContactSection, keys: readonly string[]) => Promise<void>;
  onSaveProfile: (name: string) => Promise<void>;
  onHome: (onLeft?: () => void) => void;
  /** What went wrong outside of the screen, translated; or the empty text. */
  externalError: string;
  /** The page that the settings are to open. */
  settingsRequest: SettingsSection | undefined;
  onSettingsOpened: () => void;
  /** How wide it is, for the time before it is measured: what is right already isn't drawn again. */
  firstWidth?: number;
};

export type NetworkChatProps = ContactActions & { contact: Contact; onBack: () => void };
export type GroupChatProps = { groupId: string; onBack: () => void };
export type ConnectScreenProps = {
  settings: AccountSettings;
  onBack: () => void;
  onReady: (contact: Contact) => void;
  /** The link that led here, where one did. */
  initialAccess?: ServerAccess | undefined;
  invitation?: ContactInvitation | undefined;
};

/** The screens that the router shows. One that is missing can't be reached yet. */
export type Screens = {
  HomeScreen: ComponentType<HomeScreenProps>;
  NetworkChat?: ComponentType<NetworkChatProps>;
  GroupChat?: ComponentType<GroupChatProps>;
  ConnectScreen?: ComponentType<ConnectScreenProps>;
};
