import { sharedSecret } from '@/platform/shared-secret';
import { boxKeyOf } from './box-hash';

/**
 * The key of a NaCl box between two key pairs: the same from both sides. Fails for the few public keys that give
 * everybody the same secret, as nothing sealed with it would be private.
 */
export const deriveBoxKey = (secretKey: Uint8Array, publicKey: Uint8Array): Uint8Array =>
  boxKeyOf(sharedSecret(secretKey, publicKey));
