import { throwIfAborted } from '@/basics/abort';
import { hex } from '@/core/crypto/codecs';
import {
  type ArchiveKey,
  type BackupRecord,
  derive,
  encodeRecord,
  LENGTH_BYTES,
  MOST_RECORDS,
  makeHeader,
  nextHash,
  parameters,
  socialBackupLimit,
  tooLarge,
  uint32,
} from './archive-format';
import { CANCELLED } from './archive-reader';
import type { BackupCryptoProvider } from './backup-crypto';
import { Inspector } from './inspector';
import type { BackupWorkspace } from './workspace';

/**
 * Writes an archive into the workspace. Each record is held to the rules of a restore before it is sealed: what this gives
 * can be restored. `records` may ask what those before have said. Gives the file, what opens it, and the hash of all that is
 * in it.
 */
export async function createSocialBackup(
  records: (before: Pick<Inspector, 'told'>) => AsyncIterable<BackupRecord>,
  password: string,
  provider: BackupCryptoProvider,
  workspace: BackupWorkspace,
  signal?: AbortSignal,
): Promise<{ uri: string; key: ArchiveKey; hash: string }> {
  const header = makeHeader(provider);
  const key = await derive(password, header, provider);
  const inspector = new Inspector(provider);
  await workspace.write(header);
  let size = header.length;
  let index = 0;
  let chain: Uint8Array = new Uint8Array(32);

  const append = async (plain: Uint8Array) => {
    throwIfAborted(signal, CANCELLED);
    const sealed = await key.key.seal(plain, ...parameters(key, index));
    size += LENGTH_BYTES + sealed.length;
    if (size > socialBackupLimit || index > MOST_RECORDS) throw tooLarge();
    await workspace.write(uint32(sealed.length));
    await workspace.write(sealed);
    index++;
    return sealed;
  };
  for await (const record of records(inspector)) {
    if (index >= MOST_RECORDS) throw tooLarge();
    await inspector.add(record);
    for (const plain of encodeRecord(record)) chain = await nextHash(chain, await append(plain), provider);
  }
  await inspector.finish();
  const hash = hex(chain);
  for (const plain of encodeRecord({ store: 'end', key: '', value: JSON.stringify({ count: index, hash }) })) {
    await append(plain);
  }
  const made = new Date().toISOString().replace(/[:.]/g, '-');
  return { uri: await workspace.finish(`roda-full-backup-${made}.roda`), key, hash };
}
