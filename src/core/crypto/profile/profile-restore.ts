import { secureArchiveFamilyKey } from '@/core/crypto/archive/archive-keys';
import { localContentLayoutKey } from '@/core/storage/history/history-envelope';
import { type Identity, validateIdentity } from '../identity';
import {
  carryOutImport,
  MAX_STAGED_MEDIA,
  newPendingImport,
  provenValues,
  stagePrefix,
  whileImporting,
  writePending,
} from './import-journal';
import { inspectIdentity } from './own-identity';
import type { ProfileState } from './profile-state';
import { backupMediaKey, OTHER_PROFILE, STAGE_PREFIX } from './session-records';
import type { SignIn } from './sign-in';
import { nativeSessionKeys } from './stored-keys';

/** Key and stored text of one attachment part or voice message of a backup. */
export type BackupMedia = { key: string; value: string };

const BACKUP_DAMAGED = 'Файл резервной копии повреждён или неполон. Данные не изменены.';

/** Makes the profile of a backup active on a device that holds no profile's data. The media wait on a stage until the import has begun. */
export async function restoreBackup(
  state: ProfileState,
  { values, ...target }: SignIn,
  media: AsyncIterable<BackupMedia>,
): Promise<void> {
  const { device } = state;
  if (!state.ready || state.session) throw new Error(OTHER_PROFILE);
  const identity = validateIdentity(target.identity);
  await inspectIdentity(state);
  await refuseExistingData(state, identity);
  const proven = provenValues(state, values, identity);

  state.forgetLeftovers();
  const pending = newPendingImport(state, target, 'restore');
  const staged: [key: string, staged: string][] = [];
  try {
    for await (const { key, value } of media) {
      checkMedia(state, key, value, identity, staged.length);
      const stagedKey = stagePrefix(pending.id) + staged.length;
      staged.push([key, stagedKey]);
      if (device.media) await device.media.stage.set(stagedKey, value);
      else await device.disk.setItem(stagedKey, value);
    }
    await writePending(state, pending);
  } catch (error) {
    for (const [, stagedKey] of staged) await unstage(state, stagedKey);
    throw error;
  }
  await whileImporting(state, () => carryOutImport(state, { id: pending.id, values: proven, media: staged }, identity));
}

/** What can't be stored must be refused before the import begins: after that every start would fail on it. */
function checkMedia(state: ProfileState, key: string, value: string, identity: Identity, count: number): void {
  if (!backupMediaKey(key, identity.publicKey) || typeof value !== 'string' || count >= MAX_STAGED_MEDIA) {
    throw new Error(BACKUP_DAMAGED);
  }
  state.device.media?.check(key, value, identity);
}

async function unstage(state: ProfileState, stagedKey: string): Promise<void> {
  const { disk, media } = state.device;
  // What can't be removed now is an orphan, and those are removed later. The caller wants to know why the restore failed.
  await media?.stage.remove(stagedKey).catch(() => {});
  await disk.removeItem(stagedKey).catch(() => {});
}

async function refuseExistingData(state: ProfileState, identity: Identity): Promise<void> {
  const { disk, media } = state.device;
  const marker = localContentLayoutKey(identity.publicKey);
  const mediaKeys = (await media?.keys()) ?? [];
  if (mediaKeys.some(key => key !== marker) || (await disk.getAllKeys()).some(isProfileData)) {
    throw new Error(OTHER_PROFILE);
  }
}

function isProfileData(key: string): boolean {
  return (
    secureArchiveFamilyKey(key) ||
    /^(?:file:|group-file:|[0-9a-f]{64}:[0-9a-f]{64}:)/.test(key) ||
    /^roda\.(?:contacts|history|groups|auth|account|server-access)\.v1:/.test(key)
  );
}

/**
 * Removes one staged value that an interrupted restore left behind; `done` when none is left. `check` throws when the
 * caller's work must stop.
 */
export async function cleanupOrphanStagesStep(state: ProfileState, check: () => void): Promise<{ done: boolean }> {
  const { secrets, disk, media } = state.device;
  const wait = async <Result>(work: Promise<Result>) => {
    const result = await work;
    check();
    state.requireOpen();
    return result;
  };
  check();
  const [pending, journal] = await wait(
    Promise.all([secrets.getItem(nativeSessionKeys.pending), disk.getItem(nativeSessionKeys.journal)]),
  );
  if (pending !== null || journal !== null) {
    state.forgetLeftovers();
    throw new Error('Дождитесь завершения восстановления профиля.');
  }
  const { leftovers } = state;
  leftovers.disk ??= (await wait(disk.getAllKeys())).filter(isStaged);
  const stored = leftovers.disk[0];
  if (stored !== undefined) {
    await wait(disk.removeItem(stored));
    leftovers.disk.shift();
    return { done: leftovers.disk.length === 0 && !media };
  }
  if (!media) {
    state.forgetLeftovers();
    return { done: true };
  }
  leftovers.media ??= (await wait(media.stage.keys(STAGE_PREFIX))).filter(isStaged);
  const staged = leftovers.media[0];
  if (staged !== undefined) {
    await wait(media.stage.remove(staged));
    leftovers.media.shift();
  }
  const done = leftovers.media.length === 0;
  if (done) state.forgetLeftovers();
  return { done };
}

function isStaged(key: string): boolean {
  return key.startsWith(STAGE_PREFIX);
}
