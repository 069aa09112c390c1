import { hasSameMembers } from '@/basics/same-members';
import { listContacts } from './contact-list';
import type { Contact } from './contact-record';
import { createLiveRecord } from './live-record';

/**
 * The contacts of the open profile, for all who show them. A contact in whom nothing has changed stays the same object,
 * and so does the list.
 */
export const contactBook = createLiveRecord<readonly Contact[]>(async known => {
  const stored = await listContacts();
  const before = new Map(known?.map(contact => [contact.publicKey, contact]));
  const contacts = stored.map(contact => {
    const last = before.get(contact.publicKey);
    return last && hasSameMembers(last, contact) ? last : contact;
  });
  return known?.length === contacts.length && contacts.every((contact, place) => contact === known[place])
    ? known
    : contacts;
});

export function findContact(publicKey: string): Contact | undefined {
  return contactBook.snapshot().value?.find(contact => contact.publicKey === publicKey);
}
