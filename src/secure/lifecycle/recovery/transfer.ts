/*
 * Copies the file of an opened item into a local archive, part by part, and compares its digest
 * with the one in the descriptor before the archive is finished. `transfer` keeps the order of
 * prepare, parts, digest, finish and acknowledge, and the token from the first step names the copy
 * in the later ones. `joinParts` walks the part numbers upwards and gets each part through a
 * callback, so its loop doesn't depend on where parts come from.
 */
import { digestFile } from '@/core/crypto/codecs';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import type { ArchivedPart, LegacyRecoveryArchive } from '@/secure/protocol/journals/legacy-archive';
import type { LegacyArchiveDescriptor, LegacyArchiveManifest } from '@/secure/protocol/journals/legacy-archive-records';
import type { ProfileRecords } from '@/secure/protocol/journals/profile-records';
import type { LegacyRecoveryNetwork } from './network';
import { demandWhole } from './open-kept';
import { readPart } from './read-part';

export type FinishedTransfer = { readonly token: string; readonly manifest: LegacyArchiveManifest };

/** Moves an opened item with its file into the archive. The server hears of it once the copy is whole. */
export async function transfer(
  archive: LegacyRecoveryArchive,
  network: LegacyRecoveryNetwork,
  records: ProfileRecords,
  descriptor: LegacyArchiveDescriptor,
  signal: AbortSignal | undefined,
): Promise<FinishedTransfer> {
  const { owner, source, meta } = descriptor;
  await records.check();
  const token = await archive.prepare(owner, descriptor);
  // A part that the archive already holds under this token isn't fetched again. The abort is
  // looked for before each part, so stopping leaves the parts stored until then in place.
  const { digest } = await joinParts(descriptor, records, async index => {
    if (signal?.aborted) throw new Error('Перенос приостановлен. Сохранённые фрагменты остаются на устройстве.');
    const stored = await archive.part(owner, token, index);
    if (stored) return stored;
    const part = await network.part(owner, source, index, signal);
    // Only what is sound is stored: a part never changes.
    readPart(descriptor, part, index, records.own);
    await archive.putPart(owner, token, index, part);
    return part;
  });
  // An item without a file passes here, as both sides are undefined; `finish` then gets no digest.
  if (digest !== meta?.digest) {
    throw new Error('Контрольная сумма старого файла не совпадает. Исходная очередь сохранена.');
  }
  await archive.finish(owner, token, digest);
  const manifest = await archive.acknowledge(owner, token, received => network.ack(owner, received));
  return { token, manifest };
}

/** The file of an item with its digest; nothing when it has none. */
export async function joinParts(
  descriptor: LegacyArchiveDescriptor,
  records: ProfileRecords,
  partAt: (index: number) => Promise<ArchivedPart | undefined>,
): Promise<{ bytes?: Uint8Array; digest?: string }> {
  const { meta, parts } = descriptor;
  if (!meta) return {};
  const bytes = new Uint8Array(meta.bytes);
  for (let index = 0; index < parts; index++) {
    const part = await partAt(index);
    demandWhole(part !== undefined);
    await records.check();
    // A part fresh from the network is read a second time here, as the callback gives it back
    // still unread. Its place follows from its number: part 2 starts at twice FILE_PART_BYTES.
    // `set` throws if a part would run past `meta.bytes`.
    bytes.set(readPart(descriptor, part, index, records.own), index * FILE_PART_BYTES);
  }
  return { bytes, digest: await digestFile(bytes) };
}
