import { loadOwnProfilePhoto } from '@/model/contacts/own-profile/photo';
import { loadSettings } from '@/model/contacts/own-profile/settings';
import type { ContactProfile } from '@/model/contacts/published-profile';
import type { Messenger } from '../messenger/messenger';
import { inBackground } from './background-work';
import { withShown } from './contact-profiles';

/** So many chats hear of the own profile in one run, and at a time. */
const WINDOW = 12;
const AT_ONCE = 3;

export const profileAnnouncementsOperations = {
  /** Tells some contacts of the own name and photo; the next run goes on with the others. Each chat knows what it has sent. */
  announceProfileMetadata(this: Messenger): void {
    inBackground(this, 'announcement', async () => {
      const profile = await this.readOwnProfile();
      const open = [...this.dialogs.values()].filter(({ initialized }) => initialized);
      if (!profile || open.length === 0) return;
      const start = this.announcementCursor < open.length ? this.announcementCursor : 0;
      this.announcementCursor = start + WINDOW;
      const chosen = withShown(open, start, WINDOW, ({ contact }) => contact.publicKey === this.visiblePeer);
      for (let at = 0; at < chosen.length; at += AT_ONCE) {
        const tellings = chosen.slice(at, at + AT_ONCE).map(async ({ conversation, contact }) => {
          // A chat that was closed meanwhile tells nobody.
          const isOnline = this.presence.get(contact.publicKey)?.state === 'online';
          await conversation.announceProfile(profile, isOnline).catch(() => {});
        });
        await Promise.all(tellings);
      }
    });
  },

  /** What contacts see of the user; nothing before there is a name. Read again only after a change. */
  readOwnProfile(this: Messenger): Promise<ContactProfile | undefined> {
    this.ownProfile ??= readOwnProfile(this).catch(failure => {
      this.ownProfile = undefined;
      throw failure;
    });
    return this.ownProfile;
  },
};

async function readOwnProfile({ identity }: Messenger): Promise<ContactProfile | undefined> {
  const settings = await loadSettings();
  if (!settings) return undefined;
  const own = await loadOwnProfilePhoto(identity!);
  return {
    name: settings.displayName,
    revision: Math.max(settings.profileRevision ?? 0, own?.revision ?? 0),
    previousNames: settings.profilePreviousNames ?? [],
    ...(own && { photo: own.photo }),
  };
}
