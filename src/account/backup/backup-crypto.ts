import { hex, unhex } from '@/core/crypto/codecs';
import { accountCryptoModule } from '@/native/account-crypto-module';
import { type AesKey, aesKey } from '@/platform/aes-gcm';
import { type RandomSource, randomBytes } from '@/platform/random';
import { sha256 } from '@/platform/sha256';

/** The ciphers of backup files. */
export type BackupCryptoProvider = {
  readonly random: RandomSource;
  /** PBKDF2 with HMAC-SHA-256 and 600 000 rounds: it takes a second on a phone. */
  deriveKey(password: string, salt: Uint8Array): Promise<AesKey>;
  digest(bytes: Uint8Array): Promise<Uint8Array>;
};

export const backupCrypto: BackupCryptoProvider = {
  random: randomBytes,
  deriveKey: async (password, salt) => aesKey(unhex(await accountCryptoModule().backupDerive(password, hex(salt)))),
  digest: sha256,
};
