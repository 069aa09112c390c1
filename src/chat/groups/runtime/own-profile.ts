import { pauseLeft } from '@/basics/pause';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { loadProfileCover, type ProfileCoverImage } from '@/model/contacts/own-profile/cover';
import { loadOwnProfilePhoto } from '@/model/contacts/own-profile/photo';
import { loadSettings } from '@/model/contacts/own-profile/settings';
import type { GroupHub } from '../hub/group-hub';

/** How the members of groups see the user. */
type GroupProfileRecord = { name: string; revision: number; photo?: string; cover?: ProfileCoverImage };

/** A profile that the server didn't take is not sent again for so long: a picture makes it large. */
const PAUSE_MS = 60_000;

/** Tells the server what the profile shows of itself, once after each change. */
export class OwnProfilePublication {
  /** What the server has taken last. */
  private accepted = '';
  private isCurrent = false;
  private notBefore = 0;

  constructor(private readonly hub: GroupHub) {}

  /** The name or a picture may be another one. */
  changed(): void {
    this.isCurrent = false;
    this.notBefore = 0;
  }

  /** `mayGoOn` is asked after every wait. */
  async publish(mayGoOn: () => boolean): Promise<void> {
    if (this.isCurrent || pauseLeft(this.notBefore, PAUSE_MS) > 0) return;
    this.isCurrent = true;
    try {
      const record = await readRecord(this.hub);
      if (!mayGoOn()) return;
      const text = record && JSON.stringify(record);
      if (!text || text === this.accepted) return;
      await this.hub.api.groupRequest('/api/groups/profile', record);
      if (mayGoOn()) this.accepted = text;
    } catch (failure) {
      this.isCurrent = false;
      this.notBefore = Date.now() + PAUSE_MS;
      throw failure;
    }
  }
}

/** Nothing before the user has a name. */
async function readRecord(hub: GroupHub): Promise<GroupProfileRecord | undefined> {
  const settings = await loadSettings();
  if (!settings) return undefined;
  const { identity } = hub;
  const [photo, cover] = await Promise.all([loadOwnProfilePhoto(identity), loadProfileCover(identity)]);
  // The name is that of whoever is signed in.
  const open = await nativeProfile.inspectIdentity();
  if (!open || !hub.sameDirectoryIdentity(open)) return undefined;
  return {
    name: settings.displayName,
    revision: Math.max(settings.profileRevision ?? 0, photo?.revision ?? 0),
    ...(photo && { photo: photo.photo }),
    ...(cover && { cover }),
  };
}
