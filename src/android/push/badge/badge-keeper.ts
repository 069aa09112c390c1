import { createSerialQueue } from '@/basics/serial-queue';
import type { Identity } from '@/core/crypto/identity';
import type { SocialLetter } from '@/model/letters/social-letter';
import type { ServerClient } from '@/net/api/client/server-client';
import { appState } from '@/platform/app-state';
import { notices } from '@/platform/notices';
import { steadyTimers } from '@/platform/steady-timers';
import { type BadgeChats, type ChatEvent, createChatNews, isEventOver, isEventRead } from './chat-news';
import { watchBadgeDeliveries } from './delivered-list';
import { clearReadNotifications, setAppBadge } from './native-badge';
import { reportBadge } from './server-pass';
import { appUnreadSources, sumOf, type UnreadGroups, type UnreadHub, unseenLetters } from './unread-sources';

export type BadgeHub = UnreadHub & {
  readonly identity?: Identity;
  readonly api?: ServerClient | undefined;
  readonly server: string;
  readonly closed: boolean;
};

export type BadgeGroups = UnreadGroups & { readonly online: boolean; readonly error: string };

export type BadgeLetters = {
  readonly letters: readonly SocialLetter[];
  /** Whose letters these are. */
  readonly letterOwner: string | undefined;
};

const SOON_MS = 350;
const USUAL_MS = 30_000;

/** None of them in a process that has drawn nothing yet. */
let keepers = 0;

/** Two hubs can follow each other quickly: the server hears of one at a time. */
const passes = createSerialQueue();
const ignore = () => {};

const countAll = (hub: UnreadHub, groups: UnreadGroups | undefined, letters: readonly SocialLetter[]) =>
  sumOf(appUnreadSources(hub, groups)) + unseenLetters(hub, letters);

/** Shows the number after work in the background, where nobody keeps it, and withdraws the notices of what was read. */
export async function showBadgeUnkept(
  hub: BadgeHub & { readonly calls: { readonly isCalling: boolean } },
  groups: BadgeGroups | undefined,
  letters: readonly SocialLetter[],
): Promise<void> {
  if (keepers > 0 || !hub.identity) return;
  const chats = { dialogs: hub.dialogs, blocked: () => hub.blocked, groups: () => groups, letters: () => letters };
  await withdrawRead(hub.identity, createChatNews(chats).read().events);
  const count = countAll(hub, groups, letters);
  const isSure = hub.server === 'online' && groups?.online && !hub.calls.isCalling;
  if (count > 0 || (isSure && !(await isAnythingTold(chats)))) await setAppBadge(count);
}

/**
 * Whether a notice is there that the user may still need. A phone that is told 0 withdraws them all, also that of a missed call
 * that doesn't count: it was made before the user last looked, and heard of only now.
 */
async function isAnythingTold(chats: BadgeChats): Promise<boolean> {
  return (await notices.shown()).some(({ data }) => data.event === undefined || !isEventOver(chats, data.event));
}

async function withdrawRead({ publicKey }: Identity, events: readonly ChatEvent[]): Promise<void> {
  const read = events.filter(({ isRead }) => isRead).map(({ id }) => id);
  if (read.length > 0) await clearReadNotifications(publicKey, read);
}

/**
 * Keeps the number on the app's icon in line with what waits in the chats, withdraws the notices of what was read, and
 * tells the server, which goes on counting while the app is closed. `update` is to be called after every change of the hub,
 * of the groups or of the letters.
 */
