import { isRecord } from '@/basics/record-checks';
import { decryptLocal } from '@/core/crypto/local-sealing';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import type { BackupMedia } from '@/core/crypto/profile/profile-restore';
import { SETTINGS_KEY } from '@/core/crypto/profile/stored-keys';
import { serverOrigin } from '@/net/api/access/server-access';
import { files } from '@/platform/files';
import { archiveDamaged, isArchive, socialBackupLimit } from './archive-format';
import {
  type ArchiveCredentials,
  archiveCredentials,
  archiveRecords,
  type BackupWatch,
  verifySocialBackup,
} from './archive-reader';
import { backupCrypto } from './backup-crypto';
import type { BackupSummary } from './inspector';
import { backupLimit, decryptBackup } from './older-backup';

/** A backup that was read to its end. Nothing has changed on the device. */
export type InspectedBackup = { readonly kind: 'full' | 'legacy'; readonly data: BackupSummary };

export async function inspectBackupFile(uri: string, password: string, watch?: BackupWatch): Promise<InspectedBackup> {
  const size = (await files.info(uri))?.size ?? 0;
  if (size > socialBackupLimit) throw new Error('Выберите файл копии размером до 100 МиБ.');
  if (isArchive(await files.read(uri, 0, 8))) {
    return { kind: 'full', data: await verifySocialBackup(uri, password, backupCrypto, watch) };
  }
  if (size > backupLimit) throw new Error('Старая копия не должна превышать 8 МБ.');
  return { kind: 'legacy', data: await decryptBackup(await files.readText(uri), password, backupCrypto) };
}

/** How far a restore can be cancelled: behind it the device changes. */
export const STAGED = 0.5;

/**
 * Makes the profile of a backup that of this device, which must have none. All of it comes, or nothing: what breaks off is
 * taken back or finished by the next start.
 */
export async function restoreBackupFile({ kind, data }: InspectedBackup, watch: BackupWatch = {}): Promise<void> {
  const { identity, values } = data.copy;
  const held = new Map(values);
  const open = (name: string) => {
    const text = held.get(`roda.${name}.v1:${identity.publicKey}`);
    const record = text === undefined ? undefined : decryptLocal(text, identity);
    return isRecord(record) ? record : {};
  };
  const account = open('account');
  const url = open('server-access').url ?? account.url;
  if (typeof url !== 'string') throw new Error('В копии нет адреса сервера. Данные не изменены.');
  const settings = values.filter(([key]) => key === SETTINGS_KEY);
  await nativeProfile.restoreBackup(
    identity,
    typeof account.login === 'string' ? account.login : '',
    serverOrigin(url),
    // The settings come last: with them the profile has a name.
    [...values.filter(([key]) => key !== SETTINGS_KEY), ...data.preferences, ...settings],
    kind === 'full' ? storedRecords(archiveCredentials(data), watch) : nothing(),
    share => watch.progress?.(STAGED + (1 - STAGED) * share),
  );
  nativeProfile.changed();
}

/** What isn't in the summary. It fails unless the file is still the one that was inspected. */
async function* storedRecords(
  archive: ArchiveCredentials,
  { signal, progress }: BackupWatch,
): AsyncGenerator<BackupMedia> {
  const read = (share: number) => progress?.(STAGED * share);
  const pass = archiveRecords(archive.uri, archive, backupCrypto, { signal, progress: read });
  let step = await pass.next();
  for (; !step.done; step = await pass.next()) {
    const { store, key, value } = step.value;
    if (store === 'attachment' || store === 'voice') yield { key, value };
    else if (store === 'value' || store === 'social') yield { key, value, isRecord: true };
  }
  if (step.value !== archive.hash) throw archiveDamaged();
  read(1);
}

async function* nothing(): AsyncGenerator<BackupMedia> {}
