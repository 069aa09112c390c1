import { findNativeModule } from './find-module';
import { accountCryptoStandIn } from './stand-ins/account-crypto';

/**
 * Sealing, opening and key derivation away from the script thread. A job id is 32 lower-case hex characters, new for
 * each job. Callers decide by these words of a failure's message: "canceled" and "closed" (the job was stopped),
 * "authentication" (wrong key or altered text), "Invalid local crypto input", "input too large", "queue full".
 */
export type AccountCryptoModule = {
  /** The JSON text of `{nonce, ciphertext}`, both hex: a secret box of the text under a 32-byte key. */
  mediaSealSecretbox(text: string, keyHex: string, jobId: string): Promise<string>;
  mediaOpenSecretbox(boxText: string, keyHex: string, jobId: string): Promise<string>;
  /** The same form, boxed from the own secret key to the peer's public key. */
  mediaSealBox(text: string, peerKeyHex: string, secretKeyHex: string, jobId: string): Promise<string>;
  mediaOpenBox(boxText: string, peerKeyHex: string, secretKeyHex: string, jobId: string): Promise<string>;
  localEncrypt(text: string, historyKeyHex: string, jobId: string): Promise<string>;
  localDecrypt(sealedText: string, historyKeyHex: string, jobId: string): Promise<string>;

  /** Opens one large box piece by piece: open, append all, authenticate, read until `done`, close. `tagHex` is the box's first 16 bytes. */
  archiveOpen(
    historyKeyHex: string,
    nonceHex: string,
    tagHex: string,
    clearLength: number,
    jobId: string,
  ): Promise<void>;
  archiveAppend(jobId: string, index: number, hexChunk: string): Promise<void>;
  archiveAuthenticate(jobId: string): Promise<void>;
  /** At most 131075 characters at once; a character is never split between two pieces. */
  archiveRead(jobId: string, index: number): Promise<{ text: string; done: boolean }>;
  /** May be called twice. */
  archiveClose(jobId: string): Promise<void>;
  /** Asks a job to stop. Its own call still settles. */
  cancelLocalCrypto(jobId: string): Promise<void>;

  /** From a password: `key` opens the account's vault, `proof` is what the server checks. */
  derive(password: string, saltHex: string): Promise<{ key: string; proof: string }>;
  digest(text: string): Promise<string>;
  /** Authenticated encryption bound to `context`; the key is 64 hex characters. */
  encrypt(text: string, keyHex: string, context: string): Promise<{ iv: string; ciphertext: string }>;
  decrypt(ciphertext: string, iv: string, keyHex: string, context: string): Promise<string>;
  /** "encryption": a key for `encrypt`. "authentication": the proof that the server checks. */
  recoveryMaterial(recoveryKeyHex: string, purpose: 'encryption' | 'authentication'): Promise<string>;
  /** The 32-byte key of a backup file, as hex. */
  backupDerive(password: string, saltHex: string): Promise<string>;
};

export function accountCryptoModule(): AccountCryptoModule {
  return findNativeModule<AccountCryptoModule>('RodaAccountCrypto') ?? accountCryptoStandIn;
}
