import { isIntegerWithin, isRecord } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { MOST_PREVIOUS_NAMES } from '@/core/formats/account-settings';
import { isProfileName, isPublishedPhoto } from '@/core/formats/profile-fields';
import { assertPairWritable } from '@/core/storage/history/pair-state';
import { changeContacts, mapContacts, queueContactWrite } from './contact-list';
import { type Contact, INVALID_CONTACT } from './contact-record';
import { PROFILE_CHANGED } from './open-profile';

/** What people tell their contacts about themselves. The revision is the time of the last change. */
export type ContactProfile = {
  /** The empty text for no picture; absent when the profile says nothing about one. */
  photo?: string;
  name: string;
  revision: number;
  /** Tells contacts which names were published, and which a user chose for the contact. */
  previousNames: string[];
};

/** How far a clock may run ahead before its times count as wrong. */
const CLOCK_TOLERANCE_MS = 300_000;

export function isProfileRevision(value: unknown, now: number): value is number {
  return isIntegerWithin(value, 0, now + CLOCK_TOLERANCE_MS);
}

export function parseContactProfile(value: unknown, now = sharedTime()): ContactProfile {
  if (
    !isRecord(value) ||
    !isProfileName(value.name) ||
    !isProfileRevision(value.revision, now) ||
    !Array.isArray(value.previousNames) ||
    value.previousNames.length > MOST_PREVIOUS_NAMES ||
    !value.previousNames.every(isProfileName) ||
    !(value.photo === undefined || isPublishedPhoto(value.photo))
  ) {
    throw new Error(INVALID_CONTACT);
  }
  const { photo, name, revision, previousNames } = value;
  return { ...(photo !== undefined && { photo }), name, revision, previousNames: [...new Set(previousNames)] };
}

/**
 * Brings a peer's published profile into the contact list. It counts only for the pairing under which it came, and while
 * `isStillOwner` accepts the open profile.
 */
export function applyContactProfile(
  peer: string,
  profile: ContactProfile,
  pairEpoch: string | undefined,
  isStillOwner: (owner: string) => boolean = () => true,
): Promise<void> {
  return queueContactWrite(async () => {
    const identity = await getIdentity();
    await changeContacts(identity, contacts => {
      if (!isStillOwner(identity.publicKey)) throw new Error(PROFILE_CHANGED);
      assertPairWritable(identity.publicKey, peer, pairEpoch);
      return mapContacts(contacts, contact =>
        contact.publicKey === peer && contact.pairEpoch === pairEpoch ? withProfile(contact, profile) : contact,
      );
    });
  });
}

/** The entry after a published profile: what the user chose stays shown. Gives back `contact` when the profile is no news. */
export function withProfile(contact: Contact, profile: ContactProfile): Contact {
  const { name, revision, photo, previousNames } = profile;
  const hasNews = (contact.profileRevision ?? -1) < revision;
  const heldPhoto =
    contact.profilePhotoRevision ?? (contact.profilePhoto === undefined ? -1 : (contact.profileRevision ?? -1));
  const isLostPhoto = heldPhoto === revision && !contact.photo && photo !== '' && photo === contact.profilePhoto;
  const hasNewPhoto = photo !== undefined && (heldPhoto < revision || isLostPhoto);
  if (!hasNews && !hasNewPhoto) return contact;

  const next = { ...contact };
  if (contact.profilePhoto !== undefined) next.profilePhotoRevision ??= contact.profileRevision ?? 0;
  if (hasNewPhoto) {
    next.photoIsCustom = Boolean(contact.photo) && (contact.photoIsCustom ?? contact.photo !== contact.profilePhoto);
    if (!next.photoIsCustom) next.photo = photo;
    next.profilePhoto = photo;
    next.profilePhotoRevision = revision;
  }
  if (hasNews) {
    const published = [name, contact.profileName, ...previousNames];
    next.nameIsCustom = contact.nameIsCustom ?? !published.includes(contact.name);
    if (!next.nameIsCustom) next.name = name;
    next.profileName = name;
    next.profileRevision = revision;
  }
  return next;
}
