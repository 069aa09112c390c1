import { xsalsa20poly1305 } from '@noble/ciphers/salsa.js';
import { type HybridObject, NitroModules } from 'react-native-nitro-modules';

type Native = HybridObject<{ android: 'c++' }>;

/** A cipher of libsodium in react-native-quick-crypto. It takes bytes by `update`, and gives all of them at the end. */
interface Cipher extends Native {
  update(bytes: ArrayBuffer): ArrayBuffer;
  final(): ArrayBuffer;
  getAuthTag(): ArrayBuffer;
  setAuthTag(tag: ArrayBuffer): boolean;
}

interface CipherFactory extends Native {
  createCipher(options: { isCipher: boolean; cipherType: string; cipherKey: ArrayBuffer; iv: ArrayBuffer }): Cipher;
}

const TAG_BYTES = 16;
/** Below that the way to the native side and back costs more. It also opens an empty box without a look at its tag. */
const WORTH_IT = 1024;

let factory: CipherFactory | null | undefined;

/**
 * NaCl's box under a key that both sides have: the tag of 16 bytes, then as many as went in. In script a photo of 3 MB
 * would hold the app up for a second.
 */
export function secretBox(key: Uint8Array, nonce: Uint8Array) {
  const inScript = xsalsa20poly1305(key, nonce);
  return {
    encrypt(clear: Uint8Array): Uint8Array {
      const cipher = clear.length >= WORTH_IT && nativeCipher(true, key, nonce);
      if (!cipher) return inScript.encrypt(clear);
      cipher.update(bufferOf(clear));
      const sealed = new Uint8Array(TAG_BYTES + clear.length);
      sealed.set(new Uint8Array(cipher.final()), TAG_BYTES);
      sealed.set(new Uint8Array(cipher.getAuthTag()));
      return sealed;
    },
    /** Fails when it was sealed otherwise, or has changed since. */
    decrypt(sealed: Uint8Array): Uint8Array {
      const cipher = sealed.length >= WORTH_IT && nativeCipher(false, key, nonce);
      if (!cipher) return inScript.decrypt(sealed);
      cipher.setAuthTag(bufferOf(sealed.subarray(0, TAG_BYTES)));
      cipher.update(bufferOf(sealed.subarray(TAG_BYTES)));
      return new Uint8Array(cipher.final());
    },
  };
}

/** Nothing where the app was built without libsodium. */
function nativeCipher(isCipher: boolean, key: Uint8Array, nonce: Uint8Array): Cipher | undefined {
  const create = (from: CipherFactory) =>
    from.createCipher({ isCipher, cipherType: 'xsalsa20-poly1305', cipherKey: bufferOf(key), iv: bufferOf(nonce) });
  if (factory === undefined) {
    try {
      const found = NitroModules.createHybridObject<CipherFactory>('CipherFactory');
      // Made without libsodium, it says so only when it is to do something.
      create(found).update(new ArrayBuffer(0));
      factory = found;
    } catch {
      factory = null;
    }
  }
  return factory ? create(factory) : undefined;
}

const bufferOf = (bytes: Uint8Array) => bytes.slice().buffer as ArrayBuffer;
