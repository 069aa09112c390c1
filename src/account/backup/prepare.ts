import { raceAbort, throwIfAborted } from '@/basics/abort';
import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import { t } from '@/core/i18n/language';
import { listContacts } from '@/model/contacts/contact-list';
import { assertSecureBackupReady } from '@/secure/backup/readiness';
import { archiveHash, type BackupWatch, CANCELLED } from './archive-reader';
import { createSocialBackup } from './archive-writer';
import { backupCrypto } from './backup-crypto';
import { assertFilesFit } from './files-fit';
import { hydrateGroupsForBackup } from './group-hydration';
import { profileRecords, RecordsChanged } from './profile-records';
import { backupWorkspace } from './workspace';

/** A finished backup: its file lies in the cache until `cleanup`. */
export type PreparedBackup = {
  readonly uri: string;
  /** The chats from which files are missing, as the device can't give them: their names, and how many files. */
  readonly missing: ReadonlyMap<string, number>;
  cleanup(): Promise<void>;
};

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
  const lostInGroups = await hydrateGroupsForBackup(identity, { signal, progress: between(0, GROUPS) });
  // With those of the groups, which may have come only now.
  await assertFilesFit(identity);
  for (let attempt = 1; ; attempt++) {
    throwIfAborted(signal, CANCELLED);
    const workspace = backupWorkspace();
    try {
      let lostByContacts: readonly string[] = [];
      const lost = (contacts: readonly string[]) => {
        lostByContacts = contacts;
      };
      const { uri, key, hash } = await createSocialBackup(
        before => profileRecords(profile, before, { progress: between(GROUPS, WRITTEN), lost }),
        password,
        backupCrypto,
        workspace,
        signal,
      );
      const read = await archiveHash(uri, key, backupCrypto, { signal, progress: between(WRITTEN, 1) });
      if (read !== hash) throw new Error('Не удалось проверить сохранённый файл.');
      await assertSecureBackupReady(identity);
      const missing = countOfEach([...(await namesOf(lostByContacts)), ...lostInGroups]);
      profile.check();
      return { uri, missing, cleanup: workspace.cleanup };
    } catch (failure) {
      await workspace.cleanup();
      if (!(failure instanceof RecordsChanged) || attempt === MOST_ATTEMPTS) throw failure;
    }
  }
}

async function namesOf(contacts: readonly string[]): Promise<string[]> {
  if (!contacts.length) return [];
  const names = new Map((await listContacts()).map(({ publicKey, name }) => [publicKey, name]));
  return contacts.map(contact => names.get(contact) ?? t('Контакт'));
}

function countOfEach(names: readonly string[]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const name of names) counts.set(name, (counts.get(name) ?? 0) + 1);
  return counts;
}
