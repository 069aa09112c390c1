import { useSyncExternalStore } from 'react';
import type { AccountSettings } from '@/core/formats/account-settings';
import { contactBook, findContact } from './contact-book';
import type { Contact } from './contact-record';
import type { Reading } from './live-record';
import { ownSettings } from './own-profile/own-settings';

export function useContacts(): Reading<readonly Contact[]> {
  return useSyncExternalStore(contactBook.watch, contactBook.snapshot, contactBook.snapshot);
}

/** Draws again only when something of this contact has changed. */
export function useContact(publicKey: string): Contact | undefined {
  const read = () => findContact(publicKey);
  return useSyncExternalStore(contactBook.watch, read, read);
}

/** The value is null before the user gave a name. */
export function useOwnSettings(): Reading<AccountSettings | null> {
  return useSyncExternalStore(ownSettings.watch, ownSettings.snapshot, ownSettings.snapshot);
}
