import { type SocialLetter, togetherNoticeUnread } from '@/model/letters/social-letter';
import { type Group, memberEpoch } from '@/model/messages/groups/group-record';
import type { ChatMessage, GroupMessage } from '@/model/messages/message-records';

type UnreadDialog = {
  readonly contact: { readonly publicKey: string; readonly name: string };
  /** With what is left of deleted messages, which the chat doesn't show. */
  readonly conversation: { readonly messages: readonly ChatMessage[] };
  readonly initialized: boolean;
};

/** The messenger, as far as the badge is concerned. */
export type UnreadHub = {
  readonly dialogs: ReadonlyMap<string, UnreadDialog>;
  readonly blocked: ReadonlySet<string>;
  readonly alerts: {
    homeAlerts(peer: string): { readonly text: number; readonly voice: number; readonly missed: number };
  };
};

type UnreadGroupChat = {
  readonly summary: Pick<Group, 'title' | 'state' | 'members'>;
  readonly epoch: string;
  readonly messages: readonly GroupMessage[];
  /** None where people don't talk, as in the room of a photo. */
  readonly unread: number;
};

/** The group chats of a profile, as far as the badge is concerned. */
export type UnreadGroups = {
  readonly publicKey: string;
  readonly conversations: ReadonlyMap<string, UnreadGroupChat>;
};

/** One row of what waits for the user. */
export type AppUnreadSource = {
  readonly kind: 'personal' | 'missed' | 'group';
  /** The contact or the group. */
  readonly id: string;
  readonly label: string;
  /** What the row adds to the badge. */
  readonly count: number;
  readonly text: number;
  readonly voice: number;
  readonly missed: number;
};

export function appUnreadSources(hub: UnreadHub, groups: UnreadGroups | undefined): AppUnreadSource[] {
  const rows: AppUnreadSource[] = [];
  for (const [id, { contact }] of hub.dialogs) {
    if (hub.blocked.has(id)) continue;
    const { text, voice, missed } = hub.alerts.homeAlerts(id);
    const row = { id, label: contact.name };
    if (text + voice > 0) rows.push({ ...row, kind: 'personal', count: text + voice, text, voice, missed: 0 });
    if (missed > 0) rows.push({ ...row, kind: 'missed', count: missed, text: 0, voice: 0, missed });
  }
  return [...rows, ...unreadGroups(groups)];
}

/** The rows of the groups in which the profile is now. */
export function unreadGroups(groups: UnreadGroups | undefined): AppUnreadSource[] {
  return [...(groups?.conversations ?? [])].flatMap(([id, { summary, epoch, unread }]) => {
    const { title, state } = summary;
    const isMember = state === 'active' && memberEpoch(summary, groups!.publicKey) === epoch;
    if (!isMember || unread === 0) return [];
    return { kind: 'group', id, label: title, count: unread, text: unread, voice: 0, missed: 0 };
  });
}

/** How many letters wait to be opened together. */
export function unseenLetters({ blocked }: Pick<UnreadHub, 'blocked'>, letters: readonly SocialLetter[]): number {
  return letters.filter(letter => isUnseenLetter(letter, blocked)).length;
}

export function isUnseenLetter(letter: SocialLetter, blocked: ReadonlySet<string>): boolean {
  return togetherNoticeUnread(letter) && !blocked.has(letter.peer);
}

export const sumOf = (rows: readonly AppUnreadSource[]) => rows.reduce((sum, { count }) => sum + count, 0);
