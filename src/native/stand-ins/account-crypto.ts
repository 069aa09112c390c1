import { bytesToHex, hexToBytes } from '@noble/ciphers/utils.js';
import { hmac } from '@noble/hashes/hmac.js';
import { sha256 as hash } from '@noble/hashes/sha2.js';
import { encodeBase64 } from '@/basics/base64';
import { isHex } from '@/basics/record-checks';
import { randomBytes } from '@/platform/random';
import { sha256 } from '@/platform/sha256';
import type { AccountCryptoModule } from '../account-crypto-module';
import { openForAccount, sealForAccount } from './account-sealing';
import { passwordBytes } from './password-bytes';
import { runSealing } from './sealing-runner';

const INVALID = 'Invalid local crypto input';

/** Jobs that were asked to stop while they ran. Their work ends by itself; its result is thrown away. */
const canceled = new Set<string>();
const running = new Set<string>();

async function job(jobId: string, work: () => Promise<string>): Promise<string> {
  if (!isHex(jobId, 32) || running.has(jobId)) throw new Error(INVALID);
  running.add(jobId);
  try {
    const result = await work();
    if (canceled.has(jobId)) throw new Error('Local crypto canceled');
    return result;
  } finally {
    running.delete(jobId);
    canceled.delete(jobId);
  }
}

function bytes(text: string, length: number): Uint8Array {
  if (!isHex(text, length * 2)) throw new Error(INVALID);
  return hexToBytes(text);
}

function fromBase64(text: string): Uint8Array {
  try {
    return Uint8Array.from(atob(text), character => character.charCodeAt(0));
  } catch {
    throw new Error(INVALID);
  }
}

const utf8 = (text: string) => new TextEncoder().encode(text);

export const accountCryptoStandIn: AccountCryptoModule = {
  mediaSealSecretbox: (text, key, jobId) => job(jobId, () => runSealing('seal', text, key)),
  mediaOpenSecretbox: (box, key, jobId) => job(jobId, () => runSealing('open', box, key)),
  mediaSealBox: (text, peer, secret, jobId) => job(jobId, () => runSealing('sealBox', text, peer, secret)),
  mediaOpenBox: (box, peer, secret, jobId) => job(jobId, () => runSealing('openBox', box, peer, secret)),
  localEncrypt: (text, key, jobId) => job(jobId, () => runSealing('seal', text, key)),
  localDecrypt: (sealed, key, jobId) => job(jobId, () => runSealing('open', sealed, key)),

  archiveOpen: (key, nonce, tag, clearLength, jobId) => runSealing('archiveOpen', key, nonce, tag, clearLength, jobId),
  archiveAppend: (jobId, index, chunk) => runSealing('archiveAppend', jobId, index, chunk),
  archiveAuthenticate: jobId => runSealing('archiveAuthenticate', jobId),
  archiveRead: (jobId, index) => runSealing('archiveRead', jobId, index),
  archiveClose: jobId => runSealing('archiveClose', jobId),
  async cancelLocalCrypto(jobId) {
    if (running.has(jobId)) canceled.add(jobId);
    else await runSealing('archiveClose', jobId);
  },

  async derive(password, saltHex) {
    const derived = await passwordBytes(password, bytes(saltHex, 16), 64);
    return { key: bytesToHex(derived.subarray(0, 32)), proof: bytesToHex(derived.subarray(32)) };
  },
  digest: async text => bytesToHex(await sha256(utf8(text))),
  async encrypt(text, keyHex, context) {
    const iv = randomBytes(12);
    const ciphertext = await sealForAccount(utf8(text), bytes(keyHex, 32), iv, utf8(context));
    return { iv: bytesToHex(iv), ciphertext: encodeBase64(ciphertext) };
  },
  async decrypt(ciphertext, iv, keyHex, context) {
    const [key, nonce, sealed] = [bytes(keyHex, 32), bytes(iv, 12), fromBase64(ciphertext)];
    let clear: Uint8Array;
    try {
      clear = await openForAccount(sealed, key, nonce, utf8(context));
    } catch {
      throw new Error('Account crypto authentication failed');
    }
    return new TextDecoder('utf-8', { ignoreBOM: true }).decode(clear);
  },
  async recoveryMaterial(recoveryKeyHex, purpose) {
    return bytesToHex(hmac(hash, bytes(recoveryKeyHex, 32), utf8(purpose)));
  },
  backupDerive: async (password, saltHex) => bytesToHex(await passwordBytes(password, bytes(saltHex, 16), 32)),
};
