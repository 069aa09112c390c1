import { stopAndroidBackground, syncAndroidBackground } from '@/android/reception/background-sync';
import { createListeners } from '@/basics/listeners';
import { isProfileOpen, isSameScope, type MessengerScope, readScope } from '@/chat/messenger-scope';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { failureText } from '@/core/i18n/failure-text';
import { watchLanguage } from '@/core/i18n/language';
import { clearMediaResources, syncMediaResources } from '@/core/storage/cache/media-resources';
import { closeAllStorySessionCaches } from '@/core/storage/cache/story-buffer';
import { cancelAttachmentJobs, retryCutOffJobs } from '@/core/storage/media/attachment-jobs';
import { watchAccountChanges } from '@/model/contacts/account-listeners';
import { androidRuntime } from '@/native/android-runtime';
import { watchServerReturn } from '@/net/route/server-return';
import { appState } from '@/platform/app-state';
import { messengerSounds } from '../../messenger-sounds';
import { goOnAfterOutage } from '../polling/server-state';
import { createCallSounds } from './call-sounds';
import { Messenger } from './messenger';

/** There is a hub once it knows what the home screen shows. `error` says in Russian why there is none. */
export type MessengerRuntimeState = { readonly hub: Messenger | undefined; readonly error: string | undefined };

/** The hub of this process, and for whom it runs. */
export type MessengerOwner = {
  readonly hub: Messenger;
  readonly scope: MessengerScope;
  /** Settles when the hub receives, or was given up. */
  readonly starting: Promise<void>;
  readonly endWatches: () => void;
};

const UNREADABLE = 'Не удалось открыть сохранённые данные. Они не удалены. Нажмите «Проверить сохранённый профиль».';
const NO_SERVICE = 'Не удалось запустить службу звонков. Повторите попытку.';
/** Contacts change in bursts, and few changes concern the scope. */
const ACCOUNT_CHANGES_MS = 250;

const listeners = createListeners<[MessengerRuntimeState]>();
const policyListeners = createListeners<[string]>();
let owner: MessengerOwner | undefined;
let error: string | undefined;
let policyError = '';
/** Rises with every look at the scope and every stop: what began before does no further step. */
let turn = 0;
let reconciling: Promise<void> | undefined;
/** Settles when the hubs before have written their last and the phone's service has stopped: a new one waits for it. */
let ended: Promise<unknown> = Promise.resolve();
let runningStops = 0;
let profileChanges = 0;
let accountTimer: ReturnType<typeof setTimeout> | undefined;
let isWatching = false;

/**
 * Calls `listener` at once and after every change, and sees to it that there is a hub for the open profile. The hub goes
 * on receiving when the last listener has left.
 */
export function attachMessengerRuntime(listener: (state: MessengerRuntimeState) => void): () => void {
  watchProcess();
  const remove = listeners.add(listener);
  listener(currentState());
  void reconcile(true);
  return () => {
    remove();
    if (listeners.size === 0 && owner) cleanViews(owner.hub);
  };
}

/** Tells why the phone's service can't receive: a failure's text, or the empty one. */
export function watchAndroidBackgroundPolicy(listener: (error: string) => void): () => void {
  const remove = policyListeners.add(listener);
  listener(policyError);
  return remove;
}

export const currentOwner = () => owner;

export const retainedMessenger = () => owner?.hub;

/** The look at the scope that is under way. */
export const runningReconcile = () => reconciling;

export const isRunning = (hub: Messenger) => owner?.hub === hub && isProfileOpen();

/** Gives back a test that says no once another profile was opened, or this one closed. */
export function rememberProfile(): () => boolean {
  const changes = profileChanges;
  return () => changes === profileChanges && isProfileOpen();
}

/**
 * Replaces the hub when it no longer fits the profile, its server or its token. Where there was none, one is made only
 * with `create`; `confirm` has the last word on that.
 */
export function reconcile(create = false, confirm?: () => Promise<boolean>): Promise<void> {
  const run = reconcileScope(create, confirm).finally(() => {
    if (reconciling === run) reconciling = undefined;
  });
  reconciling = run;
  return run;
}

