import type { ComponentType } from 'react';
import type { AdminSectionProps } from './section-props';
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
  { kind: 'users', title: 'Пользователи', Section: AdminUsers },
  { kind: 'support', title: 'Служба поддержки', Section: AdminSupport },
];
