import { isHex } from '@/basics/record-checks';
import { type Contact, isPerson } from './contact-record';

/** How many keys can be named at a time. */
export const TESTING_KEYS_AT_ONCE = 12;

const testingKeys = new Set<string>();

/** Keeps these contacts out of forwarding and group chats for as long as the app runs. */
export function rememberTestingContactKeys(keys: unknown): void {
  if (!Array.isArray(keys) || keys.length > TESTING_KEYS_AT_ONCE || !keys.every(key => isHex(key, 64))) {
    throw new Error('Неверные тестовые контакты.');
  }
  for (const key of keys) testingKeys.add(key);
}

export function isTestingContactKey(publicKey: string): boolean {
  return testingKeys.has(publicKey);
}

export function canShareContact(contact: Contact): boolean {
  return isPerson(contact) && !isTestingContactKey(contact.publicKey);
}

export function assertShareableContact(publicKey: string): void {
  if (isTestingContactKey(publicKey)) {
    throw new Error('Тестовые контакты нельзя пересылать или добавлять в общий чат.');
  }
}
