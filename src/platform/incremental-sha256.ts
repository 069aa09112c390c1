import { sha256 } from '@noble/hashes/sha2.js';

/** Takes bytes in any number of pieces. `digest` ends it: nothing can follow. */
export type Sha256 = {
  update(bytes: Uint8Array): void;
  digest(): Uint8Array;
};

export function createSha256(): Sha256 {
  const hash = sha256.create();
  return {
    update: bytes => {
      hash.update(bytes);
    },
    digest: () => hash.digest(),
  };
}
