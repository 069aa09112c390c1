import { sortContacts } from '@/model/contacts/contact-order';
import type { Contact } from '@/model/contacts/contact-record';

export type BoardSections = { readonly favorites: readonly Contact[]; readonly contacts: readonly Contact[] };

/** Who stands among the favourites, and who in the list: there the blocked ones come last but one, before the support. */
export function boardSections(
  contacts: readonly Contact[],
  blocked: ReadonlySet<string>,
  isSearching: boolean,
): BoardSections {
  const isSupport = ({ service }: Contact) => service === 'support';
  const isCard = (contact: Contact) =>
    !isSearching && !!contact.favorite && !isSupport(contact) && !blocked.has(contact.publicKey);
  const run = (contact: Contact) => (isSupport(contact) ? 2 : blocked.has(contact.publicKey) ? 1 : 0);
  const rows = sortContacts(
    contacts.filter(contact => !isCard(contact)),
    isSearching ? undefined : 'contacts',
  );
  return {
    favorites: sortContacts(contacts.filter(isCard), 'favorites'),
    contacts: rows.sort((one, other) => run(one) - run(other)),
  };
}

/** The order after `key` was dropped on `target`: behind it when it came from further up, else before it. */
export function movedOnto(keys: readonly string[], key: string, target: string): readonly string[] {
  const place = keys.indexOf(target);
  if (place < 0 || !keys.includes(key)) return keys;
  const others = keys.filter(other => other !== key);
  return [...others.slice(0, place), key, ...others.slice(place)];
}
