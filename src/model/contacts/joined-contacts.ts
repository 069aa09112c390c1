import type { UnknownRecord } from '@/basics/record-checks';
import type { Contact } from './contact-record';

/** What a person has set for a contact before they set anything. */
const UNSET: UnknownRecord = { favorite: false, note: '', phone: '', birthday: '' };

/**
 * One list of two that a person's phones have of the same contacts. `copies` are the lists that both phones once had, the
 * oldest first: what stands in one of them gives way to what is newer. Pictures that the user chose stay on their phone.
 * `isMetAnew`: this phone knows a newer pairing than an own entry names, which an earlier list has brought.
 */
export function joinContacts(
  here: readonly Contact[],
  there: readonly Contact[],
  copies: readonly (readonly Contact[])[],
  isMetAnew: (contact: Contact) => boolean,
): Contact[] {
  const own = byKey(here);
  const others = byKey(there);
  const known = copies.map(byKey);
  // Whoever was removed and met anew has another pairing than in the copies.
  const isIn =
    ({ publicKey, pairEpoch }: Contact) =>
    (copy: ReadonlyMap<string, Contact>) =>
      copy.has(publicKey) && copy.get(publicKey)!.pairEpoch === pairEpoch;
  const isRemovedThere = (contact: Contact) => known.length > 0 && known.every(isIn(contact)) && !isMetAnew(contact);
  const added = here.filter(contact => !others.has(contact.publicKey) && !isRemovedThere(contact));
  const shared = there.flatMap(contact => {
    const { publicKey } = contact;
    const same = own.get(publicKey);
    // The last copy may lack them because it is the upload that said so.
    if (!same) return known.some(isIn(contact)) ? [] : [contact];
    return [
      joinContact(
        same,
        contact,
        known.map(copy => copy.get(publicKey)),
      ),
    ];
  });
  return [...added, ...shared];
}

function byKey(contacts: readonly Contact[]): ReadonlyMap<string, Contact> {
  return new Map(contacts.map(contact => [contact.publicKey, contact]));
}

function joinContact(here: Contact, there: Contact, copies: readonly (Contact | undefined)[]): Contact {
  // Whoever was removed and met anew has nothing of the first pairing.
  if (here.pairEpoch && there.pairEpoch && here.pairEpoch !== there.pairEpoch) {
    return newer('pairEpoch', here, there, copies);
  }
  const members = new Set([...Object.keys(there), ...Object.keys(here)]) as Set<keyof Contact>;
  const joined = Object.fromEntries(
    // The time of typing goes with what was typed.
    [...members].map(member => [member, newer(member.replace(/At$/, ''), here, there, copies)[member]]),
  ) as Contact;
  return { ...joined, ...joinName(here, there, copies), ...joinPicture(here, there) };
}

/**
 * Whose value of a member came later: by the time at which it was typed, or else by the copies. Of two that are both new
 * to these, an empty one gives way, and then the other phone's.
 */
function newer(member: string, here: Contact, there: Contact, copies: readonly (Contact | undefined)[]): Contact {
  const typedAt = (contact: UnknownRecord) => Number(contact[`${member}At`] ?? 0);
  if (typedAt(here) !== typedAt(there)) return typedAt(here) > typedAt(there) ? here : there;
  const held = (contact: UnknownRecord | undefined) => contact?.[member] ?? UNSET[member];
  const known = copies.map(held);
  const age = (contact: Contact) => {
    const place = known.lastIndexOf(held(contact));
    return place < 0 ? known.length : place;
  };
  if (age(here) !== age(there)) return age(here) > age(there) ? here : there;
  return held(here) === UNSET[member] ? there : here;
}

/** A name that the user chose stands before a published one. */
function joinName(
  here: Contact,
  there: Contact,
  copies: readonly (Contact | undefined)[],
): Pick<Contact, 'name' | 'nameIsCustom' | 'profileName' | 'profileRevision'> {
  const published = (there.profileRevision ?? -1) > (here.profileRevision ?? -1) ? there : here;
  const chosen = [here, there].filter(contact => contact.nameIsCustom);
  const { name, nameIsCustom } = chosen.length === 2 ? newer('name', here, there, copies) : (chosen[0] ?? published);
  const { profileName, profileRevision } = published;
  return { name, nameIsCustom, profileName, profileRevision };
}

function joinPicture(
  here: Contact,
  there: Contact,
): Pick<Contact, 'photo' | 'photoIsCustom' | 'profilePhoto' | 'profilePhotoRevision'> {
  const { photo, photoIsCustom, profilePhoto, profilePhotoRevision } = here;
  if (pictureRevision(there) <= pictureRevision(here)) {
    return { photo, photoIsCustom, profilePhoto, profilePhotoRevision };
  }
  const isChosen = Boolean(photo) && (photoIsCustom ?? photo !== profilePhoto);
  return {
    photo: isChosen ? photo : there.profilePhoto,
    photoIsCustom: isChosen,
    profilePhoto: there.profilePhoto,
    profilePhotoRevision: there.profilePhotoRevision,
  };
}

/** A vault leaves published pictures out when there is no room for them. */
function pictureRevision({ profilePhoto, profilePhotoRevision, profileRevision }: Contact): number {
  return profilePhoto === undefined ? -1 : (profilePhotoRevision ?? profileRevision ?? -1);
}
