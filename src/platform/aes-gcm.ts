import { AESEncryptionKey, AESSealedData, aesDecryptAsync, aesEncryptAsync } from 'expo-crypto';

/** Seals with AES-256-GCM, away from the script thread. `context` is proved along with what was sealed. */
export type AesKey = {
  /** The tag of 16 bytes stands last. No nonce may come twice. */
  seal(clear: Uint8Array, nonce: Uint8Array, context?: Uint8Array): Promise<Uint8Array<ArrayBuffer>>;
  /** Fails with another key, and when a single bit has changed. */
  open(sealed: Uint8Array, nonce: Uint8Array, context?: Uint8Array): Promise<Uint8Array<ArrayBuffer>>;
};

const TAG_BYTES = 16;

export async function aesKey(bytes: Uint8Array): Promise<AesKey> {
  const key = await AESEncryptionKey.import(bytes);
  const options = (context?: Uint8Array) => (context ? { additionalData: context } : {});
  return {
    async seal(clear, nonce, context) {
      const sealed = await aesEncryptAsync(clear, key, { nonce: { bytes: nonce }, ...options(context) });
      return new Uint8Array(await sealed.ciphertext({ includeTag: true }));
    },
    async open(sealed, nonce, context) {
      const data = AESSealedData.fromParts(nonce, sealed, TAG_BYTES);
      return new Uint8Array(await aesDecryptAsync(data, key, options(context)));
    },
  };
}
