import { secureArchiveFamilyKey } from '@/core/crypto/archive/archive-keys';
import { localContentLayoutKey } from '@/core/storage/history/history-envelope';
import { type Identity, validateIdentity } from '../identity';
import {
  carryOutImport,
  MAX_STAGED_MEDIA,
  newPendingImport,
  provenValues,
  type StagedValue,
  stagePrefix,
  whileImporting,
  writePending,
} from './import-journal';
import { inspectIdentity } from './own-identity';
import type { ProfileState } from './profile-state';
import { backupMediaKey, OTHER_PROFILE, STAGE_PREFIX } from './session-records';
import type { SignIn } from './sign-in';
import { nativeSessionKeys } from './stored-keys';

/**
 * Key and stored text of one attachment part or voice message of a backup; with `isRecord` of an entry of the key-value
 * store. All of them could be too much for the memory of a phone: they come one by one.
 */
export type BackupMedia = { key: string; value: string; isRecord?: boolean };

const BACKUP_DAMAGED = 'Файл резервной копии повреждён или неполон. Данные не изменены.';

/**
 * Makes the profile of a backup active on a device that holds no profile's data. The media wait on a stage until the import has
 * begun: `progress` tells how far that is.
 */
export async function restoreBackup(
  state: ProfileState,
  { values, ...target }: SignIn,
  media: AsyncIterable<BackupMedia>,
  progress?: (share: number) => void,
): Promise<void> {
  const { device } = state;
  if (!state.ready || state.session) throw new Error(OTHER_PROFILE);
  const identity = validateIdentity(target.identity);
  await inspectIdentity(state);
  await refuseExistingData(state, identity);
  const proven = provenValues(state, values, identity);

  state.forgetLeftovers();
  const pending = newPendingImport(state, target, 'restore');
  const staged: { media: StagedValue[]; records: StagedValue[] } = { media: [], records: [] };
  let count = 0;
  try {
    for await (const item of media) {
      const text = provenText(state, item, identity, count);
      const stagedKey = stagePrefix(pending.id) + count++;
      staged[item.isRecord ? 'records' : 'media'].push([item.key, stagedKey]);
      if (device.media) await device.media.stage.set(stagedKey, text);
      else await device.disk.setItem(stagedKey, text);
    }
    await writePending(state, pending);
  } catch (error) {
    for (let index = 0; index < count; index++) await unstage(state, stagePrefix(pending.id) + index);
    throw error;
  }
  const journal = { id: pending.id, values: proven, ...staged };
  await whileImporting(state, () => carryOutImport(state, journal, identity, progress));
}

/** The text as it will be stored. What can't be must be refused before the import begins: after that every start would fail on it. */
function provenText(
  state: ProfileState,
  { key, value, isRecord }: BackupMedia,
  identity: Identity,
  count: number,
): string {
  if (count >= MAX_STAGED_MEDIA || typeof value !== 'string') throw new Error(BACKUP_DAMAGED);
  if (isRecord) return provenValues(state, [[key, value]], identity)[0]![1];
  if (!backupMediaKey(key, identity.publicKey)) throw new Error(BACKUP_DAMAGED);
  return state.device.media?.prove(key, value, identity) ?? value;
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
  leftovers.disk ??= await wait(disk.getKeys(STAGE_PREFIX));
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