export function keepBadge(
  hub: BadgeHub,
  currentGroups: () => BadgeGroups | undefined,
  currentLetters: () => BadgeLetters,
): { update(): void; close(): void } {
  const groups = () => {
    const current = currentGroups();
    return current?.publicKey === hub.identity?.publicKey ? current : undefined;
  };
  const letters = () => {
    const current = currentLetters();
    return current.letterOwner === hub.identity?.publicKey ? current.letters : [];
  };
  const chats = { dialogs: hub.dialogs, blocked: () => hub.blocked, groups, letters };
  const countUnread = () => countAll(hub, groups(), letters());
  const unannounced = createChatNews(chats);
  const unreported = createChatNews(chats);
  let { blocked } = hub;
  let count = -1;
  let wasReady = false;
  /** How much more the server counts than this device; nothing before it has said so. */
  let surplus: number | undefined;
  let shown: number | undefined;
  let endTimer = ignore;
  /** By the steady clock. */
  let dueAt = Number.POSITIVE_INFINITY;
  let isReporting = false;
  let hasEnded = false;
  const isOpen = () => !hasEnded && !hub.closed;
  /** Before the groups have been looked at once, successfully or not, the number would be too small. */
  const isReady = () => {
    const { online = false, error = '' } = groups() ?? {};
    return isOpen() && hub.server === 'online' && (online || error !== '');
  };

  async function show(number: number): Promise<void> {
    // A phone that is told 0 once more withdraws what it has announced since.
    if (number === shown) return;
    shown = number;
    await setAppBadge(number);
  }

  /** While one message comes after the other, none of them puts off what is planned already: what waits to be told would grow. */
  function plan(delay: number): void {
    const time = performance.now() + delay;
    if (time >= dueAt) return;
    dueAt = time;
    endTimer();
    endTimer = steadyTimers.after(delay, () => {
      dueAt = Number.POSITIVE_INFINITY;
      if (isReporting) return plan(SOON_MS);
      isReporting = true;
      // What fails now is told by the next one.
      const end = () => {
        isReporting = false;
      };
      passes.run('', pass).then(end, end);
      plan(USUAL_MS);
    });
  }

  async function pass(): Promise<void> {
    const { identity, api } = hub;
    if (!identity || !api || !isReady()) return;
    let settle = ignore;
    let news = new Map<string, boolean>();
    const reply = await reportBadge({
      identity,
      api,
      isCurrent: isReady,
      count: countUnread,
      isRead: event => news.get(event) ?? isEventRead(chats, event),
      events(isNew) {
        if (isNew) unreported.forget();
        const unsettled = unreported.read(isNew ? Number.POSITIVE_INFINITY : undefined);
        settle = unsettled.settle;
        news = new Map(unsettled.events.map(({ id, isRead }) => [id, isRead]));
        return [...news.keys()];
      },
    });
    if (!reply) return;
    settle();
    // What has changed meanwhile has planned the next one.
    if (reply.told !== countUnread()) return;
    surplus = Math.max(0, reply.count - reply.told);
    await show(reply.count);
  }

  function clearRead(): boolean {
    const { events, settle } = unannounced.read();
    settle();
    withdrawRead(hub.identity!, events).catch(ignore);
    return events.length > 0;
  }

  const ends = [
    watchBadgeDeliveries(() => plan(SOON_MS)),
    appState.watch(state => {
      // The phone's service may have announced what had been read by then.
      if (state === 'active') unannounced.forget();
      update();
      plan(0);
    }),
  ];

  function update(): void {
    if (!isOpen() || !hub.identity) return;
    if (blocked !== hub.blocked) {
      blocked = hub.blocked;
      for (const news of [unannounced, unreported]) news.forget();
    }
    const hasNews = clearRead();
    const now = countUnread();
    const hasBecomeReady = isReady() && !wasReady;
    wasReady = isReady();
    if (now === count && !hasNews && !hasBecomeReady) return;
    if (now !== count && surplus !== undefined) show(now + surplus).catch(ignore);
    count = now;
    plan(SOON_MS);
  }

  keepers++;
  update();
  return {
    update,
    close() {
      hasEnded = true;
      keepers--;
      endTimer();
      for (const end of ends) end();
      // Nobody is signed in any more, or somebody else.
      if (hub.closed) show(0).catch(ignore);
    },
  };
}
