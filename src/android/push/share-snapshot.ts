import { encodeUtf8 } from '@/core/crypto/codecs';
import type { Contact } from '@/model/contacts/contact-record';
import { type GroupPeople, groupAudience } from '@/model/messages/groups/group-record';

const MOST_CONTACTS = 30;
const MOST_GROUPS = 50;
const MOST_ROWS = 30;
const MOST_BYTES = 72_000;
/** From this length on a photo is left out. */
const LONGEST_PHOTO = 90_000;

type ShareContact = Pick<Contact, 'publicKey' | 'photo' | 'profilePhoto'>;

type Member = { readonly publicKey: string; readonly epoch: string };

export type ShareGroup = GroupPeople & {
  readonly id: string;
  readonly title: string;
  readonly revision: number;
  readonly state: string;
  readonly purpose?: unknown;
  readonly photo?: string | undefined;
};

type GroupRow = Pick<ShareGroup, 'id' | 'title' | 'revision'> & { readonly members: readonly Member[] };
type AvatarRow = { readonly kind: 'peer' | 'group'; readonly id: string; readonly photo: string };

export type ShareSnapshot = { readonly groups: readonly GroupRow[]; readonly avatars: readonly AvatarRow[] };

type Known = { readonly row: GroupRow; readonly bytes: number; readonly members: readonly Member[] };

/**
 * Gives a function that picks what the system's share sheet shows of the profile. As long as nothing of it has changed the
 * lists are the same objects, and needn't be handed over again.
 */
export function createSystemShareSnapshot() {
  const known = new WeakMap<ShareGroup, Known>();
  let shownOwner: string | undefined;
  let rows: readonly GroupRow[] = [];
  let avatars: readonly AvatarRow[] = [];

  function rowOf(group: ShareGroup): Known {
    const { id, title, revision, members } = group;
    const held = known.get(group);
    const isSame =
      held?.members === members && held.row.id === id && held.row.title === title && held.row.revision === revision;
    if (isSame) return held;
    const row = {
      id,
      title,
      revision,
      members: groupAudience(group).map(({ publicKey, epoch }) => ({ publicKey, epoch })),
    };
    const fresh = { row, bytes: encodeUtf8(JSON.stringify(row)).length, members };
    known.set(group, fresh);
    return fresh;
  }

  function groupRows(groups: readonly ShareGroup[]): GroupRow[] {
    const taken: GroupRow[] = [];
    let total = 0;
    for (const group of groups) {
      if (taken.length === MOST_ROWS) break;
      const { row, bytes } = rowOf(group);
      // A smaller one may still have room.
      if (total + bytes > MOST_BYTES) continue;
      total += bytes;
      taken.push(row);
    }
    return taken;
  }

  return (owner: string, contacts: readonly ShareContact[], groups: readonly ShareGroup[]): ShareSnapshot => {
    const isSameOwner = owner === shownOwner;
    const shared = groups
      .filter(
        ({ purpose, state, members }) =>
          !purpose && state === 'active' && members.some(({ publicKey }) => publicKey === owner),
      )
      .slice(0, MOST_GROUPS);
    const fresh = groupRows(shared);
    if (!isSameOwner || !hasSameItems(fresh, rows)) rows = fresh;

    const before = new Map(isSameOwner ? avatars.map(avatar => [avatar.kind + avatar.id, avatar]) : []);
    const pictures = [
      ...contacts.slice(0, MOST_CONTACTS).map(({ publicKey: id, photo, profilePhoto }) => ({
        ...{ kind: 'peer' as const, id },
        // A photo that the user took away hides the contact's own.
        photo: photo ?? profilePhoto ?? '',
      })),
      ...shared.map(({ id, photo = '' }) => ({ kind: 'group' as const, id, photo })),
    ].flatMap(avatar => {
      const held = before.get(avatar.kind + avatar.id);
      if (held?.photo === avatar.photo) return held;
      return isSharedPhoto(avatar.photo) ? avatar : [];
    });
    if (!isSameOwner || !hasSameItems(pictures, avatars)) avatars = pictures;
    shownOwner = owner;
    return { groups: rows, avatars };
  };
}

function hasSameItems(one: readonly unknown[], other: readonly unknown[]): boolean {
  return one.length === other.length && one.every((item, place) => item === other[place]);
}

function isSharedPhoto(photo: string): boolean {
  return photo.length < LONGEST_PHOTO && /^data:image\/(jpeg|png|webp);base64,[A-Za-z0-9+/]+={0,2}$/.test(photo);
}
