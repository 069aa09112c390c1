import { isIntegerWithin, isOneOf, isRecord, isTextWithin } from '@/basics/record-checks';
import { decodeUtf8, encodeUtf8, hex, unhexInto } from '@/core/crypto/codecs';
import type { AesKey } from '@/platform/aes-gcm';
import type { BackupCryptoProvider } from './backup-crypto';

/**
 * The file of a whole profile: 32 bytes of header, then the records, each with its length before it and sealed by itself.
 * Its place in the file is sealed along, so none can be dropped, moved or added. All numbers are big-endian.
 */
const STORES = ['profile', 'preference', 'value', 'social', 'attachment', 'voice', 'end'] as const;
type Store = (typeof STORES)[number];

export type BackupRecord = {
  store: Exclude<Store, 'end'>;
  /** Under which the value is stored on a device. */
  key: string;
  value: string;
  /** What was sealed in `value`, from whoever has just done so. */
  clear?: unknown;
};

/** A record, or a piece of one that is too long for one. */
export type RecordPiece = { store: Store; key: string; encoding: 'box' | 'text'; more?: true; body: Uint8Array };

export type ArchiveKey = { readonly header: Uint8Array; readonly key: AesKey };

export const socialBackupLimit = 100 * 2 ** 20;
export const backupRecordLimit = 8 * 2 ** 20;
export const MOST_RECORDS = 25_000;

export const HEADER_BYTES = 32;
export const LENGTH_BYTES = 4;
const TAG_BYTES = 16;
export const SMALLEST_ARCHIVE = HEADER_BYTES + LENGTH_BYTES + TAG_BYTES;
const LONGEST_HEAD = 2048;
export const SHORTEST_SEALED = LENGTH_BYTES + 2 + TAG_BYTES;
export const LONGEST_SEALED = LENGTH_BYTES + LONGEST_HEAD + backupRecordLimit + TAG_BYTES;
/** Longer values go in several records. */
const PIECE_BYTES = 4 * 2 ** 20;

const MAGIC = Uint8Array.from([...encodeUtf8('RODA2\r\n'), 0]);
const SALT_AT = MAGIC.length;
const NONCE_AT = SALT_AT + 16;
const NONCE_BYTES = 24;
const BOX_START = '{"nonce":"';
const BOX_MIDDLE = '","ciphertext":"';
const BOX_END = '"}';

export const archiveDamaged = () => new Error('Файл резервной копии повреждён или неполон. Данные не изменены.');

/** What begins with these four letters is a whole archive, of this form or a later one. */
export function isArchive(start: Uint8Array): boolean {
  return MAGIC.subarray(0, 4).every((byte, at) => start[at] === byte);
}

export function makeHeader({ random }: BackupCryptoProvider): Uint8Array {
  const header = new Uint8Array(HEADER_BYTES);
  header.set(MAGIC);
  header.set(random(HEADER_BYTES - SALT_AT), SALT_AT);
  return header;
}

export function checkHeader(header: Uint8Array): void {
  if (!MAGIC.every((byte, at) => header[at] === byte)) {
    throw new Error('Формат полной резервной копии не поддерживается.');
  }
}

export async function derive(
  password: string,
  header: Uint8Array,
  provider: BackupCryptoProvider,
): Promise<ArchiveKey> {
  if (!isTextWithin(password, 10, 1024)) throw new Error('Пароль должен содержать от 10 до 1024 символов.');
  return { header, key: await provider.deriveKey(password, header.slice(SALT_AT, NONCE_AT)) };
}

/** The nonce of record `index`, and what is sealed along with it. */
export function parameters({ header }: ArchiveKey, index: number): [nonce: Uint8Array, context: Uint8Array] {
  const at = uint32(index);
  return [joined(header.subarray(NONCE_AT), at), joined(header, at)];
}

/** Goes through all sealed records: the last one names it, and so all others. */
export async function nextHash(
  chain: Uint8Array,
  sealed: Uint8Array,
  { digest }: BackupCryptoProvider,
): Promise<Uint8Array> {
  return digest(joined(chain, await digest(sealed)));
}

