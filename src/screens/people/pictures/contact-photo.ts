import { contactBook, findContact } from '@/model/contacts/contact-book';
import { changeContact } from '@/model/contacts/contact-list';

/**
 * Stores a photo of the user's own choice for a contact; the empty text brings back what the contact publishes. Gives the
 * photo in force. Once another profile than `owner` is open, it fails.
 */
export async function changeContactPhoto(peer: string, photo: string, owner: string | undefined): Promise<string> {
  await changeContact(peer, { photo }, owner);
  await contactBook.refresh();
  return findContact(peer)?.photo ?? '';
}
