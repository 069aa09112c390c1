import { CryptoDigestAlgorithm, digest } from 'expo-crypto';

export { createSha256, type Sha256 } from './incremental-sha256';

/** The digest of bytes that are all at hand. For what arrives piece by piece, see `createSha256`. */
export async function sha256(bytes: Uint8Array): Promise<Uint8Array<ArrayBuffer>> {
  return new Uint8Array(await digest(CryptoDigestAlgorithm.SHA256, bytes as Uint8Array<ArrayBuffer>));
}