async function reconcileScope(create: boolean, confirm = async () => true): Promise<void> {
  if (!isProfileOpen()) return stopOwner();
  let own = ++turn;
  const isCurrent = () => own === turn && isProfileOpen();
  try {
    const identity = await nativeProfile.inspectIdentity();
    if (!isCurrent()) return;
    if (!identity) {
      if (owner) stopOwner(UNREADABLE);
      return;
    }
    const scope = await readScope(identity);
    if (!isCurrent()) return;
    if (scope.url !== undefined && !scope.credentials) return stopOwner(UNREADABLE);
    if (owner && isSameScope(owner.scope, scope)) return void synchronizePolicy(owner.hub);
    const isReplaced = owner !== undefined;
    if (isReplaced) {
      stopOwner();
      own = turn;
    }
    await ended;
    if (!isCurrent() || !(await confirm()) || !isCurrent()) return;
    if (create || (isReplaced && listeners.size > 0)) createOwner(scope);
  } catch {
    if (own === turn) stopOwner(UNREADABLE);
  }
}

function createOwner(scope: MessengerScope): void {
  const hub = new Messenger(
    () => {
      if (isRunning(hub)) hubChanged(hub, playCallSounds);
    },
    (...sound) => messengerSounds().message(...sound),
  );
  const playCallSounds = createCallSounds(hub);
  const ends = [
    watchLanguage(() => void synchronizePolicy(hub)),
    appState.watch(state => {
      if (state === 'active') void synchronizePolicy(hub, true);
    }),
    watchServerReturn(() => {
      // First: before the server has answered this, nothing leaves that was written since a start without it.
      hub.wake();
      goOnAfterOutage(hub);
      retryCutOffJobs();
    }),
  ];
  error = undefined;
  policyError = '';
  const endWatches = () => {
    for (const end of ends) end();
  };
  owner = { hub, scope, starting: startHub(hub), endWatches };
  publish();
  policyListeners.notify(policyError);
}

/** The phone's service may ask for permission first: nobody has to answer before the messages are there. */
async function startHub(hub: Messenger): Promise<void> {
  const giveUp = (reason: string) => {
    if (isRunning(hub)) stopOwner(reason);
  };
  await Promise.all([
    syncAndroidBackground({ askPermission: true }).catch(failure => giveUp(failureText(failure, UNREADABLE))),
    hub.start().catch(() => giveUp(UNREADABLE)),
  ]);
}

function stopOwner(reason?: string, stopsBackground = true): void {
  turn++;
  const stopped = owner;
  owner = undefined;
  error = reason;
  policyError = '';
  if (stopped) {
    stopped.endWatches();
    stopped.hub.close();
    cleanViews(stopped.hub);
  }
  messengerSounds().stopRinging();
  ended = Promise.all([ended, stopped?.hub.savedRecord.writes, stopsBackground && stopService()]);
  publish();
  policyListeners.notify(policyError);
}

async function stopService(): Promise<void> {
  runningStops++;
  await stopAndroidBackground().catch(() => {});
  runningStops--;
}

function hubChanged(hub: Messenger, playCallSounds: () => void): void {
  if (listeners.size > 0) {
    const chats = [...hub.dialogs.values()].filter(dialog => dialog.initialized);
    syncMediaResources(
      hub,
      chats.map(({ conversation, messages }) => ({ source: conversation, messages })),
    );
  }
  playCallSounds();
  publish();
}

const currentState = (): MessengerRuntimeState => ({ hub: owner?.hub.identity && owner.hub, error });

function publish(): void {
  listeners.notify(currentState());
}

/** Drops what screens held of the hub. */
function cleanViews(hub: Messenger): void {
  hub.visiblePeer = undefined;
  cancelAttachmentJobs(hub);
  clearMediaResources(hub);
  closeAllStorySessionCaches();
}

async function synchronizePolicy(hub: Messenger, askPermission = false): Promise<void> {
  if (!isRunning(hub)) return;
  const result = await syncAndroidBackground({ askPermission }).then(
    () => '',
    failure => failureText(failure, NO_SERVICE),
  );
  if (!isRunning(hub)) return;
  policyError = result;
  policyListeners.notify(result);
}

/** Follows the profile and the phone's service from now on, for as long as the process lives. */
export function watchProcess(): void {
  if (isWatching) return;
  isWatching = true;
  nativeProfile.watch(() => {
    profileChanges++;
    stopOwner();
    if (isProfileOpen() && listeners.size > 0) void reconcile(true);
  });
  watchAccountChanges(() => {
    if (!owner || accountTimer) return;
    accountTimer = setTimeout(() => {
      accountTimer = undefined;
      if (owner) void reconcile();
    }, ACCOUNT_CHANGES_MS);
  });
  androidRuntime().addListener('wake', ({ topic }) => {
    if (topic === 'closed' && (owner || runningStops === 0)) stopOwner(undefined, false);
    if (topic === 'task-removed') {
      if (owner) cleanViews(owner.hub);
      else closeAllStorySessionCaches();
    }
  });
}
