import { throwIfAborted } from '@/basics/abort';
import { isExactRecord } from '@/basics/record-checks';
import { decodeUtf8, hex } from '@/core/crypto/codecs';
import { files } from '@/platform/files';
import {
  type ArchiveKey,
  archiveDamaged,
  type BackupRecord,
  bodyValue,
  checkHeader,
  decodeRecord,
  derive,
  HEADER_BYTES,
  joined,
  LENGTH_BYTES,
  LONGEST_SEALED,
  MOST_RECORDS,
  nextHash,
  parameters,
  type RecordPiece,
  readUint32,
  SHORTEST_SEALED,
  SMALLEST_ARCHIVE,
  socialBackupLimit,
} from './archive-format';
import type { BackupCryptoProvider } from './backup-crypto';
import { type BackupSummary, Inspector } from './inspector';

/** How far some work is, from 0 to 1, and what stops it. */
export type BackupWatch = { readonly signal?: AbortSignal | undefined; progress?(share: number): void };

/** What opens an archive that was opened before. `hash` names all that was in it then. */
export type ArchiveCredentials = ArchiveKey & { readonly uri: string; readonly hash: string };

export const CANCELLED = 'Операция отменена.';

const opened = new WeakMap<BackupSummary, ArchiveCredentials>();

/** Reads an archive to its end. What it gives may be used, and nothing has changed on the device. */
export async function verifySocialBackup(
  uri: string,
  password: string,
  provider: BackupCryptoProvider,
  watch: BackupWatch = {},
): Promise<BackupSummary> {
  const size = (await files.info(uri))?.size ?? 0;
  if (size < SMALLEST_ARCHIVE || size > socialBackupLimit) {
    throw new Error('Выберите полную копию «RUVI» размером до 100 МиБ.');
  }
  const header = await files.read(uri, 0, HEADER_BYTES);
  checkHeader(header);
  const key = await derive(password, header, provider);
  const inspector = new Inspector(provider);
  const pass = archiveRecords(uri, key, provider, watch);
  let step = await pass.next();
  for (; !step.done; step = await pass.next()) await inspector.add(step.value);
  const summary = await inspector.finish();
  opened.set(summary, { ...key, uri, hash: step.value });
  return summary;
}

/** Only for what `verifySocialBackup` gave. */
export function archiveCredentials(summary: BackupSummary): ArchiveCredentials {
  const credentials = opened.get(summary);
  if (!credentials) throw archiveDamaged();
  return credentials;
}

/** Reads an archive to its end, and gives the hash of all that is in it. */
export async function archiveHash(
  uri: string,
  archive: ArchiveKey,
  provider: BackupCryptoProvider,
  watch: BackupWatch,
): Promise<string> {
  const pass = archivePieces(uri, archive, provider, watch);
  let step = await pass.next();
  while (!step.done) step = await pass.next();
  return step.value;
}

/**
 * All records of an archive, one after the other. Only who has come to the end knows that the file is whole: then it gives
 * the hash of all that was in it.
 */
export async function* archiveRecords(
  uri: string,
  archive: ArchiveKey,
  provider: BackupCryptoProvider,
  watch: BackupWatch = {},
): AsyncGenerator<BackupRecord, string, undefined> {
  const pass = archivePieces(uri, archive, provider, watch);
  let pieces: RecordPiece[] = [];
  let step = await pass.next();
  for (; !step.done; step = await pass.next()) {
    const piece = step.value;
    const [first = piece] = pieces;
    if (first.store !== piece.store || first.key !== piece.key) throw archiveDamaged();
    pieces.push(piece);
    if (piece.more) continue;
    const body = pieces.length > 1 ? joined(...pieces.map(part => part.body)) : piece.body;
    pieces = [];
    yield { store: piece.store, key: piece.key, value: bodyValue(piece, body) };
  }
  if (pieces.length) throw archiveDamaged();
  return step.value;
}

async function* archivePieces(
  uri: string,
  archive: ArchiveKey,
  provider: BackupCryptoProvider,
  { signal, progress }: BackupWatch,
): AsyncGenerator<RecordPiece & { store: BackupRecord['store'] }, string, undefined> {
  const size = (await files.info(uri))?.size ?? 0;
  const header = await files.read(uri, 0, HEADER_BYTES + LENGTH_BYTES);
  if (!archive.header.every((byte, at) => header[at] === byte)) throw archiveDamaged();
  let next = header.subarray(HEADER_BYTES);
  let at = HEADER_BYTES + LENGTH_BYTES;
  let chain: Uint8Array = new Uint8Array(32);
  for (let index = 0; index <= MOST_RECORDS; index++) {
    throwIfAborted(signal, CANCELLED);
    const length = next.length === LENGTH_BYTES ? readUint32(next) : 0;
    if (length < SHORTEST_SEALED || length > LONGEST_SEALED || at + length > size) throw archiveDamaged();
    // The length of the record behind it comes along.
    const bytes = await files.read(uri, at, length + LENGTH_BYTES);
    if (bytes.length < length) throw archiveDamaged();
    const sealed = bytes.subarray(0, length);
    next = bytes.subarray(length);
    at += length + LENGTH_BYTES;
    const piece = decodeRecord(await openRecord(archive, index, sealed));
    if (piece.store === 'end') {
      const hash = hex(chain);
      if (next.length || !isEnd(piece, index, hash)) throw archiveDamaged();
      return hash;
    }
    chain = await nextHash(chain, sealed, provider);
    progress?.(Math.min(1, at / size));
    yield { ...piece, store: piece.store };
  }
  throw archiveDamaged();
}

async function openRecord(archive: ArchiveKey, index: number, sealed: Uint8Array): Promise<Uint8Array> {
  try {
    // A piece of a larger buffer is more than some ciphers can take.
    return await archive.key.open(sealed.slice(), ...parameters(archive, index));
  } catch {
    throw new Error('Неверный пароль или файл повреждён. Данные не изменены.');
  }
}

function isEnd({ key, body }: RecordPiece, count: number, hash: string): boolean {
  const end: unknown = JSON.parse(decodeUtf8(body));
  return key === '' && isExactRecord(end, ['count', 'hash']) && end.count === count && end.hash === hash;
}
