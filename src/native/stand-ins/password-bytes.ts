import { type HybridObject, NitroModules } from 'react-native-nitro-modules';

/** The native derivation of react-native-quick-crypto: in script, this many rounds take minutes. */
interface Derivation extends HybridObject<{ android: 'c++' }> {
  pbkdf2(
    password: ArrayBuffer,
    salt: ArrayBuffer,
    rounds: number,
    length: number,
    digest: string,
  ): Promise<ArrayBuffer>;
}

const PASSWORD_ROUNDS = 600_000;

let native: Derivation | undefined;

/** PBKDF2 with HMAC-SHA-256 over the password's UTF-8. */
export async function passwordBytes(password: string, salt: Uint8Array, length: number): Promise<Uint8Array> {
  native ??= NitroModules.createHybridObject<Derivation>('Pbkdf2');
  const text = new TextEncoder().encode(password);
  const derived = await native.pbkdf2(ownBuffer(text), ownBuffer(salt), PASSWORD_ROUNDS, length, 'sha256');
  return new Uint8Array(derived);
}

const ownBuffer = (bytes: Uint8Array) => new Uint8Array(bytes).buffer;
