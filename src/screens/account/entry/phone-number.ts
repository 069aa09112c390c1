import { AsYouType, type PhoneNumber, parsePhoneNumberFromString } from 'libphonenumber-js/max';
import type { RegistrationPolicy } from '@/account/service/confirmation';
import type { Language } from '@/core/i18n/language';

const MOST_DIGITS = 15;

const digitsOf = (text: string) => text.replace(/\D/g, '');

/** What the phone field shows after `previous` was edited into `text`. */
export function formatRegistrationPhone(text: string, previous = ''): string {
  let digits = digitsOf(text).slice(0, MOST_DIGITS);
  // Only a bracket, blank or dash was deleted: the person meant the digit before it.
  if (text.length < previous.length && digits === digitsOf(previous)) digits = digits.slice(0, -1);
  if (!digits) return text ? '+' : '';
  // As Russians write their numbers among themselves. No country begins with 89.
  if (digits.startsWith('89')) digits = `7${digits.slice(1)}`;
  // Without its country it has ten digits: longer ones begin with another country.
  else if (digits.startsWith('9') && digits.length <= 10 && !text.startsWith('+')) digits = `7${digits}`;
  if (!digits.startsWith('7') || digits.length > 11) return new AsYouType().input(`+${digits}`);
  const [area, first, second, third] = [digits.slice(1, 4), digits.slice(4, 7), digits.slice(7, 9), digits.slice(9)];
  return [
    '+7',
    area && ` (${area}`,
    area.length === 3 && ')',
    first && ` ${first}`,
    second && `-${second}`,
    third && `-${third}`,
  ]
    .filter(Boolean)
    .join('');
}

/** The number as servers take it: a plus and digits. */
export function normalizedRegistrationPhone(text: string): string {
  const phone = /^\+[\d ()-]{5,30}$/.test(text) ? possibleNumber(text) : undefined;
  if (!phone) throw new Error('Введите международный номер с кодом страны.');
  return phone.number;
}

/** Whether the field shows the number of a country that nobody can call from. It tells by the first digits. */
export function isForeignPhone(text: string): boolean {
  return /^\+([1-69]|8 ?\d)/.test(text);
}

/** Whether the owner of this number can prove it by a call. */
export function usesRegistrationCall(
  policy: RegistrationPolicy | null | undefined,
  language: Language,
  phone: string,
): boolean {
  if (!policy?.callVerification.enabled || language !== 'ru') return false;
  const country = possibleNumber(phone)?.country;
  return (country === 'RU' || country === 'KZ') && policy.callVerification.countries.includes(country);
}

function possibleNumber(text: string): PhoneNumber | undefined {
  const phone = parsePhoneNumberFromString(text);
  return phone?.isPossible() && !phone.ext ? phone : undefined;
}
