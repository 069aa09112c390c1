import type { Contact } from './contact-record';

const nameRevision = (contact: Contact) => contact.profileRevision ?? -1;
const photoRevision = (contact: Contact) => contact.profilePhotoRevision ?? nameRevision(contact);

/**
 * The entry for a contact that a user or an invitation saves over the known one. `given` may be an older copy: a name or
 * picture that the peer published since then stays, and what differs from the known entry counts as the user's own choice.
 */
export function updatedContact(known: Contact | undefined, given: Contact): Contact {
  const updated: Contact = { ...known, ...given, mode: 'vps-relay' };
  if (known?.testSlot !== undefined) updated.testSlot = known.testSlot;

  if (known && nameRevision(known) > nameRevision(given)) {
    updated.profileName = known.profileName;
    updated.profileRevision = known.profileRevision;
    // A copy from before the first profile can't tell whose choice its name was; who renames a contact marks it.
    const isPublished = given.profileName === undefined || given.name === given.profileName;
    if (!given.nameIsCustom && isPublished) updated.name = known.name;
  }
  if (known?.nameIsCustom || (known && known.name !== updated.name)) updated.nameIsCustom = true;

  if (known && photoRevision(known) > photoRevision(given)) {
    updated.profilePhoto = known.profilePhoto;
    updated.profilePhotoRevision = known.profilePhotoRevision;
  }
  if (given.photo === '' || (given.photoIsCustom === false && given.photo === given.profilePhoto)) {
    updated.photo = known?.profilePhoto ?? given.profilePhoto ?? '';
    updated.photoIsCustom = false;
  } else if (known && known.photo !== given.photo) {
    updated.photoIsCustom = true;
  }
  return updated;
}
