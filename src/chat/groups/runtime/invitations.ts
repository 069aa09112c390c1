import { createListeners } from '@/basics/listeners';
import { pauseLeft } from '@/basics/pause';
import { isHex, isIntegerWithin, isOneOf, isRecord, isTextWithin } from '@/basics/record-checks';
import { shownName } from '@/core/formats/plain-name';
import type { GroupHub } from '../hub/group-hub';

/** Somebody is asked into a group. Who has asked gets to know the answer. */
export type GroupInvitation = {
  readonly id: string;
  readonly groupId: string;
  /** "incoming" for whoever is asked; such an invitation is always pending. */
  readonly direction: 'incoming' | 'outgoing';
  readonly state: 'pending' | 'accepted' | 'declined' | 'canceled';
  readonly title: string;
  /** Of the other side. It may be empty. */
  readonly peerName: string;
  readonly createdAt: number;
};

export type InvitationState = {
  /** What is to be shown now: one that came in, or all that tell the same of the people whom the user has asked into a group. */
  readonly shown: readonly GroupInvitation[];
  readonly isAnswering: boolean;
  /** Why the last answer didn't arrive. */
  readonly error: string;
};

export type GroupInvitations = ReturnType<typeof createGroupInvitations>;

const MOST_ITEMS = 100;
const PAUSE_MS = 2000;
const INTERVAL_MS = 30_000;

/** One that is damaged spoils the list: the one before stays. */
export function parseInvitations(reply: unknown): readonly GroupInvitation[] {
  const items = isRecord(reply) ? reply.items : undefined;
  if (!Array.isArray(items) || items.length > MOST_ITEMS || !items.every(isInvitation)) {
    throw new Error('Неверное приглашение.');
  }
  return items.map(item => ({ ...item, title: shownName(item.title) || '…', peerName: shownName(item.peerName) }));
}

function isInvitation(value: unknown): value is GroupInvitation {
  if (!isRecord(value)) return false;
  const { id, groupId, direction, state, title, peerName, createdAt } = value;
  return (
    isHex(id, 32) &&
    isHex(groupId, 32) &&
    isOneOf(state, ['pending', 'accepted', 'declined', 'canceled']) &&
    (direction === 'outgoing' || (direction === 'incoming' && state === 'pending')) &&
    isTextWithin(title, 1, 80) &&
    title.trim() !== '' &&
    isTextWithin(peerName, 0, 120) &&
    isIntegerWithin(createdAt, Number.MIN_SAFE_INTEGER)
  );
}

const nameOf = ({ id, state }: GroupInvitation) => `${id}:${state}`;

/** The invitations of a profile, as the server lists them. `watchGroups` tells of changes of the groups: where the server tells of none, there may be new ones. */
export function createGroupInvitations(hub: GroupHub, watchGroups: (listener: () => void) => () => void) {
  const listeners = createListeners();
  let state: InvitationState = { shown: [], isAnswering: false, error: '' };
  let items: readonly GroupInvitation[] = [];
  /** There while the list is followed. */
  let following: AbortController | undefined;
  /** Answered, though the server may still list them. */
  let answered = new Set<string>();
  let isReading = false;
  let isWantedAgain = false;
  let lastStart = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function next(): readonly GroupInvitation[] {
    // The talk about a card has no invitations: its people are in it from the start.
    const talks = new Set(hub.groups.flatMap(({ id, purpose }) => (purpose ? id : [])));
    const open = items.filter(item => !answered.has(nameOf(item)) && !talks.has(item.groupId));
    const [first] = open;
    if (first?.direction !== 'outgoing') return open.slice(0, 1);
    return open.filter(
      ({ direction, state, groupId }) => direction === 'outgoing' && state === first.state && groupId === first.groupId,
    );
  }

  function update(news: Partial<InvitationState> = {}): void {
    const shown = next();
    const isSame = shown.map(nameOf).join() === state.shown.map(nameOf).join();
    if (isSame && Object.keys(news).length === 0) return;
    state = { ...state, ...(!isSame && { error: '' }), ...news, shown };
    listeners.notify();
  }

  /** Never two at a time, and never in quick succession. */
  function read(): void {
    if (!following) return;
    if (isReading) {
      isWantedAgain = true;
      return;
    }
    clearTimeout(timer);
    const wait = pauseLeft(lastStart + PAUSE_MS, PAUSE_MS);
    if (wait > 0) {
      timer = setTimeout(read, wait);
      return;
    }
    void readNow(following);
  }

  async function readNow(own: AbortController): Promise<void> {
    isReading = true;
    isWantedAgain = false;
    lastStart = Date.now();
    try {
      hub.assertOpen();
      const list = parseInvitations(await hub.api.groupRequest('/api/groups/invitations', undefined, own.signal));
      if (following === own) {
        items = list;
        update();
      }
    } catch {
      // The next look will tell.
    }
    if (following !== own) return;
    isReading = false;
    if (isWantedAgain) read();
  }

  return {
    current: () => state,
    watch: listeners.add,

    /** Follows the list until the function is called that it gives back. */
    follow(): () => void {
      const own = new AbortController();
      following = own;
      answered = new Set();
      isReading = false;
      lastStart = 0;
      const interval = setInterval(read, INTERVAL_MS);
      let hearsEvents = false;
      const endEvents = hub.api.watchEvents(event => {
        hearsEvents = event.type !== 'disconnected';
        if (event.type !== 'changed' || event.topic === 'groups') read();
      });
      const unwatch = watchGroups(() => {
        update();
        if (!hearsEvents && hub.online) read();
      });
      read();
      return () => {
        endEvents();
        unwatch();
        clearInterval(interval);
        clearTimeout(timer);
        if (following === own) following = undefined;
        own.abort();
      };
    },

    /**
     * Gives the id of the group whose chat is there now. For invitations that the user has sent, `accept` says nothing: their
     * outcome was seen.
     */
    async answer(accept: boolean): Promise<string | undefined> {
      const { shown, isAnswering } = state;
      if (!shown.length || isAnswering) return undefined;
      update({ isAnswering: true, error: '' });
      const outcomes = await Promise.allSettled(shown.map(invitation => tell(invitation, accept)));
      const asked = new Set(shown.map(nameOf));
      const isLeft = next().some(invitation => asked.has(nameOf(invitation)));
      update({ isAnswering: false, error: isLeft ? 'Не удалось подтвердить. Попробуйте ещё раз.' : '' });
      if (outcomes.every(({ status }) => status === 'rejected')) return undefined;
      read();
      const [{ direction, groupId }] = shown as [GroupInvitation];
      const isIn = accept && direction === 'incoming' && (await comesIn(groupId).catch(() => false));
      hub.refresh().catch(() => {});
      return isIn ? groupId : undefined;
    },
  };

  async function comesIn(groupId: string): Promise<boolean> {
    await hub.syncGroups();
    return hub.groups.some(({ id, state }) => id === groupId && state === 'active');
  }

  async function tell(invitation: GroupInvitation, accept: boolean): Promise<void> {
    const { id, direction, state: outcome } = invitation;
    hub.assertOpen();
    if (direction === 'incoming') await hub.api.groupRequest('/api/groups/invitations/decision', { id, accept });
    else await hub.api.groupRequest('/api/groups/invitations/ack', { id, state: outcome });
    answered.add(nameOf(invitation));
    items = items.filter(item => nameOf(item) !== nameOf(invitation));
  }
}
