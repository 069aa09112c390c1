/*
 * Narrows the account's contacts to those that are no service, have no test slot and aren't
 * blocked, and filters again when the contacts or the blocked set change.
 */
import { useMemo } from 'react';
import type { Contact } from '@/model/contacts/contact-record';
import { useContacts } from '@/model/contacts/use-account';
import { useHub } from '@/screens/shell/messenger-context';

/** Those who can get letters. */
export function useLetterContacts(): readonly Contact[] {
  const { value } = useContacts();
  // Without a hub nobody counts as blocked.
  const blocked = useHub(hub => hub?.blocked);
  return useMemo(
    () =>
      (value ?? []).filter(
        ({ publicKey, service, testSlot }) => !service && testSlot === undefined && !blocked?.has(publicKey),
      ),
    [value, blocked],
  );
}
