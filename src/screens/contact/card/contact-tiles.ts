import { useSyncExternalStore } from 'react';
import { t } from '@/core/i18n/language';
import type { Contact } from '@/model/contacts/contact-record';
import { alertPreferences, watchAlertPreferences } from '@/ui/sounds/alert-preferences';
import type { ContactTile } from './contact-action-row';

/** What can be done from the card. Each either leaves it or resolves when it is done. */
type ContactCardActions = {
  onCall: (isVideo: boolean) => void;
  /** Leads to the question whether to delete or block the contact. */
  onManage: () => void;
  onFavorite: () => Promise<void>;
  onSound: () => Promise<void>;
  onUnblock: () => Promise<void>;
  onClearChat: () => Promise<void>;
};

/** Somebody in a group, who needn't be a contact. */
type ShownMember = {
  /** There is a personal chat with them. */
  connected: boolean;
  self: boolean;
  onOpenChat?: () => void;
  /** The chat is about to open. */
  isConnecting?: boolean;
  onCall: (isVideo: boolean) => void;
};

/** Whose card it is, and what may be done from there. */
export type CardSubject = {
  contact: Contact;
  callDisabled?: boolean;
  favoriteBusy?: boolean;
  /** Without them, and without `groupMember`, it is the own card as others see it. */
  actions?: ContactCardActions;
  groupMember?: ShownMember;
};

/** The buttons below the photo. */
export function useContactTiles(
  { contact, actions, groupMember, callDisabled = false, favoriteBusy = false }: CardSubject,
  isBusy: boolean,
  save: (step: () => Promise<void>) => void,
): ContactTile[] {
  const isSoundOn = useSyncExternalStore(watchAlertPreferences, soundSetting);
  const { favorite = false, notificationSound = isSoundOn, service } = contact;
  const callTiles = (onCall: ContactCardActions['onCall']): ContactTile[] => [
    {
      icon: 'phone',
      title: t('Звонок'),
      label: t('Позвонить контакту'),
      disabled: callDisabled,
      onPress: () => onCall(false),
    },
    {
      icon: 'video',
      title: t('Видео'),
      label: t('Видеозвонок контакту'),
      disabled: callDisabled,
      onPress: () => onCall(true),
    },
  ];
  if (groupMember) {
    const { self, onOpenChat, isConnecting, onCall } = groupMember;
    if (self) return [];
    const calls = service === 'support' ? [] : callTiles(onCall);
    if (!onOpenChat) return calls;
    const chat: ContactTile = {
      icon: 'chat',
      title: t('Чат'),
      label: t('Открыть чат'),
      disabled: isConnecting,
      onPress: onOpenChat,
    };
    return [chat, ...calls];
  }
  if (!actions) return [];
  const sound: ContactTile = {
    icon: notificationSound ? 'speaker' : 'speakerOff',
    title: t(notificationSound ? 'Звук' : 'Без звука'),
    label: t(notificationSound ? 'Выключить звук контакта' : 'Включить звук контакта'),
    disabled: isBusy,
    selected: notificationSound,
    onPress: () => save(actions.onSound),
  };
  if (service === 'support') return [sound];
  return [
    ...callTiles(actions.onCall),
    sound,
    {
      icon: 'star',
      title: t('Избранное'),
      label: t(favorite ? 'Убрать контакт из избранного' : 'Добавить контакт в избранное'),
      disabled: favoriteBusy || isBusy,
      selected: favorite,
      onPress: () => save(actions.onFavorite),
    },
  ];
}

const soundSetting = () => alertPreferences().sound;