/** A record as it is sealed, in one piece or, when it is long, in several. */
export function* encodeRecord({ store, key, value }: BackupRecord | { store: 'end'; key: ''; value: string }) {
  const encoding = store === 'social' || store === 'attachment' || store === 'voice' ? 'box' : 'text';
  const body = encoding === 'box' ? bytesOfBox(value) : encodeUtf8(value);
  if (store !== 'value') {
    if (body.length > backupRecordLimit) throw tooLarge();
    yield encodePiece({ store, key, encoding, body });
    return;
  }
  let at = 0;
  do {
    const end = at + PIECE_BYTES;
    yield encodePiece({ store, key, encoding, ...(end < body.length && { more: true }), body: body.subarray(at, end) });
    at = end;
  } while (at < body.length);
}

function encodePiece({ body, ...head }: RecordPiece): Uint8Array {
  const names = encodeUtf8(JSON.stringify(head));
  if (names.length > LONGEST_HEAD) throw tooLarge();
  return joined(uint32(names.length), names, body);
}

export function decodeRecord(plain: Uint8Array): RecordPiece {
  const length = plain.length < LENGTH_BYTES + 2 ? 0 : readUint32(plain);
  const start = LENGTH_BYTES + length;
  if (!isIntegerWithin(length, 2, LONGEST_HEAD) || start > plain.length) throw archiveDamaged();
  const head: unknown = JSON.parse(decodeUtf8(plain.subarray(LENGTH_BYTES, start)));
  if (!isRecord(head) || !isTextWithin(head.key, 0, 512) || !isOneOf(head.store, STORES)) throw archiveDamaged();
  const { store, key, encoding, more } = head;
  const isBox = store === 'social' || store === 'attachment' || store === 'voice';
  const body = plain.subarray(start);
  const expected = isBox ? 'box' : 'text';
  if (encoding !== expected || (isBox && body.length < NONCE_BYTES + TAG_BYTES)) throw archiveDamaged();
  if (more !== undefined && (more !== true || store !== 'value')) throw archiveDamaged();
  return { store, key, encoding: expected, ...(more && { more }), body };
}

export function bodyValue({ encoding }: RecordPiece, body: Uint8Array): string {
  if (encoding === 'text') return decodeUtf8(body);
  return BOX_START + hex(body.subarray(0, NONCE_BYTES)) + BOX_MIDDLE + hex(body.subarray(NONCE_BYTES)) + BOX_END;
}

function bytesOfBox(text: string): Uint8Array {
  const [nonce, ciphertext] = partsOfBox(text);
  if (nonce.length !== 2 * NONCE_BYTES || !ciphertext) throw archiveDamaged();
  const bytes = new Uint8Array(NONCE_BYTES + ciphertext.length / 2);
  try {
    unhexInto(nonce, bytes);
    unhexInto(ciphertext, bytes, NONCE_BYTES);
  } catch {
    throw archiveDamaged();
  }
  return bytes;
}

/** Nearly all boxes are written in the same way. To parse one would take as long as to seal it. */
function partsOfBox(text: string): [nonce: string, ciphertext: string] {
  const nonceEnd = BOX_START.length + 2 * NONCE_BYTES;
  const start = nonceEnd + BOX_MIDDLE.length;
  if (text.startsWith(BOX_START) && text.startsWith(BOX_MIDDLE, nonceEnd) && text.endsWith(BOX_END)) {
    return [text.slice(BOX_START.length, nonceEnd), text.slice(start, -BOX_END.length)];
  }
  const box: unknown = JSON.parse(text);
  const isBox = isRecord(box) && typeof box.nonce === 'string' && typeof box.ciphertext === 'string';
  return isBox ? [box.nonce as string, box.ciphertext as string] : ['', ''];
}

export function tooLarge(): Error {
  return new Error(
    'Полная копия превышает 100 МиБ или допустимый размер одной записи. Ничего не пропущено: копия не создана.',
  );
}

export function uint32(value: number): Uint8Array {
  return Uint8Array.from([value >>> 24, value >>> 16, value >>> 8, value]);
}

export function readUint32(bytes: Uint8Array): number {
  return new DataView(bytes.buffer, bytes.byteOffset, bytes.length).getUint32(0);
}

export function joined(...parts: readonly Uint8Array[]): Uint8Array {
  const bytes = new Uint8Array(parts.reduce((length, part) => length + part.length, 0));
  let at = 0;
  for (const part of parts) {
    bytes.set(part, at);
    at += part.length;
  }
  return bytes;
}
