/*
 * Filters the account's contacts down to persons who aren't blocked. One filter serves both the
 * hook, which follows contacts and blocks as they change, and the plain functions, which read a
 * snapshot for code outside of rendering.
 */
import { useMemo } from 'react';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { contactBook } from '@/model/contacts/contact-book';
import { type Contact, isPerson } from '@/model/contacts/contact-record';
import { useContacts } from '@/model/contacts/use-account';
import { useHub } from '@/screens/shell/messenger-context';

/** Those who can get letters. */
export function useLetterContacts(): readonly Contact[] {
  const { value } = useContacts();
  const blocked = useHub(hub => hub?.blocked);
  return useMemo(() => reachable(value, blocked), [value, blocked]);
}

/** The same at this moment. */
export function letterContacts({ blocked }: Pick<Messenger, 'blocked'>): readonly Contact[] {
  return reachable(contactBook.snapshot().value, blocked);
}

export const isLetterContact = (hub: Pick<Messenger, 'blocked'>, peer: string): boolean =>
  letterContacts(hub).some(({ publicKey }) => publicKey === peer);

/**
 * Contacts that are undefined count as none. Without a `blocked` set nobody is left out for being
 * blocked.
 */
function reachable(contacts: readonly Contact[] = [], blocked?: ReadonlySet<string>): readonly Contact[] {
  return contacts.filter(contact => isPerson(contact) && !blocked?.has(contact.publicKey));
}
