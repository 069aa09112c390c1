/*
 * Checks that connecting to a group member fails, and saves nothing, when the server answers with
 * somebody else's key.
 */
import { expect, test } from 'vitest';
import { groupOf, idOf, newGroupChat, newPerson } from '@/chat/groups/groups.fixture';
import { contactBook } from '@/model/contacts/contact-book';
import { connectGroupContact } from './connect-member';
import { leaseGroupProfile } from './group-profile';

test('nobody else becomes a contact in the place of a member', async () => {
  const [anna, boris, clara] = [newPerson('Anna'), newPerson('Boris'), newPerson('Clara')];
  const group = groupOf([anna, boris]);
  const { hub, server } = await newGroupChat(anna, group);
  const { publicKey, name } = clara;
  // An accepted, otherwise ordinary answer, whose peer is Clara, although Boris is asked for
  // below.
  server.answers['/api/groups/contact'] = () => ({
    id: idOf(1),
    state: 'accepted',
    autoAccept: true,
    peer: { publicKey, name },
  });
  const connecting = connectGroupContact(hub, group.id, boris.publicKey, leaseGroupProfile(hub));
  await expect(connecting).rejects.toThrow('Неверный ответ сервера.');
  // The refusal has to come before the invitation is processed, so the contact book stays empty.
  expect(contactBook.snapshot().value ?? []).toEqual([]);
});
