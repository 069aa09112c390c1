import { type HybridObject, NitroModules } from 'react-native-nitro-modules';

/** The native X25519 of react-native-quick-crypto: in script, the first text to a group of fifty would take seconds. */
interface KeyAgreement extends HybridObject<{ android: 'c++' }> {
  diffieHellman(secretKey: ArrayBuffer, publicKey: ArrayBuffer): ArrayBuffer;
}

let native: KeyAgreement | undefined;

/** What two key pairs share, the same from both sides. Fails for the few public keys that share the same with everybody. */
export function sharedSecret(secretKey: Uint8Array, publicKey: Uint8Array): Uint8Array {
  native ??= NitroModules.createHybridObject<KeyAgreement>('EdKeyPair');
  return new Uint8Array(native.diffieHellman(secretKey.slice().buffer, publicKey.slice().buffer));
}
