import { dateWriter } from '@/core/i18n/date-writer';
import type { ModerationStatus } from '@/net/api/records/moderation';

export const shortTime = dateWriter({ day: 'numeric', month: 'short', hour: '2-digit', minute: '2-digit' });

/** How somebody is called in the panel: nobody there has them as a contact. */
export function personName({ name, login, publicKey }: { name: string; login: string; publicKey: string }): string {
  return name || login || publicKey.slice(0, 12);
}

/** What the button of somebody in a queue says. None of the facts is torn apart at the end of a line. */
export function queueLabel(name: string, ...facts: string[]): string {
  return [name, ...facts.map(fact => fact.replaceAll(' ', '\u00a0'))].join(' · ');
}

/** Russian source texts. */
export const statusLabels: { readonly [status in ModerationStatus]: string } = {
  open: 'Новые',
  reviewing: 'На рассмотрении',
  resolved: 'Решено',
  dismissed: 'Отклонено',
};

export const statusOptions = Object.entries(statusLabels) as [ModerationStatus, string][];
