import { compareTexts } from '@/basics/text-order';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { changeShownContacts, mapContacts, queueContactWrite } from './contact-list';
import type { Contact } from './contact-record';

/** The two parts of the contacts board. Each orders by a field of its own, and leaves that of the other alone. */
export type ContactSection = 'favorites' | 'contacts';

let names: Intl.Collator | undefined;

function compareNames(one: string, other: string): number {
  // A browser takes so long to make it that whoever has a single contact does without.
  names ??= new Intl.Collator('ru', { sensitivity: 'base', numeric: true });
  return names.compare(one.trim(), other.trim());
}

export function orderField(section: ContactSection): 'favoriteOrder' | 'listOrder' {
  return section === 'favorites' ? 'favoriteOrder' : 'listOrder';
}

/** By the places that the user gave them in the section, then by name; without a section by name alone. Support comes last. */
export function sortContacts(contacts: readonly Contact[], section?: ContactSection): Contact[] {
  const place = (contact: Contact) => (section && contact[orderField(section)]) ?? Number.MAX_SAFE_INTEGER;
  return [...contacts].sort(
    (a, b) =>
      Number(a.service === 'support') - Number(b.service === 'support') ||
      place(a) - place(b) ||
      compareNames(a.name, b.name) ||
      compareTexts(a.publicKey, b.publicKey),
  );
}

/**
 * Numbers the section in the order of `keys`; whom they leave out follows by name. Without keys the section goes back to
 * the order of names. Gives back `contacts` itself when every place stays.
 */
export function arrangeContacts(contacts: Contact[], section: ContactSection, keys?: readonly string[]): Contact[] {
  const field = orderField(section);
  const isMember = (contact: Contact) => Boolean(contact.favorite) === (section === 'favorites');
  const places = keys && placesOf(contacts.filter(isMember), keys);
  return mapContacts(contacts, contact => {
    const place = places?.get(contact.publicKey);
    if (!isMember(contact) || contact[field] === place) return contact;
    const { [field]: _, ...rest } = contact;
    return place === undefined ? rest : { ...rest, [field]: place };
  });
}

function placesOf(members: Contact[], keys: readonly string[]): ReadonlyMap<string, number> {
  const named = new Set(keys);
  if (named.size !== keys.length) throw new Error('Повторяющийся контакт в порядке.');
  const known = new Set(members.map(member => member.publicKey));
  const others = sortContacts(members.filter(member => !named.has(member.publicKey)));
  const order = [...keys.filter(key => known.has(key)), ...others.map(member => member.publicKey)];
  return new Map(order.map((key, place) => [key, place]));
}

/** Puts a contact in front of the others, who keep the order in which they are shown. Favourites and support don't move. */
export function promoteContactOrder(contacts: Contact[], publicKey: string): Contact[] {
  const promoted = contacts.find(contact => contact.publicKey === publicKey);
  if (!promoted || promoted.favorite || promoted.service === 'support') return contacts;
  const shown = sortContacts(
    contacts.filter(contact => !contact.favorite),
    'contacts',
  );
  const others = shown.map(contact => contact.publicKey).filter(key => key !== publicKey);
  return arrangeContacts(contacts, 'contacts', [publicKey, ...others]);
}

/** Stores the order to which the user dragged a section. */
export function reorderContacts(section: ContactSection, keys: readonly string[]): Promise<void> {
  return queueContactWrite(async () =>
    changeShownContacts(await getIdentity(), contacts => arrangeContacts(contacts, section, keys)),
  );
}

/** Whom the next write brings to the front, in this order, and in whose profile. */
let waiting: { publicKey: string; owner: string | undefined }[] = [];

/**
 * Called for every message exchanged with the contact. Does nothing once another profile than `owner` is open. With its
 * pictures the list takes long to write: after a night many messages come at once, and all who wait are promoted together.
 */
export function promoteContact(publicKey: string, owner?: string): Promise<void> {
  waiting.push({ publicKey, owner });
  return queueContactWrite(async () => {
    const identity = await getIdentity();
    const promoted = waiting.filter(one => one.owner === undefined || one.owner === identity.publicKey);
    waiting = [];
    if (promoted.length === 0) return;
    await changeShownContacts(identity, contacts =>
      promoted.reduce((list, one) => promoteContactOrder(list, one.publicKey), contacts),
    );
  });
}
