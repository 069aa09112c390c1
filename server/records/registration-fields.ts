import { isExactRecord, isHex, isTextWithin } from '@/basics/record-checks';
import { invalid, readText } from '../ground/fields';
import { Refusal } from '../ground/refusal';

/** A login in the one form in which it is stored and compared. */
export function readLogin(value: unknown): string {
  const login = readText(value, 1, 200).trim().toLowerCase();
  if (!/^[0-9a-zа-яё][0-9a-zа-яё._-]{2,39}$/.test(login)) {
    throw new Refusal(400, 'Логин: от 3 до 40 букв или цифр, без пробелов.');
  }
  return login;
}

/** A form may leave the address empty. */
export function readOptionalEmail(value: unknown): string | null {
  return value === undefined || value === '' ? null : readEmail(value);
}

export function readEmail(value: unknown): string {
  const email = readText(value, 1, 300).trim().toLowerCase();
  if (email.length > 254 || !/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email)) {
    throw new Refusal(400, 'Проверьте адрес e-mail.');
  }
  return email;
}

/**
 * A phone number as "+" and digits, however it stands in an address book. The national form is understood for the
 * countries where people register by phone; a number in that of another country belongs to nobody here.
 */
export function internationalPhone(typed: string, region?: unknown): string | undefined {
  let phone = typed.replace(/[\s().-]/g, '').replace(/^00/, '+');
  if (region === 'RU' || region === 'KZ') phone = phone.replace(/^[78]?(?=\d{10}$)/, '+7');
  return /^\+[1-9]\d{7,14}$/.test(phone) ? phone : undefined;
}

export function readPhone(value: unknown): string {
  const phone = internationalPhone(readText(value, 1, 60));
  if (!phone) throw new Refusal(400, 'Введите международный номер с кодом страны.');
  return phone;
}

/** A vault sealed on the device, as the text that is stored. Equal vaults give equal texts. */
export function readVault(value: unknown, longestCiphertext: number): string {
  const isVault =
    isExactRecord(value, ['v', 'iv', 'ciphertext']) &&
    value.v === 1 &&
    isHex(value.iv, 24) &&
    isTextWithin(value.ciphertext, 1, longestCiphertext) &&
    /^[A-Za-z0-9+/]+={0,2}$/.test(value.ciphertext);
  if (!isVault) throw invalid();
  return JSON.stringify({ v: 1, iv: value.iv, ciphertext: value.ciphertext });
}

export const LONGEST_VAULT = 86_668;
export const LONGEST_RECOVERY_VAULT = 1024;
