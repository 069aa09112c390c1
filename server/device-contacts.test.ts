/*
 * Runs the contact list of a device against a real server, to see that both stay in step while
 * pairs are made, ended and made again. The device's own identity is registered as one person;
 * three others join it by code and by link. After a change the lists are fetched and applied as
 * the app does, and the names left on the device are compared. It is one long test whose steps
 * build on each other, so their order matters.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { unhex } from '@/core/crypto/codecs';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import { listContacts, saveContact, saveSharedContact } from '@/model/contacts/contact-list';
import { reconcileContactRemovals } from '@/model/contacts/ended-pairings';
import { applyContactProfile, parseContactProfile } from '@/model/contacts/published-profile';
import { type RunningServer, startServer } from './start';
import { connect, randomHex, registeredPerson, TestPerson } from './testing/test-person';

let server: RunningServer;
beforeAll(async () => {
  server = await startServer({ development: true, log: () => {} });
});
afterAll(() => server.close());

/** A device keeps its contacts by what the server lists: one wrong epoch purges a chat or stops everything behind it. */
it('keeps the contact list of a device right through every change of a pair', async () => {
  // The identity is read from the profile in the next line, so the profile has to be set up first.
  await nativeProfile.initialize();
  // The server must know this person by the key the device uses, or the contacts saved here would
  // belong to somebody else's pairs.
  const me = await registeredPerson('me', server, unhex((await getIdentity()).secretKey));
  const [coded, dialled, linked] = await Promise.all([
    registeredPerson('coded', server),
    registeredPerson('dialled', server),
    new TestPerson('linked', server),
  ]);

  /** What the app does every few seconds. */
  const refresh = async () => {
    // Ended pairs are dealt with before accepted codes are saved. Somebody who left and came back
    // is thus cleared under the old epoch first and then saved with the new one.
    await reconcileContactRemovals((await me.get('/api/contacts/removals')).body.items);
    for (const { state, peer } of (await me.get('/api/contact-codes')).body.items) {
      if (state === 'accepted') await saveSharedContact(peer);
    }
    // Sorted, so that the comparisons don't depend on the order in which contacts are kept.
    return (await listContacts()).map(({ name }) => name).sort();
  };

  await connect(me, coded);
  await connect(dialled, me);
  const { token } = (await me.post('/api/invitations', { mode: 'vps-relay' })).body;
  const { key: publicKey, token: own } = linked;
  await linked.post('/api/enroll', { publicKey, enrollment: token, inviter: me.key, mode: 'vps-relay', token: own });
  // The server doesn't list a pair made by link, so the contact is saved by hand and has no epoch.
  // The refreshes that follow must leave it alone.
  await saveContact({ publicKey, name: 'linked', mode: 'vps-relay' });
  expect(await refresh()).toEqual(['coded', 'dialled', 'linked']);
  // The same lists applied a second time must change nothing.
  expect(await refresh()).toEqual(['coded', 'dialled', 'linked']);

  // Who came by a link and connects by a code as well stays one and the same contact.
  await linked.create(await linked.confirmEmail(server));
  await connect(linked, me);
  expect(await refresh()).toEqual(['coded', 'dialled', 'linked']);

  await coded.post('/api/contacts/remove', { peer: me.key, id: randomHex(32) });
  await linked.post('/api/contacts/remove', { peer: me.key, id: randomHex(32) });
  expect(await refresh()).toEqual(['dialled']);
  await connect(coded, me);
  await connect(me, linked);
  expect(await refresh()).toEqual(['coded', 'dialled', 'linked']);

  // Somebody who deletes their account and begins anew with the same key is a new contact.
  const { key, login, proof } = dialled;
  await dialled.post('/api/accounts/delete', { publicKey: key, login, proof, requestId: randomHex(64) });
  expect(await refresh()).toEqual(['coded', 'linked']);
  await dialled.create(await dialled.confirmEmail(server));
  // The key is the same, but the pair ended with the old account, so a new account alone doesn't
  // bring the contact back; only connecting does.
  expect(await refresh()).toEqual(['coded', 'linked']);
  await connect(dialled, me);
  expect(await refresh()).toEqual(['coded', 'dialled', 'linked']);

  await coded.post('/api/groups/profile', { name: 'Кодя', revision: Date.now(), photo: '' });
  const { pairEpoch } = (await listContacts()).find(({ name }) => name === 'coded')!;
  const items = [{ peer: coded.key, pairEpoch, revision: -1 }];
  const [published] = (await me.post('/api/contacts/profiles', { items })).body.items;
  await applyContactProfile(published.peer, parseContactProfile(published.profile), pairEpoch);
  // Looked up by key, because the published name goes into a field of its own beside the name the
  // contact was saved with.
  expect((await listContacts()).find(contact => contact.publicKey === coded.key)?.profileName).toBe('Кодя');
});
