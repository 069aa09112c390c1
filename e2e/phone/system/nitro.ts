import { pbkdf2 } from 'node:crypto';
import { x25519 } from '@noble/curves/ed25519.js';

/** The native objects of `react-native-quick-crypto` that the app takes. */
const objects: Record<string, object> = {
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

export const nitroModule = {
  install() {
    Object.defineProperty(globalThis, 'NitroModulesProxy', {
      value: {
        version: '0.37.2',
        buildType: 'release',
        hasHybridObject: (name: string) => name in objects,
        createHybridObject(name: string) {
          const found = objects[name];
          if (!found)
            throw new Error(`Cannot create an instance of HybridObject "${name}" - It has not yet been registered`);
          return found;
        },
      },
    });
  },
};
