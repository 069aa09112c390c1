import type { RandomSource } from '@/platform/random';
import type { Identity } from '../identity';
import { type ProfileValue, recoverImport } from './import-journal';
import { getIdentity, identityAfterSignOut, inspectIdentity, loadedIdentity } from './own-identity';
import { type BackupMedia, cleanupOrphanStagesStep, restoreBackup } from './profile-restore';
import { type ProfileDevice, type ProfileHooks, type ProfileMedia, ProfileState } from './profile-state';
import { type ClosedProfile, readSession } from './session-records';
import { commitProfile } from './sign-in';
import { cleanupClosed, finishDeletedProfile, signOut } from './sign-out';
import { nativeSessionKeys } from './stored-keys';

/**
 * Which profile the device holds, and the only writer of these records. A profile becomes active, is restored or closed as
 * a whole: an interrupted change is taken back or finished by the next `initialize`. What succeeded calls no watcher for a
 * sign-in or a restore: the caller calls `changed` when its own flow is complete.
 */
export type ProfileStore = {
  /** Must have succeeded before anything else is possible. Concurrent calls share one run. */
  initialize(): Promise<void>;
  ready(): boolean;
  isSignedOut(): boolean;
  signedOutProfile(): ClosedProfile | null;
  /** Fails unless the store is ready and no profile is signed out. */
  requireOpen(): void;
  watch(listener: () => void): () => void;
  changed(): void;
  /** The current identity; never makes one. */
  inspectIdentity(): Promise<Identity | null>;
  getIdentity(): Promise<Identity>;
  loadedIdentity(): Identity | null;
  /** The identity for registering a new account. */
  registrationIdentity(): Promise<Identity>;
  commit(identity: Identity, login: string, url: string, values: readonly ProfileValue[]): Promise<void>;
  commitRegistration(identity: Identity, login: string, url: string, values: readonly ProfileValue[]): Promise<void>;
  restoreBackup(
    identity: Identity,
    login: string,
    url: string,
    values: readonly ProfileValue[],
    media: AsyncIterable<BackupMedia>,
    progress?: (share: number) => void,
  ): Promise<void>;
  signOut(deleted?: boolean): Promise<void>;
  finishDeletedProfile(): Promise<void>;
  cleanupOrphanStagesStep(check: () => void): Promise<{ done: boolean }>;
};

export function createNativeSessionStore(
  secrets: ProfileDevice['secrets'],
  disk: ProfileDevice['disk'],
  random: RandomSource,
  clearOwnerMedia: ProfileDevice['clearOwnerMedia'],
  hooks: ProfileHooks = {},
  media: ProfileMedia | null = null,
): ProfileStore {
  const state = new ProfileState({ secrets, disk, random, clearOwnerMedia, hooks, media });
  const closed = () => (state.session?.state === 'closed' ? state.session : null);
  return {
    initialize: () => state.shareStart(() => start(state)),
    ready: () => state.ready,
    isSignedOut: () => !state.ready || closed() !== null,
    signedOutProfile: () => closed()?.profile ?? null,
    requireOpen: () => state.requireOpen(),
    watch: listener => state.watchers.add(listener),
    changed: () => state.watchers.notify(),
    inspectIdentity: () => inspectIdentity(state),
    getIdentity: () => state.serialize(() => getIdentity(state)),
    loadedIdentity: () => loadedIdentity(state),
    registrationIdentity: () =>
      state.serialize(() => (state.ready && !closed() ? getIdentity(state) : identityAfterSignOut(state))),
    commit: (identity, login, url, values) =>
      state.serialize(() => commitProfile(state, { identity, login, url, values }, false)),
    commitRegistration: (identity, login, url, values) =>
      state.serialize(() => commitProfile(state, { identity, login, url, values }, true)),
    restoreBackup: (identity, login, url, values, items, progress) =>
      state.serialize(() => restoreBackup(state, { identity, login, url, values }, items, progress)),
    signOut: (deleted = false) => signOut(state, deleted),
    finishDeletedProfile: () => state.serialize(() => finishDeletedProfile(state)),
    cleanupOrphanStagesStep: check => state.serialize(() => cleanupOrphanStagesStep(state, check)),
  };
}

async function start(state: ProfileState): Promise<void> {
  const { secrets, disk } = state.device;
  state.ready = false;
  const [session, pending, journal] = await Promise.all([
    secrets.getItem(nativeSessionKeys.session),
    secrets.getItem(nativeSessionKeys.pending),
    disk.getItem(nativeSessionKeys.journal),
  ]);
  state.session = session === null ? null : readSession(session);
  await recoverImport(state, { pending, journal });
  state.forgetLeftovers();
  await cleanupClosed(state);
  state.ready = true;
  state.watchers.notify();
}
