import { dateWriter } from '@/core/i18n/date-writer';
import type { ModerationStatus } from '@/net/api/records/moderation';

export const shortTime = dateWriter({ day: 'numeric', month: 'short', hour: '2-digit', minute: '2-digit' });

/** How somebody is called in the panel: nobody there has them as a contact. */
export function personName({ name, login, publicKey }: { name: string; login: string; publicKey: string }): string {
  return name || login || publicKey.slice(0, 12);
}

/** Russian source texts. */
export const statusLabels: { readonly [status in ModerationStatus]: string } = {
  open: 'Новые',
  reviewing: 'На рассмотрении',
  resolved: 'Решено',
  dismissed: 'Отклонено',
};

export const statusOptions = Object.entries(statusLabels) as [ModerationStatus, string][];
