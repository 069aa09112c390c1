import { chacha20poly1305 } from '@noble/ciphers/chacha.js';
import { concatBytes, equalBytes, utf8ToBytes } from '@noble/ciphers/utils.js';
import { ed25519 } from '@noble/curves/ed25519.js';
import { expand, extract } from '@noble/hashes/hkdf.js';
import { hmac } from '@noble/hashes/hmac.js';
import { sha256 } from '@noble/hashes/sha2.js';
import type { CiphersuiteImpl } from 'ts-mls/crypto/ciphersuite.js';
import type { PrivateKey, PublicKey } from 'ts-mls/crypto/hpke.js';
import { randomBytes } from '@/platform/random';
import { sharedSecret } from '@/platform/shared-secret';

const EMPTY = new Uint8Array();
const HASH = 32;
const KEY = 32;
const NONCE = 12;
/** The point that makes a public key of a secret one. */
const BASE = new Uint8Array(KEY).fill(9, 0, 1);
const KEM = concatBytes(utf8ToBytes('KEM'), Uint8Array.of(0, 0x20));
const HPKE = concatBytes(utf8ToBytes('HPKE'), Uint8Array.of(0, 0x20, 0, 1, 0, 3));
const VERSION = utf8ToBytes('HPKE-v1');

/**
 * The ciphers of secure rooms: X25519, ChaCha20-Poly1305, SHA-256 and Ed25519. The library has its own, which need what the
 * phone's engine lacks.
 */
export const cipherSuite: CiphersuiteImpl = {
  name: 'MLS_128_DHKEMX25519_CHACHA20POLY1305_SHA256_Ed25519',
  rng: { randomBytes },
  hash: {
    digest: async data => sha256(data),
    mac: async (key, data) => hmac(sha256, key, data),
    verifyMac: async (key, mac, data) => equalBytes(mac, hmac(sha256, key, data)),
  },
  kdf: {
    size: HASH,
    extract: async (salt, secret) => extract(sha256, secret, salt),
    expand: async (key, info, length) => expand(sha256, key, info, length),
  },
  signature: {
    sign: async (key, message) => ed25519.sign(message, key),
    verify: async (key, message, signature) => {
      try {
        return ed25519.verify(signature, message, key);
      } catch {
        return false;
      }
    },
    async keygen() {
      const signKey = randomBytes(KEY);
      return { signKey, publicKey: ed25519.getPublicKey(signKey) };
    },
  },
  hpke: {
    keyLength: KEY,
    nonceLength: NONCE,
    async seal(recipient, plaintext, info, associated) {
      const { enc, ...keys } = sealingKeys(bytesOf(recipient), info);
      return { enc, ct: chacha20poly1305(keys.key, keys.nonce, associated).encrypt(plaintext) };
    },
    async open(recipient, enc, ciphertext, info, associated) {
      const { key, nonce } = openingKeys(bytesOf(recipient), enc, info);
      return chacha20poly1305(key, nonce, associated).decrypt(ciphertext);
    },
    async exportSecret(recipient, context, length, info) {
      const { enc, exporter } = sealingKeys(bytesOf(recipient), info);
      return { enc, secret: labeledExpand(HPKE, exporter, 'sec', context, length) };
    },
    importSecret: async (recipient, context, enc, length, info) =>
      labeledExpand(HPKE, openingKeys(bytesOf(recipient), enc, info).exporter, 'sec', context, length),
    encryptAead: async (key, nonce, associated, plaintext) =>
      chacha20poly1305(key, nonce, associated).encrypt(plaintext),
    decryptAead: async (key, nonce, associated, ciphertext) =>
      chacha20poly1305(key, nonce, associated).decrypt(ciphertext),
    generateKeyPair: async () => keyPair(randomBytes(KEY)),
    deriveKeyPair: async secret =>
      keyPair(labeledExpand(KEM, labeledExtract(KEM, EMPTY, 'dkp_prk', secret), 'sk', EMPTY, KEY)),
    importPrivateKey: async key => asKey(key),
    importPublicKey: async key => asKey(key),
    exportPrivateKey: async key => bytesOf(key),
    exportPublicKey: async key => bytesOf(key),
  },
};

/** The library hands keys back as it got them: here they are plain bytes. */
function asKey<Key extends PrivateKey | PublicKey>(bytes: Uint8Array): Key {
  return bytes as unknown as Key;
}

function bytesOf(key: PrivateKey | PublicKey): Uint8Array {
  return key as unknown as Uint8Array;
}

function keyPair(secretKey: Uint8Array): { privateKey: PrivateKey; publicKey: PublicKey } {
  return { privateKey: asKey(secretKey), publicKey: asKey(sharedSecret(secretKey, BASE)) };
}

function sealingKeys(recipient: Uint8Array, info: Uint8Array) {
  const secretKey = randomBytes(KEY);
  const enc = sharedSecret(secretKey, BASE);
  return { enc, ...messageKeys(sharedSecret(secretKey, recipient), concatBytes(enc, recipient), info) };
}

function openingKeys(secretKey: Uint8Array, enc: Uint8Array, info: Uint8Array) {
  const context = concatBytes(enc, sharedSecret(secretKey, BASE));
  return messageKeys(sharedSecret(secretKey, enc), context, info);
}

/** RFC 9180 in its base mode. */
function messageKeys(exchanged: Uint8Array, context: Uint8Array, info: Uint8Array) {
  const shared = labeledExpand(KEM, labeledExtract(KEM, EMPTY, 'eae_prk', exchanged), 'shared_secret', context, HASH);
  const schedule = concatBytes(
    Uint8Array.of(0),
    labeledExtract(HPKE, EMPTY, 'psk_id_hash', EMPTY),
    labeledExtract(HPKE, EMPTY, 'info_hash', info),
  );
  const secret = labeledExtract(HPKE, shared, 'secret', EMPTY);
  return {
    key: labeledExpand(HPKE, secret, 'key', schedule, KEY),
    nonce: labeledExpand(HPKE, secret, 'base_nonce', schedule, NONCE),
    exporter: labeledExpand(HPKE, secret, 'exp', schedule, HASH),
  };
}

function labeledExtract(suite: Uint8Array, salt: Uint8Array, label: string, secret: Uint8Array): Uint8Array {
  return extract(sha256, concatBytes(VERSION, suite, utf8ToBytes(label), secret), salt);
}

function labeledExpand(
  suite: Uint8Array,
  key: Uint8Array,
  label: string,
  info: Uint8Array,
  length: number,
): Uint8Array {
  const labeled = concatBytes(Uint8Array.of(length >> 8, length & 255), VERSION, suite, utf8ToBytes(label), info);
  return expand(sha256, key, labeled, length);
}
