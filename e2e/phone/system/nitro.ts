import { createHash, pbkdf2 } from 'node:crypto';
import { xsalsa20poly1305 } from '@noble/ciphers/salsa.js';
import { x25519 } from '@noble/curves/ed25519.js';

type CipherOptions = { isCipher: boolean; cipherType: string; cipherKey: ArrayBuffer; iv: ArrayBuffer };

const TAG_BYTES = 16;

/** As libsodium has it there: all bytes are kept until the end, and the tag stands apart. */
function createCipher({ isCipher, cipherType, cipherKey, iv }: CipherOptions) {
  if (cipherType !== 'xsalsa20-poly1305') throw new Error(`Unsupported or unknown cipher type: ${cipherType}`);
  const box = xsalsa20poly1305(new Uint8Array(cipherKey), new Uint8Array(iv));
  let taken = Buffer.alloc(0);
  let tag = new Uint8Array(TAG_BYTES);
  return {
    update(bytes: ArrayBuffer) {
      taken = Buffer.concat([taken, new Uint8Array(bytes)]);
      return new ArrayBuffer(0);
    },
    final() {
      if (!isCipher) return box.decrypt(Buffer.concat([tag, taken])).slice().buffer;
      const sealed = box.encrypt(taken);
      tag = sealed.slice(0, TAG_BYTES);
      return sealed.slice(TAG_BYTES).buffer;
    },
    getAuthTag: () => tag.slice().buffer,
    setAuthTag(bytes: ArrayBuffer) {
      tag = new Uint8Array(bytes);
      return true;
    },
  };
}

/** The native objects of `react-native-quick-crypto` that the app takes. */
const objects: Record<string, object> = {
  CipherFactory: { createCipher },
  get Hash() {
    let hash = createHash('sha256');
    return {
      createHash(name: string) {
        hash = createHash(name);
      },
      update: (bytes: ArrayBuffer) => void hash.update(new Uint8Array(bytes)),
      digest: () => new Uint8Array(hash.digest()).buffer,
    };
  },
  EdKeyPair: {
    diffieHellman: (secret: ArrayBuffer, open: ArrayBuffer) =>
      x25519.getSharedSecret(new Uint8Array(secret), new Uint8Array(open)).slice().buffer,
  },
  Pbkdf2: {
    pbkdf2: (password: ArrayBuffer, salt: ArrayBuffer, rounds: number, length: number, digest: string) =>
      new Promise((resolve, reject) => {
        pbkdf2(new Uint8Array(password), new Uint8Array(salt), rounds, length, digest, (error, bytes) =>
          error ? reject(error) : resolve(new Uint8Array(bytes).buffer),
        );
      }),
  },
};

export function createHybridObject(name: string): object {
  const found = objects[name];
  if (!found) throw new Error(`Cannot create an instance of HybridObject "${name}" - It has not yet been registered`);
  return found;
}

export const nitroModule = {
  install() {
    Object.defineProperty(globalThis, 'NitroModulesProxy', {
      value: {
        version: '0.37.2',
        buildType: 'release',
        hasHybridObject: (name: string) => name in objects,
        createHybridObject,
      },
    });
  },
};
