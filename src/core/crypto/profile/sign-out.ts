import { isRecord } from '@/basics/record-checks';
import { hex } from '../codecs';
import type { ProfileState } from './profile-state';
import {
  type ActiveSession,
  type ClosedProfile,
  draftArchiveKey,
  historyHash,
  namesOwner,
  readRegistration,
  rememberedProfileKey,
  SESSION_UNREADABLE,
} from './session-records';
import { accountKey, nativeSessionKeys, SETTINGS_KEY, serverAccessKey } from './stored-keys';

/**
 * Closes the active profile. Its data stays, sealed under a key that leaves the device with it; with `deleted` the data goes too.
 * The secure device is retired first, while the profile is still open.
 */
export async function signOut(state: ProfileState, deleted: boolean): Promise<void> {
  const before = activeSession(state);
  await state.device.hooks.beforeClose?.(before.identity, deleted);
  await state.serialize(async () => {
    const { identity, login, url } = activeSession(state);
    if (
      identity.publicKey !== before.identity.publicKey ||
      identity.historyKey !== before.identity.historyKey ||
      url !== before.url
    ) {
      throw new Error('Профиль изменился. Повторите выход.');
    }
    const profile: ClosedProfile = {
      v: 1,
      id: hex(state.device.random(16)),
      publicKey: identity.publicKey,
      historyHash: historyHash(identity),
      login,
      url,
      ...(deleted ? { deleted: true } : {}),
    };
    const session = { v: 1, state: 'closed', profile } as const;
    await state.device.secrets.setItem(nativeSessionKeys.session, JSON.stringify(session));
    state.session = session;
    state.legacy = null;
    state.watchers.notify();
    await cleanupClosed(state);
  });
}

function activeSession(state: ProfileState): ActiveSession {
  state.requireOpen();
  if (state.session?.state !== 'active') throw new Error('Сначала войдите в аккаунт.');
  return state.session;
}

/** Takes the keys and the access of a signed-out profile off the device, and all its data when it was deleted. Every start repeats it. */
export async function cleanupClosed(state: ProfileState): Promise<void> {
  if (state.session?.state !== 'closed') return;
  const { secrets, disk, clearOwnerMedia } = state.device;
  const { publicKey, deleted } = state.session.profile;
  if (deleted) await clearOwnerMedia(publicKey);
  await secrets.removeItem(nativeSessionKeys.legacy);
  state.legacy = null;
  // A profile that was registered after an earlier sign-out still has its keys in the record of that registration.
  const registered = readRegistration(await secrets.getItem(nativeSessionKeys.registration))?.identity;
  if (isRecord(registered) && registered.publicKey === publicKey) {
    await secrets.removeItem(nativeSessionKeys.registration);
  }
  // So has one whose identity the device once used before a profile.
  await secrets.removeItem(draftArchiveKey(publicKey));
  if (deleted) await secrets.removeItem(rememberedProfileKey(publicKey));
  for (const key of await disk.getAllKeys()) {
    if (
      key.startsWith(`roda.auth.v1:${publicKey}:`) ||
      key === accountKey(publicKey) ||
      key === serverAccessKey(publicKey) ||
      (deleted && (key === SETTINGS_KEY || namesOwner(key, publicKey)))
    ) {
      await disk.removeItem(key);
    }
  }
}

/** Ends the state of a deleted account: the device then holds no profile. */
export async function finishDeletedProfile(state: ProfileState): Promise<void> {
  if (!state.ready || state.session?.state !== 'closed' || !state.session.profile.deleted) {
    throw new Error(SESSION_UNREADABLE);
  }
  await cleanupClosed(state);
  await state.device.secrets.removeItem(nativeSessionKeys.session);
  state.session = null;
  state.legacy = null;
  state.watchers.notify();
}
