/*
 * Lists the sections of the administrators' panel as data: an identifier, titles and the component
 * to show. The settings pages are generated from the table of their titles and placed in the
 * middle of the list. Every component takes the same props, so whoever shows a section needn't
 * know which one it is.
 */
import type { ComponentType } from 'react';
import { AdminAgreements } from './agreements/agreements';
import { AdminBroadcast } from './broadcast/broadcast';
import { AdminTogether } from './ideas/ideas';
import { AdminOverviewPanel } from './overview/overview';
import type { AdminSectionProps } from './section-props';
import { AdminSettings } from './settings/server-settings';
import { type AdminSettingKind, adminSettingTitles } from './settings/titles';
import { AdminSupport } from './support/support';
import { AdminUsers } from './users/users';

export type AdminSection = {
  kind: string;
  /** Russian source texts. */
  title: string;
  /** On the server abroad, where it shows less. */
  minimalTitle?: string;
  /**
   * Must make do with the common props; anything more has to be bound beforehand, as is done for
   * settings.
   */
  Section: ComponentType<AdminSectionProps>;
};

/**
 * Their order is that of the keys in `adminSettingTitles`.
 */
const settings = (Object.keys(adminSettingTitles) as AdminSettingKind[]).map(
  (kind): AdminSection => ({
    kind,
    title: adminSettingTitles[kind],
    // Made once, when the module loads. A function made anew on each render would be another
    // component to React, which would then mount the page again and lose its state.
    Section: props => <AdminSettings kind={kind} {...props} />,
  }),
);

/** What an administrator can do, in the order in which it is offered. */
export const sections: readonly AdminSection[] = [
  {
    kind: 'overview',
    title: 'Пользователи, трафик и состояние сервера',
    minimalTitle: 'Журнал защиты администрирования',
    Section: AdminOverviewPanel,
  },
  { kind: 'users', title: 'Пользователи', Section: AdminUsers },
  { kind: 'together', title: 'Вместе', Section: AdminTogether },
  ...settings,
  { kind: 'agreements', title: 'Согласия пользователей', Section: AdminAgreements },
  { kind: 'broadcast', title: 'Сообщение пользователям', Section: AdminBroadcast },
  { kind: 'support', title: 'Служба поддержки', Section: AdminSupport },
];
