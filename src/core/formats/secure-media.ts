import { isExactRecord, isIdentifier, isIntegerWithin, isTextWithin } from '@/basics/record-checks';
import { decodeBase64, decodeUtf8, encodeMediaBase64, encodeUtf8, hex, unhex } from '@/core/crypto/codecs';
import { isSoundBox, type SealedBox } from '@/core/crypto/sealed-packets';
import type { RandomSource } from '@/platform/random';
import { secretBox } from '@/platform/secret-box';
import { FILE_PART_BYTES, ORDINARY_VIDEO_MAX_BYTES, partCount } from './attachment-limits';

export const SECURE_MEDIA_PART_BYTES = FILE_PART_BYTES;
export const SECURE_MEDIA_MAX_BYTES = ORDINARY_VIDEO_MAX_BYTES;

/** A file of a secure chat. Its parts are sealed once, under a key that travels inside the message: this record. */
export type SecureMedia = {
  v: 3;
  id: string;
  room: string;
  senderDevice: string;
  /** The size of the clear file. */
  bytes: number;
  parts: number;
  /** SHA-256 of the clear file. */
  digest: string;
  key: string;
};

/** Does the sealing elsewhere than on the script thread, in exactly the same form. */
export type MediaCipher = {
  seal(value: unknown, keyHex: string): Promise<SealedBox>;
  open(box: SealedBox, keyHex: string): Promise<unknown>;
};

const LONGEST_CIPHERTEXT = 840_000;

function refused(): Error {
  return new Error('Не удалось проверить защищённый медиафайл.');
}

export function parseSecureMedia(value: unknown): SecureMedia {
  if (
    !isExactRecord(value, ['v', 'id', 'room', 'senderDevice', 'bytes', 'parts', 'digest', 'key']) ||
    value.v !== 3 ||
    !isIdentifier(value.id, 32) ||
    !isIdentifier(value.room, 64) ||
    !isIdentifier(value.senderDevice, 32) ||
    !isIntegerWithin(value.bytes, 0, SECURE_MEDIA_MAX_BYTES) ||
    value.parts !== partCount(value.bytes) ||
    !isIdentifier(value.digest, 64) ||
    !isIdentifier(value.key, 64)
  ) {
    throw refused();
  }
  const { id, room, senderDevice, bytes, digest, key } = value;
  return { v: 3, id, room, senderDevice, bytes, parts: partCount(bytes), digest, key };
}

/** Describes a file that is about to be sealed, under a fresh key. */
export function createSecureMedia(
  fields: Pick<SecureMedia, 'id' | 'room' | 'senderDevice' | 'bytes' | 'digest'>,
  random: RandomSource,
): SecureMedia {
  return parseSecureMedia({ ...fields, v: 3, parts: partCount(fields.bytes), key: hex(random(32)) });
}

export async function sealSecureMediaPart(
  media: SecureMedia,
  index: number,
  bytes: Uint8Array,
  random: RandomSource,
  cipher?: MediaCipher,
): Promise<SealedBox> {
  const { key, ...file } = parseSecureMedia(media);
  if (bytes.length !== sizeOfPart(file, index)) throw refused();
  const clear = [...headOfPart(file, index), encodeMediaBase64(bytes)];
  if (cipher) return parseSealedPart(await cipher.seal(clear, key));
  const nonce = random(24);
  const ciphertext = secretBox(unhex(key), nonce).encrypt(encodeUtf8(JSON.stringify(clear)));
  return { nonce: hex(nonce), ciphertext: hex(ciphertext) };
}

/** The clear bytes of part `index`. Failures of a `cipher` pass through as it reports them. */
export async function openSecureMediaPart(
  media: SecureMedia,
  index: number,
  box: unknown,
  cipher?: MediaCipher,
): Promise<Uint8Array> {
  const { key, ...file } = parseSecureMedia(media);
  const size = sizeOfPart(file, index);
  const sealed = parseSealedPart(box);
  const clear = cipher ? await cipher.open(sealed, key) : openBox(sealed, key);
  const head = headOfPart(file, index);
  if (!Array.isArray(clear) || clear.length !== head.length + 1 || head.some((each, at) => clear[at] !== each)) {
    throw refused();
  }
  const base64: unknown = clear[head.length];
  if (!isTextWithin(base64, 4 * Math.ceil(size / 3), 4 * Math.ceil(size / 3))) throw refused();
  let bytes: Uint8Array;
  try {
    bytes = decodeBase64(base64);
  } catch {
    throw refused();
  }
  if (bytes.length !== size) throw refused();
  return bytes;
}

/** Succeeds when the joined parts are the file that was described. */
export async function verifySecureMedia(
  media: SecureMedia,
  bytes: Uint8Array,
  digest: (bytes: Uint8Array) => Promise<string>,
): Promise<void> {
  if (bytes.length !== media.bytes || (await digest(bytes)) !== media.digest) throw refused();
}

type DescribedFile = Omit<SecureMedia, 'key'>;

function sizeOfPart({ bytes, parts }: DescribedFile, index: number): number {
  if (!isIntegerWithin(index, 0, parts - 1)) throw refused();
  return Math.min(SECURE_MEDIA_PART_BYTES, bytes - index * SECURE_MEDIA_PART_BYTES);
}

/** Binds the sealed bytes to their place: a part moved to another file or index doesn't open. */
function headOfPart({ v, room, id, senderDevice, parts }: DescribedFile, index: number): (string | number)[] {
  return [v, room, id, senderDevice, index, parts];
}

function parseSealedPart(box: unknown): SealedBox {
  if (!isSoundBox(box, LONGEST_CIPHERTEXT)) throw refused();
  return { nonce: box.nonce, ciphertext: box.ciphertext };
}

function openBox({ nonce, ciphertext }: SealedBox, key: string): unknown {
  let clear: Uint8Array;
  try {
    clear = secretBox(unhex(key), unhex(nonce)).decrypt(unhex(ciphertext));
  } catch {
    throw refused();
  }
  try {
    return JSON.parse(decodeUtf8(clear));
  } finally {
    clear.fill(0);
  }
}
