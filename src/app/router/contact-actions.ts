import { type AccountSettings, createSettings } from '@/core/formats/account-settings';
import { listContacts, saveContact, setContactFavorite, setContactSound } from '@/model/contacts/contact-list';
import { type ContactSection, reorderContacts } from '@/model/contacts/contact-order';
import type { Contact } from '@/model/contacts/contact-record';
import { saveSettings } from '@/model/contacts/own-profile/settings';
import type { MessengerHub } from '@/screens/shell/messenger-context';

export type ContactActionTarget = {
  hub: MessengerHub | null;
  showContacts(contacts: Contact[]): void;
  /** Takes the place of the contact with the same key in the open chat. */
  replaceContact(contact: Contact): void;
  leaveContact(publicKey: string): void;
  showSettings(settings: AccountSettings): void;
};

/** What home screen and chats do with a contact or the own profile. A failure reaches the screen that asked. */
export function contactActions(target: ContactActionTarget) {
  const { hub } = target;
  /** Shows what is stored now; the contact may be gone by then. */
  const refresh = async (publicKey: string): Promise<void> => {
    const contacts = await listContacts();
    target.showContacts(contacts);
    const contact = contacts.find(known => known.publicKey === publicKey);
    if (!contact) return;
    target.replaceContact(contact);
    const dialog = hub?.dialogs.get(publicKey);
    if (dialog) dialog.contact = contact;
  };
  return {
    async updateContact(contact: Contact) {
      await saveContact(contact);
      await refresh(contact.publicKey);
    },
    async updateFavorite({ publicKey }: Contact, favorite: boolean) {
      await setContactFavorite(publicKey, favorite);
      await refresh(publicKey);
    },
    async updateContactSound({ publicKey }: Contact, sound: boolean) {
      await setContactSound(publicKey, sound);
      await refresh(publicKey);
      hub?.updateContactSound(publicKey, sound);
    },
    async deleteContact(contact: Contact) {
      if (!hub) throw new Error('Для удаления у обоих участников подключитесь к серверу.');
      await hub.deleteContact(contact);
      target.showContacts(await listContacts());
      target.leaveContact(contact.publicKey);
    },
    async updateContactOrder(section: ContactSection, keys: readonly string[]) {
      await reorderContacts(section, keys);
      target.showContacts(await listContacts());
    },
    async saveProfile(name: string) {
      if (hub?.active) throw new Error('Сначала завершите текущий звонок.');
      const settings = createSettings(name, 'vps-relay');
      await saveSettings(settings);
      target.showSettings(settings);
    },
  };
}
