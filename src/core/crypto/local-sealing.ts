import type { RandomSource } from '@/platform/random';
import { secretBox } from '@/platform/secret-box';
import { decodeUtf8, encodeUtf8Briefly, hex, unhex } from './codecs';
import type { Identity } from './identity';

/** Seals a JSON value under the history key, as the text of `{nonce, ciphertext}`: the form of nearly all stored records. */
export function encryptLocal(value: unknown, identity: Identity, random: RandomSource): string {
  const text = JSON.stringify(value);
  // `undefined` and functions have no JSON text. Sealed as an empty one they could never be read again.
  if (text === undefined) throw new Error('Неверный формат данных.');
  return encryptLocalSerialized(text, identity, random);
}

/** `encryptLocal` for a value that is JSON text already. */
export function encryptLocalSerialized(text: string, identity: Identity, random: RandomSource): string {
  const nonce = random(24);
  const ciphertext = secretBox(unhex(identity.historyKey), nonce).encrypt(encodeUtf8Briefly(text));
  return `{"nonce":"${hex(nonce)}","ciphertext":"${hex(ciphertext)}"}`;
}

/** The value as it was sealed. Its shape is the caller's to check. */
export function decryptLocal(text: string, identity: Identity): unknown {
  return JSON.parse(decryptLocalSerialized(text, identity));
}

/** `decryptLocal` for whoever wants the JSON text. */
export function decryptLocalSerialized(text: string, identity: Identity): string {
  const box = JSON.parse(text);
  const ciphertext = unhex(box?.ciphertext);
  const nonce = unhex(box?.nonce);
  const historyKey = unhex(identity.historyKey);
  let clear: Uint8Array;
  try {
    clear = secretBox(historyKey, nonce).decrypt(ciphertext);
  } catch {
    throw new Error('Не удалось прочитать локальную историю.');
  }
  return decodeUtf8(clear);
}
