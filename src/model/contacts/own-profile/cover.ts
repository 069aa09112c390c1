import { createListeners } from '@/basics/listeners';
import { isRecord } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { hex } from '@/core/crypto/codecs';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { getIdentity, random } from '@/core/crypto/profile/native-profile';
import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import { createProfileReadCache } from '@/core/crypto/profile/profile-read-cache';
import { compareProfileCovers, type ProfileCover, parseProfileCover } from '@/core/formats/special-content';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import type { Group } from '@/model/messages/groups/group-record';
import { keyValueStore } from '@/platform/key-value-store';
import { accountChanged } from '../account-listeners';
import { nextRevision } from './next-revision';

/** A wide picture behind the profile, as a JPEG data URL; null once it was removed. */
export type ProfileCoverImage = { revision: string; updatedAt: number; image: string | null };

/** The own cover, and by contact the revision that was handed to their chat. */
export type OwnProfileCover = ProfileCoverImage & { sent: { [peer: string]: string } };

const IMAGE = /^data:image\/jpeg;base64,[A-Za-z0-9+/]+={0,2}$/;
const LONGEST_IMAGE = 400_000;
const PROFILE_CHANGED = 'Профиль изменился. Откройте настройки снова.';

const listeners = createListeners();
const opened = createProfileReadCache<OwnProfileCover>(cover => ({ ...cover, sent: { ...cover.sent } }));
const coverKey = (owner: string) => `roda.profile-cover.v1:${owner}`;

export function coverChanged(): void {
  listeners.notify();
}

/** Gives back the function that ends it. */
export function watchCover(listener: () => void): () => void {
  return listeners.add(listener);
}

export function parseProfileCoverImage(value: unknown, now = sharedTime()): ProfileCoverImage {
  const { revision, updatedAt } = parseProfileCover(value, now);
  const { image } = value as { image?: unknown };
  if (image !== null && !(typeof image === 'string' && image.length <= LONGEST_IMAGE && IMAGE.test(image))) {
    throw new Error('Неверная обложка профиля.');
  }
  return { revision, updatedAt, image };
}

/** The open profile's cover as it was stored, whatever the clock says today, and the key under which it stands. */
export async function readCover(): Promise<{ identity: Identity; key: string; cover: OwnProfileCover | undefined }> {
  const identity = await getIdentity();
  const key = coverKey(identity.publicKey);
  const stored = await keyValueStore.getItem(key);
  return { identity, key, cover: stored === null ? undefined : openCover(identity, stored) };
}

/** Nothing when there is no cover, or none that others would accept. */
export async function loadProfileCover(identity: Identity): Promise<ProfileCoverImage | undefined> {
  try {
    const stored = await socialLetterStorage.get(coverKey(identity.publicKey));
    return stored === null ? undefined : parseProfileCoverImage(openCover(identity, stored));
  } catch {
    return undefined;
  }
}

/** Null removes the cover, which contacts learn like a new one. `isValid` is asked until the last moment before the write. */
export async function writeCover(image: string | null, owner: string, isValid: () => boolean): Promise<void> {
  const profile = leaseProfile(PROFILE_CHANGED);
  const { identity, key } = await profile.wait(readCover());
  await socialLetterStorage.change(key, stored => {
    profile.check();
    if (identity.publicKey !== owner || !isValid()) throw new Error(PROFILE_CHANGED);
    const previous = stored === null ? undefined : openCover(identity, stored);
    const updatedAt = nextRevision(previous?.updatedAt, sharedTime());
    const cover = parseProfileCoverImage({ revision: hex(random(16)), updatedAt, image });
    return encryptLocal({ ...cover, sent: {} } satisfies OwnProfileCover, identity, random);
  });
  coverChanged();
  accountChanged();
}

/** Forgets that a removed contact had the cover: invited anew, they get it again. */
export function forgetSentCover(identity: Identity, peer: string, isDue: () => boolean): Promise<void> {
  return changeSent(identity, isDue, ({ sent }) => Object.hasOwn(sent, peer) && delete sent[peer]);
}

/** Remembers that a contact's chat has this revision, unless there is a newer one by now. */
export function rememberSentCover(
  identity: Identity,
  peer: string,
  revision: string,
  isDue: () => boolean,
): Promise<void> {
  return changeSent(identity, isDue, cover => {
    if (cover.revision !== revision) return false;
    cover.sent[peer] = revision;
    return true;
  });
}

/** `edit` says whether it has changed the copy that it is given. */
function changeSent(identity: Identity, isDue: () => boolean, edit: (cover: OwnProfileCover) => boolean) {
  return socialLetterStorage.change(coverKey(identity.publicKey), stored => {
    if (stored === null || !isDue()) return stored;
    const cover = openCover(identity, stored);
    return edit(cover) ? encryptLocal(cover, identity, random) : stored;
  });
}

/** The newest cover that a person shows in any group that the user is in. */
export function groupProfileCover(
  groups: readonly Pick<Group, 'id' | 'state' | 'members'>[],
  peer: string,
): { groupId: string; cover: ProfileCover } | undefined {
  let newest: { groupId: string; cover: ProfileCover } | undefined;
  for (const { id, state, members } of groups) {
    const cover = state === 'active' ? members.find(member => member.publicKey === peer)?.cover : undefined;
    if (cover && (!newest || compareProfileCovers(cover, newest.cover) > 0)) newest = { groupId: id, cover };
  }
  return newest;
}

function openCover(identity: Identity, stored: string): OwnProfileCover {
  return opened(identity, stored, () => {
    const value = decryptLocal(stored, identity);
    // The clock may have gone back since: what was stored once can always be read.
    const cover = parseProfileCoverImage(value, Number.POSITIVE_INFINITY);
    const { sent } = value as { sent?: unknown };
    return { ...cover, sent: isRecord(sent) ? ({ ...sent } as OwnProfileCover['sent']) : {} };
  });
}
