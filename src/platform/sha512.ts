import { CryptoDigestAlgorithm, digest } from 'expo-crypto';

export async function sha512(bytes: Uint8Array): Promise<Uint8Array<ArrayBuffer>> {
  return new Uint8Array(await digest(CryptoDigestAlgorithm.SHA512, bytes as Uint8Array<ArrayBuffer>));
}
