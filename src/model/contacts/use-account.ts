import { useSyncExternalStore } from 'react';
import type { AccountSettings } from '@/core/formats/account-settings';
import { contactBook, findContact } from './contact-book';
import type { Contact } from './contact-record';
import type { Reading } from './live-record';
import { ownCover, ownPhoto } from './own-profile/own-pictures';
import { ownSettings } from './own-profile/own-settings';

export function useContacts(): Reading<readonly Contact[]> {
  return useSyncExternalStore(contactBook.watch, contactBook.snapshot);
}

/** Draws again only when something of this contact has changed. */
export function useContact(publicKey: string): Contact | undefined {
  const read = () => findContact(publicKey);
  return useSyncExternalStore(contactBook.watch, read);
}

/** The value is null before the user gave a name. */
export function useOwnSettings(): Reading<AccountSettings | null> {
  return useSyncExternalStore(ownSettings.watch, ownSettings.snapshot);
}

/** A data URL, or the empty text for none. */
export function useOwnPhoto(): string {
  return useSyncExternalStore(ownPhoto.watch, ownPhoto.snapshot).value ?? '';
}

/** Likewise. Undefined before it is known. */
export function useOwnCover(): string | undefined {
  return useSyncExternalStore(ownCover.watch, ownCover.snapshot).value;
}
