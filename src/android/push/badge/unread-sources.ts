import type { ChatMessage } from '@/model/messages/message-records';

type UnreadDialog = {
  readonly contact: { readonly publicKey: string; readonly name: string };
  readonly messages: readonly ChatMessage[];
  readonly initialized: boolean;
};

/** The messenger, as far as the badge is concerned. */
export type UnreadHub = {
  readonly dialogs: ReadonlyMap<string, UnreadDialog>;
  readonly blocked: ReadonlySet<string>;
  homeAlerts(peer: string): { readonly text: number; readonly voice: number; readonly missed: number };
};

/** One row of what waits for the user. */
export type AppUnreadSource = {
  readonly kind: 'personal' | 'missed';
  /** The contact. */
  readonly id: string;
  readonly label: string;
  /** What the row adds to the badge. */
  readonly count: number;
  readonly text: number;
  readonly voice: number;
  readonly missed: number;
};

export function appUnreadSources(hub: UnreadHub): AppUnreadSource[] {
  const rows: AppUnreadSource[] = [];
  for (const [id, { contact }] of hub.dialogs) {
    if (hub.blocked.has(id)) continue;
    const { text, voice, missed } = hub.homeAlerts(id);
    const row = { id, label: contact.name };
    if (text + voice > 0) rows.push({ ...row, kind: 'personal', count: text + voice, text, voice, missed: 0 });
    if (missed > 0) rows.push({ ...row, kind: 'missed', count: missed, text: 0, voice: 0, missed });
  }
  return rows;
}

export function unreadCount(hub: UnreadHub): number {
  return appUnreadSources(hub).reduce((sum, { count }) => sum + count, 0);
}
