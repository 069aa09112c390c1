import { useEffect } from 'react';
import { hasSameMembers } from '@/basics/same-members';
import { useContacts } from '@/model/contacts/use-account';
import { useHub } from '@/screens/shell/messenger-context';

/** The chats of the hub show a change of their contacts at once, and not with the next look at the server. */
export function DialogContacts(): null {
  const { value: contacts } = useContacts();
  const hub = useHub(hub => hub);
  useEffect(() => {
    if (!hub || !contacts) return;
    let isNews = false;
    for (const contact of contacts) {
      const dialog = hub.dialogs.get(contact.publicKey);
      if (!dialog || hasSameMembers(dialog.contact, contact)) continue;
      dialog.contact = contact;
      isNews = true;
    }
    if (isNews) hub.emit();
  }, [hub, contacts]);
  return null;
}
