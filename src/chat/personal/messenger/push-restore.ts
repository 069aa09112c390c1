import { syncAndroidBackground } from '@/android/reception/background-sync';
import { createSerialQueue } from '@/basics/serial-queue';
import { isSameScope, type MessengerScope, readScope } from '@/chat/messenger-scope';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { androidRuntime } from '@/native/android-runtime';
import { serverTransportOrigin } from '@/net/route/server-route';
import { isProfileOpen } from '../../messenger-scope';
import type { Messenger } from './messenger';
import {
  currentOwner,
  isRunning,
  reconcile,
  rememberProfile,
  runningReconcile,
  watchProcess,
} from './messenger-runtime';

/** The hub for work without a screen. It is current as long as the same profile is open at the same server. */
export type RestoredHub = { readonly hub: Messenger; isCurrent(): boolean };

const restores = createSerialQueue();

/**
 * Brings up the hub in a process that a push or planned work has woken; `ticket` names that work. False when it may no
 * longer run, or when the profile isn't the one for which the phone's service receives.
 */
export async function restoreMessengerFromPush(ticket?: string): Promise<RestoredHub | false> {
  const isAllowed = async () => {
    const runtime = androidRuntime();
    return Boolean(await (ticket === undefined ? runtime.pushWakeAllowed?.() : runtime.receptionWorkAllowed?.(ticket)));
  };
  if (!(await isAllowed())) return false;
  if (!nativeProfile.ready()) await nativeProfile.initialize();
  if (!isProfileOpen()) return false;
  watchProcess();
  const isSameProfile = rememberProfile();
  const wanted = await readPushScope();
  if (!wanted || !isSameProfile()) return false;
  if (wanted.url !== undefined) findServer(wanted.url);

  const mayGoOn = async () => isSameProfile() && (await isAllowed()) && isSameProfile();
  const isCurrent = async () => {
    if (!(await mayGoOn())) return false;
    const scope = await readPushScope();
    const isSame = scope && isSameScope(scope, wanted) && scope.identity.secretKey === wanted.identity.secretKey;
    return isSame === true && mayGoOn();
  };
  return restores.run('', () => restore(wanted, isCurrent, ticket));
}

async function restore(
  wanted: MessengerScope,
  isCurrent: () => Promise<boolean>,
  ticket: string | undefined,
): Promise<RestoredHub | false> {
  if (!(await isCurrent())) return false;
  if (ticket !== undefined) {
    await syncAndroidBackground({ ticket });
    if (!(await isCurrent())) return false;
  }
  await reconcile(true, isCurrent);
  // A screen that attached meanwhile looks at the scope anew, and makes the hub.
  while (!currentOwner() && runningReconcile()) {
    await runningReconcile();
    if (!(await isCurrent())) return false;
  }
  const owner = currentOwner();
  if (!owner || !isSameScope(owner.scope, wanted) || !(await isCurrent())) return false;
  await owner.starting;
  const { hub } = owner;
  return (await isCurrent()) && isRunning(hub) && { hub, isCurrent: () => isRunning(hub) };
}

/** The way to the server is found while the hub is still being made: a push has little time. */
function findServer(url: string): void {
  // The hub's own requests hear of a failure.
  void Promise.resolve(serverTransportOrigin(url)).catch(() => {});
}

/** The open profile, when the phone's service receives for it. */
export async function readPushScope(): Promise<MessengerScope | undefined> {
  const identity = await nativeProfile.inspectIdentity();
  const scope = identity && (await readScope(identity));
  return scope?.credentials?.owner === identity?.publicKey ? (scope ?? undefined) : undefined;
}
