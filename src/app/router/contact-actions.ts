/*
 * Turns what people do with contacts and their own profile into changes of the stored data,
 * followed by a refresh of the copy that screens read. The refresh waits for the change, so a
 * failed change rejects before it and the screens keep what they had. The messenger is asked for
 * its state at the time of each action, so the object stays usable when the hub changes.
 */
import { createSettings } from '@/core/formats/account-settings';
import { contactBook } from '@/model/contacts/contact-book';
import { changeContact, setContactFavorite, setContactSound } from '@/model/contacts/contact-list';
import { reorderContacts } from '@/model/contacts/contact-order';
import { ownSettings } from '@/model/contacts/own-profile/own-settings';
import { saveSettings } from '@/model/contacts/own-profile/settings';
import type { MessengerSource } from '@/screens/shell/messenger-context';
import type { ContactActions, HomeScreenProps } from '@/screens/shell/screen-properties';

type Actions = ContactActions & Pick<HomeScreenProps, 'onReorder' | 'onSaveProfile'>;

/**
 * What home screen and chats do with a contact or the own profile. Each ends when all screens show it; a failure reaches
 * the one that asked.
 */
export function contactActions(messenger: MessengerSource): Actions {
  return {
    async onUpdate({ publicKey }, changes) {
      await changeContact(publicKey, changes);
      await contactBook.refresh();
    },
    async onFavorite({ publicKey }, favorite) {
      await setContactFavorite(publicKey, favorite);
      await contactBook.refresh();
    },
    async onSound({ publicKey }, sound) {
      await setContactSound(publicKey, sound);
      await contactBook.refresh();
    },
    async onDelete(contact) {
      const { hub } = messenger.current();
      // Deleting works on both sides and so needs a hub. Without one it fails here, before
      // anything is removed.
      if (!hub) throw new Error('Для удаления у обоих участников подключитесь к серверу.');
      await hub.removal.deleteContact(contact);
      await contactBook.refresh();
    },
    async onReorder(section, keys) {
      await reorderContacts(section, keys);
      await contactBook.refresh();
    },
    async onSaveProfile(name) {
      // Checked before saving, so during a call the settings stay untouched.
      if (messenger.current().hub?.calls.active) throw new Error('Сначала завершите текущий звонок.');
      await saveSettings(createSettings(name, 'vps-relay'));
      // The name belongs to the own settings, not to the contact book.
      await ownSettings.refresh();
    },
  };
}
