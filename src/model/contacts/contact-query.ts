import type { Contact } from './contact-record';

const PHONE_SEARCH = /^[\d\s()+.-]+$/;

/** Brings a text to the form in which names are searched. */
export function normalizeNavigationQuery(text: string): string {
  const even = text.normalize('NFKC').trim().replace(/\s+/g, ' ').toLowerCase();
  return even.replaceAll('ё', 'е'); // untranslated
}

/** Tests contacts for what the user looks for: their name, the name they gave themselves, or their phone. */
export function contactQueryMatcher(query: string): (contact: Contact) => boolean {
  const wanted = normalizeNavigationQuery(query);
  const digits = PHONE_SEARCH.test(wanted) ? digitsOf(wanted) : '';
  return ({ name, profileName = '', phone = '' }) =>
    [name, profileName].some(text => normalizeNavigationQuery(text).includes(wanted)) ||
    (digits !== '' && digitsOf(phone).includes(digits));
}

function digitsOf(text: string): string {
  return text.replace(/\D/g, '');
}
