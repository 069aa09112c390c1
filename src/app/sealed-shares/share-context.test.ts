/*
 * Runs the share context through one signed-in session against a fake native module, and counts
 * the calls that reach it. The simulated disk holds the sealed device token, because a situation
 * without one is not sent at all. Every step lays a change over the same base situation, waits
 * until the queue is idle and reads the running total of `setContext`, so each expected number
 * includes the calls before it and the order of the steps matters.
 */
import { expect, test, vi } from 'vitest';
import { groupOf, idOf, newPerson } from '@/chat/groups/groups.fixture';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { makeIdentity } from '@/core/crypto/identity';
import { device, resetDevice, SERVER, sealed } from '@/core/crypto/profile/device.fixture';
import type { Contact } from '@/model/contacts/contact-record';
import { randomBytes } from '@/platform/random';
import { createShareContext, type ShareSituation, shareContacts } from './share-context';

const identity = makeIdentity(randomBytes);
const person = (digit: string, more: Partial<Contact> = {}) =>
  ({ publicKey: digit.repeat(64), name: digit, mode: 'vps-relay', ...more }) as Contact;

test('the share sheet has the profile while somebody is signed in, and gets each change once', async () => {
  resetDevice();
  const token = 'f'.repeat(64);
  device.disk.set(`roda.auth.v1:${identity.publicKey}:${SERVER}`, sealed(token, identity));
  const native = {
    setContext: vi.fn(async (_: string | null) => {}),
    setAvatars: vi.fn(async () => {}),
    jobs: async () => '[]',
    remove: async () => {},
    readPart: async () => null,
    wirePart: async () => null,
  };
  // Only `a` may reach the share sheet: `b` is blocked, `c` is a service and `d` is not
  // initialized.
  const chats = [person('a', { favorite: true }), person('b'), person('c', { service: 'support' }), person('d')];
  const hub = {
    identity,
    instance: '1'.repeat(32),
    url: SERVER,
    blocked: new Set(['b'.repeat(64)]),
    dialogs: new Map(chats.map(contact => [contact.publicKey, { contact, initialized: contact.name !== 'd' }])),
  } as unknown as Messenger;
  const situation: ShareSituation = {
    isSignedIn: true,
    hub,
    contacts: shareContacts(hub),
    groups: [groupOf([{ name: 'Owner', ...identity }, newPerson('Friend')])],
    language: 'ru',
    theme: 'dark',
    isProtected: false,
  };
  const share = createShareContext(native);
  const update = async (change: object = {}) => {
    share.update({ ...situation, ...change });
    await share.settled();
    return native.setContext.mock.calls.length;
  };
  // Before the chats are known nothing is taken back.
  expect(await update({ hub: undefined })).toBe(0);
  expect([await update(), await update()]).toEqual([1, 1]);
  expect(JSON.parse(native.setContext.mock.lastCall![0]!)).toMatchObject({
    ...{ owner: identity.publicKey, secretKey: identity.secretKey, token, url: SERVER, dark: true },
    contacts: [{ publicKey: 'a'.repeat(64), name: 'a', favorite: true }],
    groups: [{ id: idOf(100), members: [{ publicKey: identity.publicKey, epoch: idOf(1) }, {}] }],
  });
  expect(native.setAvatars).toHaveBeenCalledOnce();

  // Both updates are made before the first gets its turn in the queue. By then it is no longer the
  // latest and is dropped, so the total rises from 1 to 2, not to 3.
  share.update({ ...situation, language: 'de' });
  expect(await update({ language: 'fr' })).toBe(2);
  expect(await update({ isSignedIn: false })).toBe(3);
  expect(native.setContext).toHaveBeenLastCalledWith(null);
  // Signing out forgot what was sent, so the context goes out again although it equals the first
  // one.
  expect(await update()).toBe(4);
  // The change of language left the avatars alone; they go out a second time after the sign-out.
  expect(native.setAvatars).toHaveBeenCalledTimes(2);
});
