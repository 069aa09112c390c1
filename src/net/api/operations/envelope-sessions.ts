import { isRecord } from '@/basics/record-checks';
import { parseSocialState, type SocialState } from '@/model/letters/social-state';
import { parseSupportControl, type SupportControl } from '@/model/letters/support-control';
import { requireSignedIn } from '../access/session';
import { mediaAbort } from '../client/media-slots';
import type { ServerClient } from '../client/server-client';
import { type JointRoomStatus, nextJointPresenceSequence, parseJointRoomStatus } from '../records/presence-and-privacy';

/** Names a letter: its author, the other side and its id. A letter from before the server kept openings brings its own. */
export type LetterRef = {
  readonly owner: string;
  readonly peer: string;
  readonly id: string;
  readonly legacyOpenedAt?: number;
};

/** A letter of one's own that is taken back. `room` and `device` name its secure copy, where there is one. */
export type EnvelopeWithdrawalTarget = {
  readonly mode: 'support' | 'together';
  readonly peer: string;
  readonly id: string;
  readonly room?: string | undefined;
  readonly device?: string | undefined;
};

const NOT_PURGED = 'Сервер не подтвердил удаление.';
const WRONG_COUNT = 'Неверный список статусов конвертов.';

/** What the server knows of letters: those that two people open together, and supportive ones that the recipient opens alone. */
export const envelopeSessionOperations = {
  async socialState(this: ServerClient): Promise<SocialState> {
    return parseSocialState(await this.request('/api/social/state'));
  },

  /** Before the letter itself is sent. */
  async socialCreateSession(this: ServerClient, id: string, peer: string): Promise<SocialState> {
    return parseSocialState(await this.request('/api/social/session/create', { id, peer }));
  },

  async socialSeen(this: ServerClient, owner: string, id: string): Promise<SocialState> {
    return parseSocialState(await this.request('/api/social/session/seen', { owner, id }));
  },

  async socialReady(this: ServerClient, owner: string, id: string, ready: boolean): Promise<SocialState> {
    return parseSocialState(await this.request('/api/social/session/ready', { owner, id, ready }));
  },

  async socialHide(this: ServerClient, owner: string, id: string): Promise<SocialState> {
    return parseSocialState(await this.request('/api/social/session/hide', { owner, id }));
  },

  async socialDelete(this: ServerClient, owner: string, id: string, confirmValuable: boolean): Promise<SocialState> {
    return parseSocialState(await this.request('/api/social/session/delete', { owner, id, confirmValuable }));
  },

  async socialRecall(this: ServerClient, ref: LetterRef, room?: string, device?: string): Promise<SocialState> {
    const reply = await this.request('/api/social/session/recall', { ...ref, room, device });
    requirePurged(reply);
    return parseSocialState(reply);
  },

  async socialDismissSession(this: ServerClient, owner: string, id: string): Promise<SocialState> {
    return parseSocialState(await this.request('/api/social/session/dismiss', { owner, id }));
  },

  /** The sessions of exactly these letters, in their order. */
  async socialSync(this: ServerClient, items: readonly LetterRef[]): Promise<SocialState> {
    const reply = await this.request('/api/social/session/sync', { items });
    const sessions = itemsOf(reply, items.length);
    const { serverTime } = reply as { serverTime: unknown };
    return parseSocialState({ serverTime, intents: [], matches: [], sessions });
  },

  socialForeground(this: ServerClient, instance: string, visible: boolean): Promise<unknown> {
    return this.request('/api/social/foreground', { instance, seq: nextJointPresenceSequence(), visible });
  },

  /** Says whether this side is in the room of a letter, and learns where both are. */
  async socialRoomPresence(
    this: ServerClient,
    owner: string,
    id: string,
    instance: string,
    here: boolean,
  ): Promise<JointRoomStatus> {
    const report = { owner, id, instance, here, seq: nextJointPresenceSequence() };
    return parseJointRoomStatus(await this.request('/api/social/session/presence', report));
  },

  async supportCreate(this: ServerClient, id: string, peer: string): Promise<SupportControl> {
    return parseSupportControl(await this.request('/api/social/support/create', { id, peer }));
  },

  async supportOpen(this: ServerClient, ref: LetterRef): Promise<SupportControl> {
    return parseSupportControl(await this.request('/api/social/support/open', ref));
  },

  async supportHide(this: ServerClient, ref: LetterRef): Promise<SupportControl> {
    return parseSupportControl(await this.request('/api/social/support/hide', ref));
  },

  async supportRecall(this: ServerClient, ref: LetterRef, room?: string, device?: string): Promise<SupportControl> {
    return parseSupportControl(await this.request('/api/social/support/recall', { ...ref, room, device }));
  },

  async supportDelete(this: ServerClient, ref: LetterRef): Promise<SupportControl> {
    return parseSupportControl(await this.request('/api/social/support/delete', ref));
  },

  /** The state of exactly these letters, in their order. */
  async supportSync(this: ServerClient, items: readonly LetterRef[]): Promise<SupportControl[]> {
    if (items.length === 0) {
      requireSignedIn();
      if (this.abort.signal.aborted) throw mediaAbort();
      return [];
    }
    const reply = await this.request('/api/social/support/sync', { items });
    return itemsOf(reply, items.length).map(parseSupportControl);
  },

  /** Takes a letter back with all that still waits for its recipient. It succeeds only when the server says that this is gone. */
  async withdrawPendingEnvelope(
    this: ServerClient,
    owner: string,
    { mode, peer, id, room, device }: EnvelopeWithdrawalTarget,
  ): Promise<void> {
    this.bindOutboundOwner(owner);
    const withdrawal = { owner, peer, id, room, device, cancelPending: true };
    if (mode !== 'support') {
      const reply = await this.request('/api/social/session/delete', { ...withdrawal, confirmValuable: true });
      requirePurged(reply);
      parseSocialState(reply);
      return;
    }
    const reply = await this.request('/api/social/support/delete', withdrawal);
    requirePurged(reply);
    const control = parseSupportControl(reply);
    if (control.owner !== owner || control.peer !== peer || control.id !== id || !control.hidden) {
      throw new Error('Неверный статус конверта.');
    }
  },

  /** The server's list of what to write about. `kind` is one of the app's own words. */
  envelopeIdeas(this: ServerClient, kind: string): Promise<unknown> {
    return this.request(`/api/together/ideas?kind=${kind}`);
  },

  envelopeIdea(this: ServerClient, kind: string, id: string): Promise<unknown> {
    return this.request(`/api/together/ideas/offer?kind=${kind}&id=${encodeURIComponent(id)}`);
  },
};

function requirePurged(reply: unknown): void {
  if (!isRecord(reply) || reply.pendingPurged !== true) throw new Error(NOT_PURGED);
}

function itemsOf(reply: unknown, count: number): unknown[] {
  if (!isRecord(reply) || !Array.isArray(reply.items) || reply.items.length !== count) throw new Error(WRONG_COUNT);
  return reply.items;
}
