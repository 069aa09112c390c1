import { canReceiveForegroundMessages, watchMessageForeground } from '@/android/reception/reception-state';
import { registerNativeReceptionWork } from '@/android/reception/reception-work';
import { createListeners } from '@/basics/listeners';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { failureText } from '@/core/i18n/failure-text';
import { clearMediaResources, syncMediaResources } from '@/core/storage/cache/media-resources';
import { watchAccountChanges } from '@/model/contacts/account-listeners';
import { androidRuntime } from '@/native/android-runtime';
import { accessClient } from '@/net/api/access/access-client';
import type { ServerEvent } from '@/net/events/server-events';
import { watchServerReturn } from '@/net/route/server-return';
import { appState } from '@/platform/app-state';
import { randomBytes } from '@/platform/random';
import { watchAnnouncedAlerts } from '../../message-sound';
import { isProfileOpen, isSameScope, type MessengerScope, readScope } from '../../messenger-scope';
import { messengerSounds } from '../../messenger-sounds';
import { errorText } from '../conversation/errors';
import { GroupHub } from '../hub/group-hub';
import { groupStorage } from '../storage/group-storage';
import { OwnProfilePublication } from './own-profile';
import { announceMessage } from './received-message';

export type GroupRuntimeNews = { readonly hub?: GroupHub; readonly error: string };

/** The groups of this process, and for whom they run. */
type GroupRuntime = {
  readonly hub: GroupHub;
  readonly scope: MessengerScope;
  readonly profile: OwnProfilePublication;
  isInitialized: boolean;
  /** The server tells of changes: there is less need to ask. */
  hearsEvents: boolean;
};

const SOON_MS = 150;
const IN_FRONT_MS = 3000;
const WITH_EVENTS_MS = 60_000;
const WITHOUT_EVENTS_MS = 15_000;

const listeners = createListeners<[GroupRuntimeNews]>();
let runtime: GroupRuntime | undefined;
let error = '';
/** Rises with every end of a runtime: what began before does no further step. */
let turn = 0;
let ensuring: Promise<void> | undefined;
let refreshing: Promise<void> | undefined;
/** Somebody asked for a refresh while one was running. */
let isAskedAgain = false;
let timer: ReturnType<typeof setTimeout> | undefined;
let isWatching = false;

/**
 * Calls `listener` at once and after every change, and sees to it that there are groups for the open profile. They go on
 * receiving when the last listener has left.
 */
export function attachGroupRuntime(listener: (state: GroupRuntimeNews) => void): () => void {
  watchProcess();
  const remove = listeners.add(listener);
  listener(currentState());
  void ensureGroups();
  return () => {
    remove();
    if (listeners.size === 0 && runtime) clearMediaResources(runtime.hub);
  };
}

export const retainedGroupRuntime = () => runtime?.hub;

/** Brings the groups up in a process that a push or planned work has woken; `workId` names that work. */
export async function restoreGroupsFromPush(workId?: string): Promise<void> {
  const phone = androidRuntime();
  const isAllowed = await (workId === undefined ? phone.pushWakeAllowed?.() : phone.receptionWorkAllowed?.(workId));
  if (!isAllowed || !isProfileOpen()) return;
  watchProcess();
  await ensureGroups();
  // The phone sleeps again when the work has ended: by then all must be there and announced, whoever has begun to fetch it.
  await refreshing;
}

/** Makes the groups of the open profile, or refreshes them when they are there. It never fails: screens get the failure. */
function ensureGroups(): Promise<void> {
  if (!ensuring) {
    const run = ensureScope().finally(() => {
      if (ensuring === run) ensuring = undefined;
    });
    ensuring = run;
  }
  return ensuring;
}

async function ensureScope(): Promise<void> {
  const own = turn;
  const isCurrent = () => own === turn;
  if (!isProfileOpen()) return;
  try {
    const identity = await nativeProfile.inspectIdentity();
    const scope = identity && isCurrent() ? await readScope(identity) : undefined;
    if (!isCurrent()) return;
    if (!isProfileOpen() || !scope?.credentials) {
      if (runtime) retire();
      return;
    }
    if (runtime && !isSameScope(runtime.scope, scope)) {
      retire();
      return await ensureGroups();
    }
    if (!runtime && !(await createRuntime(scope, scope.credentials.url, isCurrent))) return;
    await refresh();
  } catch (failure) {
    if (isCurrent()) tellFailure(failure);
  }
}

/** Whether it is still wanted when the client is there. */
async function createRuntime(scope: MessengerScope, url: string, isCurrent: () => boolean): Promise<boolean> {
  const client = await accessClient(url, 'vps-relay');
  if (!isCurrent() || !isProfileOpen()) {
    client.close();
    return false;
  }
  const isRunning = () => isCurrent() && runtime?.hub === hub;
  const hub: GroupHub = new GroupHub(scope.identity, client, groupStorage, randomBytes, {
    notifyPendingOnBootstrap: true,
    reuseUnchangedLocalHistory: true,
    cancelInactiveMedia: true,
    canReceive: canReceiveForegroundMessages,
    canPollMedia: () => appState.current === 'active',
    changed() {
      if (isRunning()) publish();
    },
    received(group, message) {
      const isWanted = () => isRunning() && isProfileOpen();
      if (isWanted()) announceMessage(hub, group, message, isWanted);
    },
    sent: () => messengerSounds().message('sent', () => undefined),
  });
  const profile = new OwnProfilePublication(hub);
  const created: GroupRuntime = { hub, scope, profile, isInitialized: false, hearsEvents: false };
  runtime = created;
  publish();
  client.watchEvents(event => {
    if (!isRunning()) return;
    created.hearsEvents = event.type !== 'disconnected';
    if (!concernsGroups(event)) return;
    hub.lastNews = created.hearsEvents ? Date.now() : Number.POSITIVE_INFINITY;
    refresh().catch(() => {});
  });
  return true;
}

