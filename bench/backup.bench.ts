import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { parameters, uint32 } from '@/account/backup/archive-format';
import { archiveHash } from '@/account/backup/archive-reader';
import { createSocialBackup } from '@/account/backup/archive-writer';
import { backupCrypto } from '@/account/backup/backup-crypto';
import { fillPhone } from '@/account/backup/full-profile.fixture';
import { profileRecords } from '@/account/backup/profile-records';
import { backupWorkspace } from '@/account/backup/workspace';
import { encodeUtf8 } from '@/core/crypto/codecs';
import { device } from '@/core/crypto/profile/device.fixture';
import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import { encryptLocalAsync } from '@/core/storage/media/native-sealing';
import { files } from '@/platform/files.memory';
import { compare, judge } from './compare';

const PASSWORD = 'three quiet words';
/** One piece of the file on its way to the disk, and the records before it. */
const MOST_HELD = 20 * 2 ** 20;

setFlagsFromString('--expose-gc');
const collectGarbage: () => void = runInNewContext('gc');

// Stretching the password takes as long in both, and says nothing of either.
const key = backupCrypto.deriveKey(PASSWORD, new Uint8Array(16));
const provider = { ...backupCrypto, deriveKey: () => key };

/** With what proves afterwards that the file is whole. */
async function makeBackup(): Promise<void> {
  const workspace = backupWorkspace();
  const unwatched = { progress() {}, lost() {} };
  const { uri, key, hash } = await createSocialBackup(
    before => profileRecords(leaseProfile(), before, unwatched),
    PASSWORD,
    provider,
    workspace,
  );
  if ((await archiveHash(uri, key, provider, {})) !== hash) throw new Error('The file is damaged');
  await workspace.cleanup();
}

/** Reads, seals, writes and reads again, and looks at nothing. */
async function copyBytes(): Promise<void> {
  const workspace = backupWorkspace();
  const cipher = await key;
  const archive = { header: new Uint8Array(32), key: cipher };
  const lengths: number[] = [];
  for (const blob of await attachmentBlobs.keys()) {
    const text = (await attachmentBlobs.get(blob))!;
    const sealed = await cipher.seal(
      encodeUtf8(await encryptLocalAsync(JSON.parse(text), identity)),
      ...parameters(archive, lengths.length),
    );
    lengths.push(sealed.length);
    await workspace.write(uint32(sealed.length));
    await workspace.write(sealed);
  }
  const uri = await workspace.finish('copy');
  let at = 0;
  for (const [index, length] of lengths.entries()) {
    await cipher.open(await files.read(uri, at + 4, length), ...parameters(archive, index));
    at += length + 4;
  }
  await workspace.cleanup();
}

/** The most memory that a backup of so many files takes, without what the in-memory device has stored. */
async function mostHeld(photos: number): Promise<number> {
  await fillPhone({ photos, photoBytes: 4 * FILE_PART_BYTES });
  let most = 0;
  const look = () => {
    collectGarbage();
    collectGarbage();
    const { heapUsed, external } = process.memoryUsage();
    let stored = 0;
    for (const text of device.blobs.values()) stored += text?.length ?? 0;
    for (const { content } of files.held.values()) stored += content.length;
    most = Math.max(most, heapUsed + external - stored);
  };
  const write = files.beforeWrite;
  // To put the pieces together, the in-memory device alone holds them all.
  files.beforeWrite = uri => uri.endsWith('.part') && look();
  look();
  const before = most;
  await makeBackup();
  files.beforeWrite = write!;
  return most - before;
}

const identity = await fillPhone({ photos: 8, photoBytes: 4 * FILE_PART_BYTES });
await compare('a backup against copying the same bytes', {
  wanted: 1 / 1.5,
  baseline: copyBytes,
  candidate: makeBackup,
});

judge('the memory that 40 MB of files take on their way into a backup (bytes)', 1, [[MOST_HELD, await mostHeld(40)]]);
