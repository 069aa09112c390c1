/*
 * Checks password lengths, makes salts and derives the pair of values that the account requests
 * and vaults are built on.
 */
import { isHex, isTextWithin } from '@/basics/record-checks';
import { hex } from '@/core/crypto/codecs';
import { random } from '@/core/crypto/profile/native-profile';
import { accountCryptoModule } from '@/native/account-crypto-module';

const LONGEST = 128;

/**
 * For passwords that exist already: the minimum of 12 applies only to new ones.
 */
export function requirePassword(password: string): void {
  if (!isTextWithin(password, 1, LONGEST)) throw new Error('Введите пароль.');
}

export function requireNewPassword(password: string): void {
  if (!isTextWithin(password, 12, LONGEST)) {
    throw new Error('Придумайте пароль от 12 до 128 символов. Можно несколько слов.');
  }
}

export function makeSalt(): string {
  // 16 bytes become the 32 hex digits that `derivePassword` requires.
  return hex(random(16));
}

/** `key` opens the account's vault and never leaves the device; `proof` is what the server checks. */
export async function derivePassword(password: string, salt: unknown): Promise<{ key: string; proof: string }> {
  // The salt may come straight from a server's reply, so its form is checked before the password
  // is used.
  if (!isHex(salt, 32)) throw new Error('Не удалось проверить данные аккаунта.');
  return accountCryptoModule().derive(password, salt);
}
