import { CryptoDigestAlgorithm, digest } from 'expo-crypto';
import { type HybridObject, NitroModules } from 'react-native-nitro-modules';
import type { Sha256 } from './incremental-sha256';

export type { Sha256 } from './incremental-sha256';

/** The digest of bytes that are all at hand. For what arrives piece by piece, see `createSha256`. */
export async function sha256(bytes: Uint8Array): Promise<Uint8Array<ArrayBuffer>> {
  return new Uint8Array(await digest(CryptoDigestAlgorithm.SHA256, bytes as Uint8Array<ArrayBuffer>));
}

/** That of react-native-quick-crypto: in script, a film would hold the app up for many seconds. */
interface Hash extends HybridObject<{ android: 'c++' }> {
  createHash(algorithm: string): void;
  update(bytes: ArrayBuffer): void;
  digest(): ArrayBuffer;
}

export function createSha256(): Sha256 {
  const hash = NitroModules.createHybridObject<Hash>('Hash');
  hash.createHash('sha256');
  return {
    update: bytes => hash.update(bytes.slice().buffer),
    digest: () => new Uint8Array(hash.digest()),
  };
}
