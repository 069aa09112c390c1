import type { AndroidPushPolicy } from '@/android/push/registration';
import { readBlockedContacts } from '@/chat/personal/messenger/blocked-contacts';
import { language } from '@/core/i18n/language';
import { listContacts } from '@/model/contacts/contact-list';
import { loadAlertPreferences } from '@/ui/sounds/alert-preferences';

/** What the user has chosen, for messages that come while the app isn't running. */
export async function androidPushPolicy(): Promise<AndroidPushPolicy> {
  const { sound, incomingMessages } = await loadAlertPreferences();
  const [contacts, blocked] = await Promise.all([listContacts(), readBlockedContacts()]);
  const blockedKeys = new Set(blocked.map(({ publicKey }) => publicKey));
  const peers = contacts
    .filter(({ publicKey }) => !blockedKeys.has(publicKey))
    .map(({ publicKey: key, notificationSound }) =>
      notificationSound === undefined ? { key } : { key, sound: notificationSound },
    );
  return { sound, incomingMessages, language: language(), peers, mutedGroups: [] };
}
