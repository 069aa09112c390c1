import { readDeviceToken } from '@/account/vault/account-record';
import { createSystemShareSnapshot, type ShareGroup, type ShareSnapshot } from '@/android/push/share-snapshot';
import { isIdentifier } from '@/basics/record-checks';
import { createSerialQueue } from '@/basics/serial-queue';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import type { Language } from '@/core/i18n/language';
import { type Contact, isPerson } from '@/model/contacts/contact-record';
import type { SystemShareModule } from '@/native/system-share';
import { palette, type ThemeId } from '@/ui/theme/themes';

const MOST_CONTACTS = 30;

export type ShareSituation = {
  isSignedIn: boolean;
  /** Nothing until its chats are known. */
  hub: Messenger | undefined;
  contacts: readonly Contact[];
  groups: readonly ShareGroup[];
  language: Language;
  theme: ThemeId;
  isProtected: boolean;
};

/** To whom something can be shared: in the order of the chats. */
export function shareContacts(hub: Messenger): Contact[] {
  const contacts: Contact[] = [];
  for (const { contact, initialized } of hub.dialogs.values()) {
    if (contacts.length === MOST_CONTACTS) break;
    if (initialized && isPerson(contact) && !hub.blocked.has(contact.publicKey)) contacts.push(contact);
  }
  return contacts;
}

/**
 * Tells the system's share sheet who is signed in, and to whom they can send something. It gets the profile's keys, as it seals
 * and sends by itself: they are never logged. `settled` resolves when it has the newest.
 */
export function createShareContext(native: SystemShareModule) {
  const queue = createSerialQueue();
  const snapshot = createSystemShareSnapshot();
  let latest = 0;
  let sent: string | undefined;
  let sentAvatars: ShareSnapshot['avatars'] | undefined;
  let sentKeys: string | undefined;

  async function send(
    { isSignedIn, hub, contacts, groups, language, theme, isProtected }: ShareSituation,
    isLatest: () => boolean,
  ) {
    if (!isSignedIn) {
      await native.setContext(null);
      sent = undefined;
      sentAvatars = undefined;
      sentKeys = undefined;
      return;
    }
    const { identity, instance, url } = hub ?? {};
    if (!identity || !isIdentifier(instance, 32) || !url) return;
    const { publicKey: owner, secretKey, historyKey } = identity;
    const token = await readDeviceToken(identity, url);
    if (!token || !isLatest()) return;
    const { groups: rows, avatars } = snapshot(owner, contacts, groups);
    const context = JSON.stringify({
      owner,
      instance,
      secretKey,
      historyKey,
      url,
      token,
      contacts: contacts.map(({ publicKey, name, pairEpoch, favorite }) => ({
        publicKey,
        name,
        ...(pairEpoch && { epoch: pairEpoch }),
        ...(favorite && { favorite }),
      })),
      groups: rows,
      language,
      theme: palette(theme),
      dark: theme === 'dark',
      protected: isProtected,
    });
    if (context !== sent) {
      await native.setContext(context);
      sent = context;
    }
    const keys = [owner, secretKey, historyKey].join(':');
    if (keys !== sentKeys) sentAvatars = undefined;
    sentKeys = keys;
    if (!native.setAvatars || avatars === sentAvatars || !isLatest()) return;
    await native.setAvatars(owner, JSON.stringify(avatars));
    if (isLatest()) sentAvatars = avatars;
  }

  return {
    /** What is sent still when this is called stops before its next step. */
    update(situation: ShareSituation): void {
      const own = ++latest;
      const isLatest = () => own === latest;
      void queue.run('', async () => {
        // The next change sends what could not be sent now.
        if (isLatest()) await send(situation, isLatest).catch(() => {});
      });
    },
    settled: () => queue.idle(''),
  };
}
