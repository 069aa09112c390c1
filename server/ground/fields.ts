import {
  areDistinct,
  isHex,
  isIdentifier,
  isIntegerWithin,
  isRecord,
  isTextWithin,
  type UnknownRecord,
} from '@/basics/record-checks';
import { plainName, shownName } from '@/core/formats/plain-name';
import { INVALID_REQUEST, Refusal } from './refusal';

/* Each reader gives the checked value of one member of a request, or refuses the request. */

export function invalid(): Refusal {
  return new Refusal(400, INVALID_REQUEST);
}

function checked<Value>(isValid: boolean, value: unknown): Value {
  if (!isValid) throw invalid();
  return value as Value;
}

/** The public key of a person. */
export const readKey = (value: unknown): string => checked(isIdentifier(value, 64), value);

/** The id of an envelope, a file, a code or a running client. */
export const readId = (value: unknown): string => checked(isIdentifier(value, 32), value);

export const readHex = (value: unknown, length: number): string => checked(isHex(value, length), value);

export const readText = (value: unknown, shortest: number, longest: number): string =>
  checked(isTextWithin(value, shortest, longest), value);

export const readInteger = (value: unknown, lowest: number, highest?: number): number =>
  checked(isIntegerWithin(value, lowest, highest), value);

export const readFlag = (value: unknown): boolean => checked(typeof value === 'boolean', value);

export function readList<Item>(
  value: unknown,
  fewest: number,
  most: number,
  readItem: (item: unknown) => Item,
): Item[] {
  if (!Array.isArray(value) || value.length < fewest || value.length > most) throw invalid();
  return value.map(readItem);
}

export function readRecord(value: unknown): UnknownRecord {
  return checked(isRecord(value), value);
}

/** A name or title, as others get to see it. */
export function readName(value: unknown, longest: number): string {
  const name = shownName(readText(value, 1, longest));
  return checked(name !== '', name);
}

/** The data URL of a JPEG. One that a device refuses would cost it the whole record around it. */
export function readJpeg(value: unknown, longest: number): string {
  const picture = readText(value, 1, longest);
  if (!/^data:image\/jpeg;base64,[A-Za-z0-9+/]+={0,2}$/.test(picture)) throw invalid();
  return picture;
}

/** A whole number as a query carries it. */
export function readQueryInteger(text: string | null, highest: number): number {
  if (text === null || !/^\d{1,10}$/.test(text)) throw invalid();
  return readInteger(Number(text), 0, highest);
}

/** Whole numbers with commas between them, each one once. */
export function readQueryIntegers(text: string | null, highest: number, most: number): number[] {
  const numbers = (text ?? '').split(',').map(number => readQueryInteger(number, highest));
  if (numbers.length > most || !areDistinct(numbers)) throw invalid();
  return numbers;
}

/**
 * The name under which a person appears in the contact lists of others. Those hold 40 UTF-16 units, while a person may
 * choose 40 characters: a name full of emoji is cut, since one name that doesn't fit would stop the reader's whole list.
 */
export function readContactName(value: unknown): string {
  const name = readText(value, 1, 200).trim();
  const shown = cutContactName(name);
  if (shown === '' || plainName(name) !== name || /[\u0000-\u001f\u007f]/.test(name)) throw invalid();
  return shown;
}

/** The empty text when nobody could see what fits. */
export function cutContactName(name: string): string {
  let fitting = '';
  for (const character of name) {
    if (fitting.length + character.length > 40) break;
    fitting += character;
  }
  return plainName(fitting);
}

/** A sealed box as bytes: stored, it takes half the room of its hex text. */
export type BoxBytes = { readonly nonce: Buffer; readonly ciphertext: Buffer };

export function readBox(box: UnknownRecord, longestCiphertext: number): BoxBytes {
  const nonce = readHex(box.nonce, 48);
  const { ciphertext } = box;
  if (!isTextWithin(ciphertext, 32, longestCiphertext) || ciphertext.length % 2 !== 0) throw invalid();
  return { nonce: Buffer.from(nonce, 'hex'), ciphertext: hexBytes(ciphertext) };
}

function hexBytes(text: string): Buffer {
  if (/[^0-9a-f]/.test(text)) throw invalid();
  return Buffer.from(text, 'hex');
}
