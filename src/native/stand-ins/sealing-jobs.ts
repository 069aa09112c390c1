import { poly1305 } from '@noble/ciphers/_poly1305.js';
import { xsalsa20 } from '@noble/ciphers/salsa.js';
import { bytesToHex, equalBytes, hexToBytes, randomBytes } from '@noble/ciphers/utils.js';
import { deriveBoxKey } from '@/basics/box-key';
import { isHex, isIntegerWithin, isRecord } from '@/basics/record-checks';
import { secretBox } from '@/platform/secret-box';

/** A whole number of 64-byte cipher blocks, so that each piece can be opened by itself. */
const READ_STEP = 131_008;
/** The key of the authenticator takes the first bytes of the key stream; the text's own part begins behind them. */
const AUTHENTICATOR_KEY = 32;

const INVALID = 'Invalid local crypto input';
const NOT_AUTHENTIC = 'Local crypto authentication failed';
const CLOSED = 'Local crypto job closed';

type Archive = {
  key: Uint8Array;
  nonce: Uint8Array;
  tag: Uint8Array;
  sealed: Uint8Array;
  filled: number;
  chunks: number;
  authenticated: boolean;
  reads: number;
  decoder: TextDecoder;
};

export type SealingJobs = ReturnType<typeof createSealingJobs>;

/** The work itself, all at once on the thread that calls it. Boxes are those of NaCl: the authenticator stands before the text. */
export function createSealingJobs() {
  const archives = new Map<string, Archive>();

  function archive(jobId: string): Archive {
    const held = archives.get(jobId);
    if (!held) throw new Error(CLOSED);
    return held;
  }

  return {
    seal: (text: string, keyHex: string) => sealWith(bytesOf(keyHex, 32), text),
    open: (boxText: string, keyHex: string) => openWith(bytesOf(keyHex, 32), boxText),
    sealBox: (text: string, peerKeyHex: string, secretKeyHex: string) =>
      sealWith(boxKey(bytesOf(secretKeyHex, 32), bytesOf(peerKeyHex, 32)), text),
    openBox: (boxText: string, peerKeyHex: string, secretKeyHex: string) =>
      openWith(boxKey(bytesOf(secretKeyHex, 32), bytesOf(peerKeyHex, 32)), boxText),

    archiveOpen(keyHex: string, nonceHex: string, tagHex: string, clearLength: number, jobId: string) {
      if (!isIntegerWithin(clearLength, 0) || !isHex(jobId, 32) || archives.has(jobId)) throw new Error(INVALID);
      archives.set(jobId, {
        key: bytesOf(keyHex, 32),
        nonce: bytesOf(nonceHex, 24),
        tag: bytesOf(tagHex, 16),
        sealed: new Uint8Array(clearLength),
        filled: 0,
        chunks: 0,
        authenticated: false,
        reads: 0,
        decoder: clearTextDecoder(),
      });
    },
    archiveAppend(jobId: string, index: number, hexChunk: string) {
      const held = archive(jobId);
      const bytes = bytesOf(hexChunk);
      if (index !== held.chunks || held.authenticated || held.filled + bytes.length > held.sealed.length) {
        throw new Error(INVALID);
      }
      held.sealed.set(bytes, held.filled);
      held.filled += bytes.length;
      held.chunks++;
    },
    archiveAuthenticate(jobId: string) {
      const held = archive(jobId);
      if (held.filled !== held.sealed.length) throw new Error(INVALID);
      const key = xsalsa20(held.key, held.nonce, new Uint8Array(AUTHENTICATOR_KEY));
      if (!equalBytes(poly1305(held.sealed, key), held.tag)) throw new Error(NOT_AUTHENTIC);
      held.authenticated = true;
    },
    archiveRead(jobId: string, index: number) {
      const held = archive(jobId);
      if (!held.authenticated || index !== held.reads) throw new Error(INVALID);
      const start = index * READ_STEP;
      const piece = held.sealed.subarray(start, start + READ_STEP);
      const shifted = new Uint8Array(AUTHENTICATOR_KEY + piece.length);
      shifted.set(piece, AUTHENTICATOR_KEY);
      const clear = xsalsa20(held.key, held.nonce, shifted, undefined, start / 64).subarray(AUTHENTICATOR_KEY);
      held.reads++;
      const done = start + READ_STEP >= held.sealed.length;
      return { text: held.decoder.decode(clear, { stream: !done }), done };
    },
    archiveClose(jobId: string) {
      archives.delete(jobId);
    },
  };
}

function boxKey(secretKey: Uint8Array, publicKey: Uint8Array): Uint8Array {
  try {
    return deriveBoxKey(secretKey, publicKey);
  } catch {
    throw new Error(INVALID);
  }
}

function sealWith(key: Uint8Array, text: string): string {
  const nonce = randomBytes(24);
  // For a long text `encode` takes browsers many times as long.
  const room = new Uint8Array(3 * text.length);
  const { written } = new TextEncoder().encodeInto(text, room);
  const ciphertext = secretBox(key, nonce).encrypt(room.subarray(0, written));
  return JSON.stringify({ nonce: bytesToHex(nonce), ciphertext: bytesToHex(ciphertext) });
}

function openWith(key: Uint8Array, boxText: string): string {
  const box = parsed(boxText);
  const nonce = bytesOf(box.nonce, 24);
  const ciphertext = bytesOf(box.ciphertext);
  let clear: Uint8Array;
  try {
    clear = secretBox(key, nonce).decrypt(ciphertext);
  } catch {
    throw new Error(NOT_AUTHENTIC);
  }
  return clearTextDecoder().decode(clear);
}

function parsed(boxText: string): { readonly [member: string]: unknown } {
  try {
    const box: unknown = JSON.parse(boxText);
    if (isRecord(box)) return box;
  } catch {}
  throw new Error(INVALID);
}

function bytesOf(text: unknown, length?: number): Uint8Array {
  if (typeof text !== 'string' || !isHex(text, length === undefined ? text.length : length * 2) || text.length % 2) {
    throw new Error(INVALID);
  }
  return hexToBytes(text);
}

// Without `ignoreBOM` a text that begins with U+FEFF would come back shorter than it went in.
const clearTextDecoder = () => new TextDecoder('utf-8', { ignoreBOM: true });
