import { raceAbort, throwIfAborted } from '@/basics/abort';
import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import { assertSecureBackupReady } from '@/secure/backup/readiness';
import { archiveHash, type BackupWatch, CANCELLED } from './archive-reader';
import { createSocialBackup } from './archive-writer';
import { backupCrypto } from './backup-crypto';
import { assertFilesFit } from './files-fit';
import { hydrateGroupsForBackup } from './group-hydration';
import { profileRecords, RecordsChanged } from './profile-records';
import { backupWorkspace } from './workspace';

/** A finished backup: its file lies in the cache until `cleanup`. */
export type PreparedBackup = { readonly uri: string; cleanup(): Promise<void> };

/** The way to a backup: all of the group chats is fetched, the file is written, and read again. Each ends at this share. */
const GROUPS = 0.2;
const WRITTEN = 0.75;
const MOST_ATTEMPTS = 5;

/** Writes all that the device has of the open profile into one file, and reads that again to its end. */
export function prepareSocialBackup(password: string, watch: BackupWatch = {}): Promise<PreparedBackup> {
  const { signal } = watch;
  const work = prepare(password, watch);
  // Whoever cancels doesn't wait for the step that is under way. What comes of it goes.
  work.then(
    backup => {
      if (signal?.aborted) void backup.cleanup();
    },
    () => {},
  );
  return raceAbort(work, signal, CANCELLED);
}

async function prepare(password: string, { signal, progress }: BackupWatch): Promise<PreparedBackup> {
  let reached = 0;
  // What has to begin anew takes nothing back: it is told of again when it has come further than before.
  const reach = (share: number) => {
    if (share <= reached) return;
    reached = share;
    progress?.(share);
  };
  const between = (from: number, to: number) => (share: number) => reach(from + share * (to - from));
  const profile = leaseProfile();
  const identity = await profile.identity();
  await assertSecureBackupReady(identity);
  await assertFilesFit(identity);
  await hydrateGroupsForBackup(identity, { signal, progress: between(0, GROUPS) });
  for (let attempt = 1; ; attempt++) {
    throwIfAborted(signal, CANCELLED);
    const workspace = backupWorkspace();
    try {
      const records = profileRecords(profile, between(GROUPS, WRITTEN));
      const { uri, key, hash } = await createSocialBackup(records, password, backupCrypto, workspace, signal);
      const read = await archiveHash(uri, key, backupCrypto, { signal, progress: between(WRITTEN, 1) });
      if (read !== hash) throw new Error('Не удалось проверить сохранённый файл.');
      await assertSecureBackupReady(identity);
      profile.check();
      return { uri, cleanup: workspace.cleanup };
    } catch (failure) {
      await workspace.cleanup();
      if (!(failure instanceof RecordsChanged) || attempt === MOST_ATTEMPTS) throw failure;
    }
  }
}
