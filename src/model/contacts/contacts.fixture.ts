/*
 * Opens a profile, and builds and stores contacts for tests.
 */
import type { Identity } from '@/core/crypto/identity';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import { changeContacts } from './contact-list';
import type { Contact } from './contact-record';

export async function openProfile(): Promise<Identity> {
  await nativeProfile.initialize();
  return getIdentity();
}

/** `letter` is a hex digit: the key is made of it. */
export function person(letter: string, more: Partial<Contact> = {}): Contact {
  // `more` is spread last, so it can replace the key and the mode too.
  return { publicKey: letter.repeat(64), name: letter, mode: 'vps-relay', ...more };
}

export function storeContacts(me: Identity, contacts: Contact[]): Promise<void> {
  // The new list takes the place of whatever was stored before.
  return changeContacts(me, () => contacts);
}
