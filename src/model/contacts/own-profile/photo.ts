import { isRecord } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { getIdentity, random } from '@/core/crypto/profile/native-profile';
import { createProfileReadCache } from '@/core/crypto/profile/profile-read-cache';
import { isContactPhoto } from '@/core/formats/profile-fields';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { accountChanged } from '../account-listeners';
import { INVALID_CONTACT } from '../contact-record';
import { PROFILE_CHANGED, requireOpenProfile } from '../open-profile';
import { isProfileRevision } from '../published-profile';
import { nextRevision } from './next-revision';

/** The empty text stands for no picture. */
export type OwnProfilePhoto = { photo: string; revision: number };

/**
 * What all devices of a person know of their photo: when it last changed, and whether there has been none since. A device
 * where an older one was chosen has this in its place.
 */
export type OwnPhotoMark = { revision: number; photo?: '' };

// Every read is checked anew, which copies it.
const opened = createProfileReadCache<unknown>(record => record);
const photoKey = (owner: string) => `roda.own-profile-photo.v1:${owner}`;

/** Nothing when there is no record, or none that contacts would accept. */
export async function loadOwnProfilePhoto(identity: Identity): Promise<OwnProfilePhoto | undefined> {
  try {
    const stored = await socialLetterStorage.get(photoKey(identity.publicKey));
    if (stored === null) return undefined;
    return checkPhoto(opened(identity, stored, () => decryptLocal(stored, identity)));
  } catch {
    return undefined;
  }
}

export async function loadOwnPhotoMark(identity: Identity): Promise<OwnPhotoMark | undefined> {
  return openMark(await socialLetterStorage.get(photoKey(identity.publicKey)), identity);
}

/** Nothing for what isn't one, or comes from a clock that ran ahead. */
export function parsePhotoMark(value: unknown): OwnPhotoMark | undefined {
  if (!isRecord(value) || !isProfileRevision(value.revision, sharedTime())) return undefined;
  return { revision: value.revision, ...(value.photo === '' && { photo: '' }) };
}

/** Lets go of the photo of this device when it was changed later on another one. */
export async function joinPhotoMark(mark: OwnPhotoMark, identity: Identity): Promise<void> {
  let isNews = false;
  await socialLetterStorage.change(photoKey(identity.publicKey), stored => {
    requireOpenProfile(identity);
    isNews = (openMark(stored, identity)?.revision ?? -1) < mark.revision;
    return isNews ? encryptLocal(mark, identity, random) : stored;
  });
  if (isNews) accountChanged();
}

function openMark(stored: string | null, identity: Identity): OwnPhotoMark | undefined {
  try {
    return stored === null ? undefined : parsePhotoMark(opened(identity, stored, () => decryptLocal(stored, identity)));
  } catch {
    return undefined;
  }
}

/** `owner` is the profile for which the picture was chosen: once another one is open, nothing is stored. */
export async function saveOwnProfilePhoto(photo: string, owner: string): Promise<void> {
  const identity = await getIdentity();
  if (identity.publicKey !== owner) throw new Error(PROFILE_CHANGED);
  await socialLetterStorage.change(photoKey(owner), stored => {
    requireOpenProfile(identity);
    const previous = stored === null ? undefined : decryptLocal(stored, identity);
    const revision = nextRevision(isRecord(previous) ? previous.revision : undefined, sharedTime());
    return encryptLocal(checkPhoto({ photo, revision }), identity, random);
  });
  accountChanged();
}

function checkPhoto(value: unknown): OwnProfilePhoto {
  if (!isRecord(value) || !isContactPhoto(value.photo) || !isProfileRevision(value.revision, sharedTime())) {
    throw new Error(INVALID_CONTACT);
  }
  return { photo: value.photo, revision: value.revision };
}