function concernsGroups(event: ServerEvent): boolean {
  return event.type !== 'changed' || event.topic === 'groups' || event.topic === 'secure';
}

/** While one refresh runs, whoever asks only wakes the reception of messages, and causes another one. */
async function refresh(): Promise<void> {
  if (refreshing) {
    isAskedAgain = true;
    try {
      if (mayRefresh()) await runtime?.hub.inbox.receivePending();
    } finally {
      schedule();
    }
    return;
  }
  if (!runtime || !mayRefresh()) return;
  isAskedAgain = false;
  const run = refreshOnce(runtime).finally(() => {
    if (refreshing !== run) return;
    refreshing = undefined;
    schedule();
  });
  refreshing = run;
  schedule();
  await run;
}

function mayRefresh(): boolean {
  return runtime !== undefined && isProfileOpen() && canReceiveForegroundMessages();
}

async function refreshOnce(current: GroupRuntime): Promise<void> {
  const { hub, profile } = current;
  const isCurrent = () => runtime === current;
  const mayGoOn = () => isCurrent() && isProfileOpen();
  try {
    if (current.isInitialized) {
      await hub.refresh(appState.current === 'active');
    } else {
      await hub.loadLocal();
      if (!mayGoOn()) return;
      await hub.initialize();
      if (isCurrent()) current.isInitialized = true;
    }
    if (!mayGoOn()) return;
    await profile.publish(mayGoOn);
    // Of all else the hub has told by itself.
    if (!mayGoOn() || error === hub.error) return;
    error = hub.error;
    publish();
  } catch (failure) {
    if (!isCurrent()) return;
    // The badge waits for the first look at the groups, also for one that failed before the hub itself could tell.
    hub.error ||= errorText(failure);
    tellFailure(failure);
  }
}

/** One timer at a time. While nothing may come in there is none: whatever changes that asks for a refresh. */
function schedule(): void {
  clearTimeout(timer);
  timer = undefined;
  if (!runtime || !mayRefresh()) return;
  const isSoon = isAskedAgain && !refreshing;
  const { hub, hearsEvents } = runtime;
  // Whoever is in no group only waits for the first one, of which the server tells.
  const hasWork = hub.conversations.size > 0 || !hearsEvents || error !== '';
  const pause = hearsEvents ? WITH_EVENTS_MS : WITHOUT_EVENTS_MS;
  const delay = isSoon ? SOON_MS : appState.current === 'active' && hasWork ? IN_FRONT_MS : pause;
  timer = setTimeout(() => refresh().catch(() => {}), delay);
}

function retire(): void {
  turn++;
  clearTimeout(timer);
  timer = undefined;
  const retired = runtime;
  runtime = undefined;
  ensuring = undefined;
  refreshing = undefined;
  isAskedAgain = false;
  error = '';
  if (retired) {
    retired.hub.close();
    retired.hub.api.close();
    clearMediaResources(retired.hub);
  }
  publish();
}

function tellFailure(failure: unknown): void {
  error = failureText(failure);
  publish();
}

function currentState(): GroupRuntimeNews {
  return { ...(runtime && { hub: runtime.hub }), error };
}

function publish(): void {
  if (runtime && listeners.size > 0) {
    const { hub } = runtime;
    const chats = [...hub.conversations.values()];
    syncMediaResources(
      hub,
      chats.map(chat => ({ source: chat, messages: chat.messages })),
    );
  }
  listeners.notify(currentState());
}

/** Follows the profile, the app and the phone's service from now on, for as long as the process lives. */
function watchProcess(): void {
  if (isWatching) return;
  isWatching = true;
  watchAnnouncedAlerts();
  const ensureWanted = () => {
    if (runtime || listeners.size > 0) void ensureGroups();
  };
  registerNativeReceptionWork(() => (runtime && isProfileOpen() ? refresh() : undefined));
  nativeProfile.watch(() => {
    retire();
    if (isProfileOpen() && listeners.size > 0) void ensureGroups();
  });
  watchAccountChanges(() => {
    runtime?.profile.changed();
    ensureWanted();
  });
  appState.watch(state => {
    if (state !== 'active') runtime?.hub.pausePendingMedia();
  });
  watchMessageForeground(ensureWanted);
  watchServerReturn(() => {
    for (const chat of runtime?.hub.conversations.values() ?? []) chat.goOnAfterOutage();
    refresh().catch(() => {});
  });
  androidRuntime().addListener('wake', ({ topic }) => {
    if (topic === 'closed') retire();
    if (topic === 'task-removed' && runtime) clearMediaResources(runtime.hub);
  });
}
