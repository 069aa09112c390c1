import type { AndroidPushPolicy } from '@/android/push/registration';
import { parseDirectory } from '@/chat/groups/hub/directory-merge';
import { groupStorage } from '@/chat/groups/storage/group-storage';
import { openRecord } from '@/chat/groups/storage/sealed-record';
import { readBlockedContacts } from '@/chat/personal/messenger/blocked-contacts';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { groupsKey } from '@/core/crypto/profile/stored-keys';
import { language } from '@/core/i18n/language';
import { listContacts } from '@/model/contacts/contact-list';
import { loadAlertPreferences } from '@/ui/sounds/alert-preferences';

/** What the user has chosen, for messages that come while the app isn't running. */
export async function androidPushPolicy(): Promise<AndroidPushPolicy> {
  const { sound, incomingMessages } = await loadAlertPreferences();
  const [contacts, blocked, groups] = await Promise.all([listContacts(), readBlockedContacts(), storedGroups()]);
  const blockedKeys = new Set(blocked.map(({ publicKey }) => publicKey));
  const peers = contacts
    .filter(({ publicKey }) => !blockedKeys.has(publicKey))
    .map(({ publicKey: key, notificationSound }) =>
      notificationSound === undefined ? { key } : { key, sound: notificationSound },
    );
  const mutedGroups = groups.filter(({ muted, purpose }) => muted || purpose?.tool === 'point').map(({ id }) => id);
  return { sound, incomingMessages, language: language(), peers, mutedGroups };
}

async function storedGroups() {
  const identity = await getIdentity();
  const stored = await groupStorage.get(groupsKey(identity.publicKey));
  return parseDirectory(await openRecord(stored, identity));
}
