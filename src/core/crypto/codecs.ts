import { encodeBase64 } from '@/basics/base64';
import { sha256 } from '@/platform/sha256';

const MALFORMED = 'Неверный формат данных.';
const LONG_HEX = 1024;
const INVALID = 255;

// The two ASCII digits of each byte as one number, low half first. Decoding an array of them as text is many times
// faster than joining texts.
const BYTE_DIGITS = Uint16Array.from({ length: 256 }, (_, byte) => {
  const text = byte.toString(16).padStart(2, '0');
  return text.charCodeAt(0) | (text.charCodeAt(1) << 8);
});
// Most texts are short, and making an array costs as much as filling it.
const SHORT = 1024;
const SHORT_DIGITS = new Uint16Array(SHORT);
const SHORT_UTF8 = new Uint8Array(3 * SHORT);
const HEX_VALUES = new Uint8Array(256).fill(INVALID);
for (let value = 0; value < 16; value++) HEX_VALUES[value.toString(16).charCodeAt(0)] = value;

const encoder = new TextEncoder();
// Without `ignoreBOM` a text that begins with U+FEFF would come back shorter than it went in.
const decoder = new TextDecoder('utf-8', { ignoreBOM: true });

/** Lower-case hex text. */
export function hex(bytes: Uint8Array): string {
  if (typeof bytes.toHex === 'function') return bytes.toHex();
  const { length } = bytes;
  const digits = length <= SHORT ? SHORT_DIGITS.subarray(0, length) : new Uint16Array(length);
  for (let index = 0; index < bytes.length; index++) digits[index] = BYTE_DIGITS[bytes[index]!]!;
  return decoder.decode(digits);
}

/** The bytes of a lower-case hex text. An empty text and upper-case letters are refused like any other malformed text. */
export function unhex(text: string): Uint8Array {
  if (typeof text !== 'string') throw new Error(MALFORMED);
  const bytes = new Uint8Array(text.length >> 1);
  unhexInto(text, bytes);
  return bytes;
}

/** Writes what `unhex` gives straight into `target`. After a failure nothing holds of what stands there. */
export function unhexInto(text: string, target: Uint8Array, at = 0): void {
  if (typeof text !== 'string' || text.length === 0 || text.length % 2 !== 0 || at + text.length / 2 > target.length) {
    throw new Error(MALFORMED);
  }
  if (typeof target.setFromHex === 'function') {
    // The engine's own reader takes capitals too.
    if (/[^0-9a-f]/.test(text)) throw new Error(MALFORMED);
    target.subarray(at).setFromHex(text);
  } else if (text.length < LONG_HEX) unhexShort(text, target, at);
  else unhexLong(text, target, at);
}

// Every value of a digit is below 16, so one look at all the bits seen tells whether there was anything else.

function unhexShort(text: string, target: Uint8Array, start: number): void {
  let seen = 0;
  for (let index = 0, at = start; index < text.length; index += 2, at++) {
    const high = text.charCodeAt(index);
    const low = text.charCodeAt(index + 1);
    const highValue = HEX_VALUES[high & 255]!;
    const lowValue = HEX_VALUES[low & 255]!;
    seen |= highValue | lowValue | (high & 0xff00) | (low & 0xff00);
    target[at] = (highValue << 4) | lowValue;
  }
  if (seen > 15) throw new Error(MALFORMED);
}

/** Takes all characters out of the text in one call, which costs more at first than it saves. */
function unhexLong(text: string, target: Uint8Array, start: number): void {
  const digits = encoder.encode(text);
  if (digits.length !== text.length) throw new Error(MALFORMED);
  let seen = 0;
  for (let index = 0, at = start; index < digits.length; index += 2, at++) {
    const highValue = HEX_VALUES[digits[index]!]!;
    const lowValue = HEX_VALUES[digits[index + 1]!]!;
    seen |= highValue | lowValue;
    target[at] = (highValue << 4) | lowValue;
  }
  if (seen > 15) throw new Error(MALFORMED);
}

export { encodeBase64 as encodeMediaBase64 };

/**
 * The bytes of a standard base64 text in the one form that `encodeMediaBase64` gives them: groups of four, padding
 * where it belongs, no white space, spare bits zero. Any other text fails.
 */
export function decodeBase64(text: string): Uint8Array {
  if (typeof Uint8Array.fromBase64 === 'function') return decodeAtOnce(text);
  let characters: string;
  try {
    characters = atob(text);
  } catch {
    throw new Error(MALFORMED);
  }
  const { length } = characters;
  const padding = paddingOf(text);
  // The engine's own reader takes other forms too. White space shows in the length, and spare bits are in the last group.
  const isExact = length === (text.length / 4) * 3 - padding;
  if (!isExact || (padding && btoa(characters.slice(padding - 3)) !== text.slice(-4))) throw new Error(MALFORMED);
  const bytes = new Uint8Array(length);
  for (let index = 0; index < length; index++) bytes[index] = characters.charCodeAt(index);
  return bytes;
}

/** Many times as fast, for long texts. */
function decodeAtOnce(text: string): Uint8Array {
  let bytes: Uint8Array;
  try {
    bytes = Uint8Array.fromBase64(text, { lastChunkHandling: 'strict' });
  } catch {
    throw new Error(MALFORMED);
  }
  // The engine skips white space.
  if (text.length !== 4 * Math.ceil(bytes.length / 3)) throw new Error(MALFORMED);
  return bytes;
}

/** How many bytes a base64 text holds; nothing for a malformed one. It is measured, not decoded: spare bits may still be wrong. */
export function base64Size(text: unknown): number | undefined {
  if (typeof text !== 'string' || text.length % 4 !== 0 || !/^[A-Za-z0-9+/]*={0,2}$/.test(text)) return undefined;
  return (text.length / 4) * 3 - paddingOf(text);
}

function paddingOf(base64: string): number {
  if (base64.endsWith('==')) return 2;
  return base64.endsWith('=') ? 1 : 0;
}

export function encodeUtf8(text: string): Uint8Array {
  return encoder.encode(text);
}

/** `encodeUtf8` for bytes that are used up at once: the next call may write over them. */
export function encodeUtf8Briefly(text: string): Uint8Array {
  if (text.length > SHORT) return encoder.encode(text);
  return SHORT_UTF8.subarray(0, encoder.encodeInto(text, SHORT_UTF8).written);
}

/** Malformed bytes become U+FFFD: a text is always given. */
export function decodeUtf8(bytes: Uint8Array): string {
  return decoder.decode(bytes);
}

/** The SHA-256 digest as lower-case hex. */
export async function digestFile(bytes: ArrayBuffer | Uint8Array): Promise<string> {
  return hex(await sha256(bytes instanceof Uint8Array ? bytes : new Uint8Array(bytes)));
}
