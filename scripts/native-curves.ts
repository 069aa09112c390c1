// In place of @noble/curves/ed25519.js in tests: Node's own curves do the same in a tenth of the time.
import { createPrivateKey, createPublicKey, diffieHellman, randomBytes, sign, verify } from 'node:crypto';

/** What stands before the 32 bytes of a secret key in PKCS #8. */
const SECRET_HEADS = {
  X25519: Buffer.from('302e020100300506032b656e04220420', 'hex'),
  Ed25519: Buffer.from('302e020100300506032b657004220420', 'hex'),
};

/** Keys of one curve, between their 32 bytes and what Node calculates with. */
function keysOf(crv: 'X25519' | 'Ed25519') {
  const text = (key: Uint8Array) => Buffer.from(key).toString('base64url');
  // As JWK it would need its public half, too.
  const secret = (key: Uint8Array) =>
    createPrivateKey({ key: Buffer.concat([SECRET_HEADS[crv], key]), format: 'der', type: 'pkcs8' });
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
