// In place of @noble/curves/ed25519.js in tests: Node's own curves do the same in a tenth of the time.
import { createPrivateKey, createPublicKey, diffieHellman, randomBytes, sign, verify } from 'node:crypto';

/** Keys of one curve, between their 32 bytes and what Node calculates with. */
function keysOf(crv: 'X25519' | 'Ed25519') {
  const text = (key: Uint8Array) => Buffer.from(key).toString('base64url');
  // Only the bytes of a secret key count: Node finds the public one by itself.
  const secret = (key: Uint8Array) =>
    createPrivateKey({ key: { kty: 'OKP', crv, d: text(key), x: '' }, format: 'jwk' });
  return {
    secret,
    open: (key: Uint8Array) => createPublicKey({ key: { kty: 'OKP', crv, x: text(key) }, format: 'jwk' }),
    getPublicKey: (key: Uint8Array) =>
      new Uint8Array(Buffer.from(createPublicKey(secret(key)).export({ format: 'jwk' }).x!, 'base64url')),
  };
}

const agreement = keysOf('X25519');
const signing = keysOf('Ed25519');
const randomSecretKey = () => new Uint8Array(randomBytes(32));

export const x25519 = {
  getPublicKey: agreement.getPublicKey,
  getSharedSecret: (secretKey: Uint8Array, publicKey: Uint8Array) =>
    new Uint8Array(diffieHellman({ privateKey: agreement.secret(secretKey), publicKey: agreement.open(publicKey) })),
  keygen() {
    const secretKey = randomSecretKey();
    return { secretKey, publicKey: agreement.getPublicKey(secretKey) };
  },
  utils: { randomSecretKey },
};

export const ed25519 = {
  getPublicKey: signing.getPublicKey,
  sign: (message: Uint8Array, secretKey: Uint8Array) => new Uint8Array(sign(null, message, signing.secret(secretKey))),
  verify: (signature: Uint8Array, message: Uint8Array, publicKey: Uint8Array) =>
    verify(null, message, signing.open(publicKey), signature),
};
