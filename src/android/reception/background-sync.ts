import { createSerialQueue } from '@/basics/serial-queue';
import { language } from '@/core/i18n/language';
import { closeAllStorySessionCaches } from '@/core/storage/cache/story-buffer';
import { nativeCallOperation } from '@/native/android-audio';
import { androidRuntime } from '@/native/android-runtime';
import { appState } from '@/platform/app-state';
import { type NativeBackgroundAccess, nativeBackgroundAccess } from './background-access';
import { clearAndroidActions } from './notification-actions';
import {
  androidMessagesEnabled,
  keepAndroidMessagesEnabled,
  loadAndroidMessagesEnabled,
  mayAskForNotifications,
  watchNativeNotificationPolicy,
} from './notification-policy';
import { setAndroidReception, setNativeCallActivityVisible } from './reception-state';

/** The registration for pushes at the server. It repeats by itself what fails. */
export type PushRegistration = {
  sync(access: NativeBackgroundAccess, messages: boolean, force?: boolean): Promise<void>;
  revoke(): Promise<void>;
  /** Whether the server has what was last wanted. */
  isReady(): boolean;
};

let push: PushRegistration | undefined;
/** Grows with every stop: what began before does no further step. */
let generation = 0;
const runs = createSerialQueue();
/** Work of the phone's service that tasks hold now, in the order in which it came. */
const tickets = new Set<string>();

const ignore = () => {};

/** Follows the phone's service from now on. The app calls it when the process starts; a second call changes nothing. */
export function followAndroidBackground(registerPush: () => PushRegistration): void {
  if (push) return;
  push = registerPush();
  const refresh = () => void refreshAndroidPushRegistration().catch(ignore);
  watchNativeNotificationPolicy(refresh);
  androidRuntime().addListener('wake', ({ topic }) => {
    if (topic === 'closed') forget();
    else if (topic === 'push-token') refresh();
    else if (topic === 'task-removed') closeAllStorySessionCaches();
    else if (topic === 'ready' || topic === 'personal' || topic === 'groups') void readStatus(generation).catch(ignore);
  });
}

/** Holds the ticket until the function that it gives back is called. */
export function beginAndroidReceptionWork(ticket: string): () => void {
  tickets.add(ticket);
  return () => void tickets.delete(ticket);
}

type BackgroundSync = {
  /** For notices, unless the user has refused them. */
  askPermission?: boolean;
  /** Calls need the service even where a task receives already. */
  forceService?: boolean;
  /** Of the work in the background for which this is done. */
  ticket?: string;
};

/** Brings the phone's service in line with the profile: it receives for whoever has a server, and for nobody else. */
export async function syncAndroidBackground(options: BackgroundSync = {}): Promise<void> {
  const { askPermission = false, forceService = false, ticket } = options;
  const begun = generation;
  const isOver = () => generation !== begun;
  // People may let the question stand: a call doesn't wait behind it.
  if (askPermission && appState.current === 'active' && (await nativeBackgroundAccess())) {
    if (!isOver() && (await mayAskForNotifications())) await androidRuntime().requestNotifications();
  }
  return runs.run('background', async () => {
    if (isOver()) return;
    const access = await nativeBackgroundAccess();
    if (isOver()) return;
    if (!access) {
      setAndroidReception(false);
      return androidRuntime().stopBackground();
    }
    keepAndroidMessagesEnabled(await loadAndroidMessagesEnabled());
    const allowed = await allowedTicket(ticket);
    if (isOver()) return;
    const isForced = forceService && (await androidRuntime().signalReceptionAllowed?.()) === true;
    if (isOver()) return;

    const given = { ...access, language: language() };
    if (allowed !== undefined && !isForced) await androidRuntime().prepareReceptionWork?.(allowed, given);
    else if (isForced || appState.current === 'active' || (await androidRuntime().pushWakeAllowed?.())) {
      await nativeCallOperation(
        () => androidRuntime().startBackground({ ...given, forceService }),
        'Не удалось запустить службу звонков. Повторите попытку.',
      );
    }
    push?.sync(access, androidMessagesEnabled()).catch(ignore);
    await readStatus(begun);
  });
}

/** Nobody is signed in any more: the phone's service lets go of the profile. */
export function stopAndroidBackground(): Promise<void> {
  tickets.clear();
  androidRuntime().cancelReceptionWork?.().catch(ignore);
  push?.revoke().catch(ignore);
  forget();
  return runs.run('background', () => androidRuntime().stopBackground());
}

/** Tells the server anew which messages a push may announce. */
export async function refreshAndroidPushRegistration(): Promise<void> {
  const begun = generation;
  const access = await nativeBackgroundAccess();
  if (generation !== begun || !access) return;
  const messages = await loadAndroidMessagesEnabled();
  if (generation !== begun) return;
  keepAndroidMessagesEnabled(messages);
  await push?.sync(access, messages, true);
}

export const pushRegistrationReady = () => push?.isReady() ?? false;

function forget(): void {
  generation++;
  setAndroidReception(false);
  setNativeCallActivityVisible(false);
  closeAllStorySessionCaches();
  clearAndroidActions();
}

async function allowedTicket(given?: string): Promise<string | undefined> {
  for (const ticket of given === undefined ? [...tickets] : [given]) {
    if (await androidRuntime().receptionWorkAllowed?.(ticket)) return ticket;
  }
  return undefined;
}

async function readStatus(begun: number): Promise<void> {
  const { running, callScreen } = await androidRuntime().notificationStatus();
  if (generation !== begun) return;
  setAndroidReception(running === true);
  setNativeCallActivityVisible(callScreen === true);
}
