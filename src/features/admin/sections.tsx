import type { ComponentType } from 'react';
import { AdminAgreements } from './agreements/agreements';
import { AdminBroadcast } from './broadcast/broadcast';
import { AdminOverviewPanel } from './overview/overview';
import type { AdminSectionProps } from './section-props';
import { CallRouteSettings } from './settings/call-route';
import { EmailSenderSettings } from './settings/email-sender';
import { InvitationSettings } from './settings/invitation-links';
import { MediaSettings, StorySettings } from './settings/media-settings';
import { AdminQualityLimits } from './settings/quality-limits';
import { AdminSupport } from './support/support';
import { AdminUsers } from './users/users';

export type AdminSection = {
  kind: string;
  /** Russian source texts. */
  title: string;
  /** On the server abroad, where it shows less. */
  minimalTitle?: string;
  Section: ComponentType<AdminSectionProps>;
};

/** What an administrator can do, in the order in which it is offered. */
export const sections: readonly AdminSection[] = [
  {
    kind: 'overview',
    title: 'Пользователи, трафик и состояние сервера',
    minimalTitle: 'Журнал защиты администрирования',
    Section: AdminOverviewPanel,
  },
  { kind: 'users', title: 'Пользователи', Section: AdminUsers },
  { kind: 'media', title: 'Качество фото и видео', Section: MediaSettings },
  { kind: 'stories', title: 'Качество моих историй', Section: StorySettings },
  { kind: 'voice', title: 'Пределы качества звонков', Section: AdminQualityLimits },
  { kind: 'routing', title: 'Маршрут звонков', Section: CallRouteSettings },
  { kind: 'email', title: 'Почта для кодов подтверждения', Section: EmailSenderSettings },
  { kind: 'invitations', title: 'Приглашения в нативное приложение', Section: InvitationSettings },
  { kind: 'agreements', title: 'Согласия пользователей', Section: AdminAgreements },
  { kind: 'broadcast', title: 'Сообщение пользователям', Section: AdminBroadcast },
  { kind: 'support', title: 'Служба поддержки', Section: AdminSupport },
];
