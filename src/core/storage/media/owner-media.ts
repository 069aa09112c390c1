import { isIdentifier } from '@/basics/record-checks';
import { secureArchiveBlobPrefixes } from '@/core/crypto/archive/archive-keys';
import { localContentLayoutKey } from '@/core/storage/history/history-envelope';
import { nativeBlobAdapter } from './blob-store';

/** Erases everything that the blob stores hold of a deleted profile. It can be repeated after an interruption. */
export async function clearLocalMediaOwner(owner: string): Promise<void> {
  if (!isIdentifier(owner, 64)) throw new Error('Неверный профиль.');
  const attachments = nativeBlobAdapter('attachment');
  const prefixes = [`file:${owner}:`, `group-file:${owner}:`, ...secureArchiveBlobPrefixes(owner)];
  for (const prefix of [...prefixes, localContentLayoutKey(owner)]) await attachments.removePrefix(prefix);
  const voices = nativeBlobAdapter('voice');
  await voices.removePrefix(`${owner}:`);
  await voices.removePrefix(`roda.history.v1:${owner}:`);
}
