/*
 * Gives the hub pictures as data URLs. A wallpaper is looked for among the loads in `wallpapers`,
 * then in a sealed record in storage, and last at the server, whose reply is sealed for the next
 * start. Covers are asked of the server on each call. As a group can change during a wait, what
 * was loaded for it is handed out only after the revision and the membership epoch seen at the
 * start have been compared with the list again.
 */
import { isRecord } from '@/basics/record-checks';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { isJpegPhoto } from '@/core/formats/jpeg-photo';
import { isModestPicture } from '@/core/formats/profile-fields';
import type { ProfileCover } from '@/core/formats/special-content';
import { parseProfileCoverImage } from '@/model/contacts/own-profile/cover';
import { type Group, memberEpoch } from '@/model/messages/groups/group-record';
import { membershipKeys } from '../conversation/membership-keys';
import { listedGroup } from '../members/server-change';
import type { GroupHub } from './group-hub';

export const picturesOperations = {
  /** The group's wallpaper as a data URL; the empty text without one. It is fetched once for each revision. */
  async wallpaper(this: GroupHub, groupId: string): Promise<string> {
    const group = listedGroup(this, groupId);
    const epoch = group && memberEpoch(group, this.publicKey);
    if (group?.state !== 'active' || epoch === undefined || !group.hasWallpaper) return '';
    const revision = group.wallpaperRevision ?? 0;
    const known = this.wallpapers.get(groupId);
    // The value is a promise, so a call during a load joins it. Another revision or epoch starts a
    // load of its own.
    if (known?.revision === revision && known.epoch === epoch) return known.value;

    const check = () => {
      const now = listedGroup(this, groupId);
      // A newer load takes the place in the map, which makes the older one fail here at its next
      // check.
      const isCurrent =
        !this.closed &&
        this.wallpapers.get(groupId) === load &&
        now?.state === 'active' &&
        (now.wallpaperRevision ?? 0) === revision &&
        memberEpoch(now, this.publicKey) === epoch;
      if (!isCurrent) throw new Error('Chat wallpaper changed.');
    };
    // On a later turn: by then the load is known by its name.
    const value = Promise.resolve().then(() => loadWallpaper(this, groupId, epoch, revision, check));
    const load = { revision, epoch, value };
    this.wallpapers.set(groupId, load);
    try {
      return await value;
    } catch (failure) {
      // A failed load must not stay, or later calls would get the same failure again. A newer load
      // in its place is left alone.
      if (this.wallpapers.get(groupId) === load) this.wallpapers.delete(groupId);
      throw failure;
    }
  },

  /** The group's cover as a data URL; the empty text without one. */
  async cover(this: GroupHub, groupId: string, signal?: AbortSignal): Promise<string> {
    this.assertOpen();
    const find = () => listedGroup(this, groupId);
    const group = find();
    const epoch = group && memberEpoch(group, this.publicKey);
    if (group?.state !== 'active' || epoch === undefined) throw new Error('Нет доступа к общему чату.');
    if (!group.hasCover) return '';
    // A copy of the values at the start, to compare with after the wait.
    const identity = { ...this.identity };
    const revision = group.coverRevision ?? 0;
    const path = `/api/groups/cover?groupId=${encodeURIComponent(groupId)}&revision=${revision}`;
    const reply = await this.api.groupRequest(path, undefined, signal);
    this.assertOpen();
    const isCurrent = (now: Group | undefined) =>
      now?.state === 'active' &&
      now.hasCover &&
      (now.coverRevision ?? 0) === revision &&
      memberEpoch(now, this.publicKey) === epoch;
    // If the list goes from cover revision 2 to 3 during the request, the reply for 2 ends here,
    // however good it is.
    if (signal?.aborted || !isCurrent(find()) || !this.sameDirectoryIdentity(identity)) {
      throw new Error('Состав или настройки чата изменились. Обновите чат.');
    }
    const photo = pictureOf(reply, revision);
    // The empty text fails as well: the list said that there is a cover. A wallpaper may be empty.
    if (!photo) throw new Error('Неверная обложка профиля.');
    return photo;
  },

  /** The cover of a member's own profile as a data URL; nothing when they have another one by now. */
  async profileCover(
    this: GroupHub,
    groupId: string,
    peer: string,
    { revision, updatedAt }: ProfileCover,
    signal: AbortSignal,
  ): Promise<string | undefined> {
    const path = `/api/groups/profile-cover?groupId=${groupId}&peer=${peer}&revision=${revision}`;
    const cover = parseProfileCoverImage(await this.api.groupRequest(path, undefined, signal));
    this.assertOpen();
    // The revision alone is not enough: a cover with the same number but another time is not the
    // one meant.
    const isMeant = cover.revision === revision && cover.updatedAt === updatedAt;
    return isMeant && cover.image && isModestPicture(cover.image) ? cover.image : undefined;
  },
};

async function loadWallpaper(
  { storage, identity, publicKey, api, random }: GroupHub,
  groupId: string,
  epoch: string,
  revision: number,
  check: () => void,
): Promise<string> {
  const key = membershipKeys(publicKey, groupId, epoch).wallpaper;
  const stored = await storage.get(key);
  check();
  // A record of another revision counts as none, so it is fetched anew and written over. The empty
  // text is a kept picture, hence the comparison with undefined.
  const kept = stored === null ? undefined : pictureOf(openPicture(stored, identity), revision);
  if (kept !== undefined) return kept;

  const path = `/api/groups/wallpaper?groupId=${encodeURIComponent(groupId)}&revision=${revision}`;
  const reply = await api.groupRequest(path);
  check();
  const photo = pictureOf(reply, revision);
  if (photo === undefined) throw new Error('Invalid chat wallpaper.');
  await storage.change(key, () => {
    // Time may have passed before the write, and an overtaken load must not replace the picture of
    // a newer one.
    check();
    return encryptLocal({ revision, photo }, identity, random);
  });
  check();
  return photo;
}

/**
 * A record that can't be opened counts as none, so the picture is fetched again instead of failing
 * for good.
 */
function openPicture(text: string, identity: GroupHub['identity']): unknown {
  try {
    return decryptLocal(text, identity);
  } catch {
    return undefined;
  }
}

/** The picture of a record; nothing for one of another revision, or that is no picture. */
function pictureOf(value: unknown, revision: number): string | undefined {
  return isRecord(value) && value.revision === revision && isJpegPhoto(value.photo) ? value.photo : undefined;
}
