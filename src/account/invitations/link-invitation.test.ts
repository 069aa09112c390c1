/*
 * Plays both ends of an invitation link on one device against the fixture's account server.
 * takePhone sets one person's state aside so that the next can register, and given that state
 * again it brings the person back. A sender makes the link, a guest joins or enrolls by it, and
 * the sender then learns who came through watchAnswer or joinedByLink. The last test needs no
 * accounts: it seals and opens receipts directly.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { makeIdentity } from '@/core/crypto/identity';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { watchAccountChanges } from '@/model/contacts/account-listeners';
import { listContacts } from '@/model/contacts/contact-list';
import { accessClient } from '@/net/api/access/access-client';
import { parseInvitation } from '@/net/api/access/invitation';
import { incomingLinks } from '@/platform/incoming-links.memory';
import { randomBytes } from '@/platform/random';
import { accountServerBeforeEach, register, takePhone } from '../account.fixture';
import { captureInvitationLink, launchLink } from '../opening-link';
import { nativeServerOrigin } from '../service/origin';
import { readContactCodes } from './contact-code';
import { processAccountInvitations } from './invitation-progress';
import {
  join,
  joinedByLink,
  linkInvitation,
  pendingLinkInvitation,
  refuseLinked,
  watchAnswer,
} from './link-invitation';
import { openPairing, type PairingReceipt, sealPairing } from './pairing-receipt';

const server = accountServerBeforeEach();
/**
 * Each fox is two code units, so this name is 80 long where a link name may have 40.
 */
const FOXES = '🦊'.repeat(40);

test('whoever follows the link is named to its sender, and knows them; nobody else can', async () => {
  const url = nativeServerOrigin();
  await register(server);
  const anna = await getIdentity();
  const sent = await linkInvitation(url, 'Анна');
  // Asked again for the same server, linkInvitation gives back the stored link instead of creating
  // a second one.
  expect(await linkInvitation(url, 'Анна')).toEqual(sent);
  const annasPhone = await takePhone();

  await register(server);
  const boris = await getIdentity();
  const invitation = parseInvitation(sent.code);
  // Has to come before the link is opened, since it starts the listening. The later open for the
  // third person relies on the same listener.
  captureInvitationLink();
  incomingLinks.open(sent.code);
  // Notes which link is held at the moment the contact is saved. It must still be there: join
  // clears it only afterwards, so that leaving the app in between loses nothing.
  const linksAtChange: unknown[] = [];
  const endWatch = watchAccountChanges(() => linksAtChange.push(launchLink()));
  expect(await join(invitation.access!, invitation, FOXES)).toMatchObject({ publicKey: anna.publicKey, name: 'Анна' });
  endWatch();
  expect([linksAtChange, launchLink()]).toEqual([[sent.code], null]);
  expect(await listContacts()).toMatchObject([{ publicKey: anna.publicKey }]);

  await takePhone();
  await register(server);
  incomingLinks.open(sent.code);
  // The refusal of the server makes join drop the link as well, so a used one isn't offered again.
  await expect(join(invitation.access!, invitation, 'Вера')).rejects.toThrow('Приглашение уже использовано');
  expect(launchLink()).toBeNull();

  await takePhone(annasPhone);
  // An answer is already there, so the first question must find it. Failing on `waiting` ends the
  // test at once instead of asking again every three seconds.
  const peer = await new Promise<PairingReceipt>((joined, failed) => {
    watchAnswer(sent, { joined, failed, waiting: () => failed(new Error('Nobody has joined')) });
  });
  // linkName stops before the fox that would pass 40 code units, which leaves 20 whole foxes. The
  // slice counts code units too and gives the same 20.
  expect(peer).toMatchObject({ publicKey: boris.publicKey, name: FOXES.slice(0, 40) });

  // After the link's own time she has no other way to learn of him.
  vi.spyOn(Date, 'now').mockReturnValue(sent.expires + 1);
  onTestFinished(() => void vi.restoreAllMocks());
  expect(await pendingLinkInvitation()).toBeUndefined();
  // joinedByLink reads the stored record without looking at its end, so it still asks after
  // pendingLinkInvitation has given up. Finding somebody moves the end to LATEST_TIME, and the
  // link counts as pending again.
  expect(await joinedByLink(() => accessClient(url, 'vps-relay'), undefined)).toEqual(peer);
  expect(await pendingLinkInvitation()).toMatchObject({ id: sent.id });

  // Being told of Boris hasn't made him a contact of Anna, so refuseLinked removes him at the
  // server before it forgets the link.
  await refuseLinked(sent, peer);
  expect(await pendingLinkInvitation()).toBeUndefined();
  const client = await accessClient(url, 'vps-relay');
  expect(await client.contactRemovals()).toMatchObject({ items: [{ peer: boris.publicKey, active: false }] });
  client.close();
});

// Without a receipt the server still reports a guest whom nobody has named. With one sealed by the
// link's own key, the key named in it isn't the guest's. Both end in the catch of askWhoJoined,
// which refuses the guest.
test.each([
  ['says nothing', () => undefined],
  ['names somebody else', sealPairing],
])('a stranger who has followed the link and %s is no contact that nobody sees', async (_, seal) => {
  const url = nativeServerOrigin();
  await register(server);
  const sent = await linkInvitation(url, 'Анна');
  const annasPhone = await takePhone();
  await register(server);
  const { publicKey } = await getIdentity();
  const { access, pairing } = parseInvitation(sent.code);
  const named = { publicKey: 'a'.repeat(64), name: 'Борис', mode: 'vps-relay', invitationId: sent.id } as const;
  const stranger = await accessClient(url, 'vps-relay');
  // Enrolls directly, because join would seal the guest's real key into the receipt.
  await stranger.enroll(publicKey, access!.enrollment!, 'Ева', undefined, seal(named, pairing!.key, randomBytes));
  stranger.close();

  await takePhone(annasPhone);
  const anna = await accessClient(url, 'vps-relay');
  // joinedByLink swallows the failure, so the refusal shows only in the removals and in the
  // forgotten link.
  expect(await joinedByLink(async () => anna, undefined)).toBeUndefined();
  expect(await anna.contactRemovals()).toMatchObject({ items: [{ peer: publicKey, active: false }] });
  expect(await pendingLinkInvitation()).toBeUndefined();
  anna.close();
});

test('whoever is a contact by a code already can follow a link of the same person, too', async () => {
  const url = nativeServerOrigin();
  await register(server);
  const { publicKey } = await getIdentity();
  const anna = await accessClient(url, 'vps-relay');
  const { code } = (await anna.createContactCode('a'.repeat(32), 'Анна')) as { code: string };
  // The link says 'Аня' and the code 'Анна', so the name at the end tells which of the two made
  // the contact.
  const invitation = parseInvitation((await linkInvitation(url, 'Аня')).code);
  anna.close();

  await takePhone();
  await register(server);
  const boris = await accessClient(url, 'vps-relay');
  await boris.claimContactCode(code, 'Борис');
  // Must run before join: addLinkedContact keeps a contact only if it finds one already saved
  // under that key.
  await processAccountInvitations(readContactCodes(await boris.contactCodes()));
  boris.close();
  expect(await join(invitation.access!, invitation, 'Борис')).toMatchObject({ publicKey, name: 'Анна' });
  expect(await listContacts()).toMatchObject([{ publicKey, name: 'Анна' }]);
});

test('only a receipt for this very invitation counts', () => {
  const [key, id] = ['a'.repeat(64), 'b'.repeat(64)];
  const { publicKey } = makeIdentity(randomBytes);
  const receipt: PairingReceipt = { publicKey, name: 'Борис', mode: 'vps-relay', invitationId: id };
  // Seals with the right key whatever the changes are, so a changed receipt decrypts well and can
  // fail only by its content.
  const seal = (changes: object) => sealPairing({ ...receipt, ...changes }, key, randomBytes);
  const open = (text: string, pairingKey = key) => openPairing(text, pairingKey, id, 'vps-relay');

  // Spaces and capitals around a valid key are evened out by openPairing, not refused.
  expect(open(seal({ publicKey: ` ${publicKey.toUpperCase()} ` }))).toEqual(receipt);
  // The first two fail on their form, before decryption: 79 characters are one too few, and a
  // capital 'A' is no accepted digit. The other two decrypt, then fail on a foreign id and on a
  // line break in the name.
  for (const [text, failure] of [
    [seal({}).slice(0, 79), 'Не удалось проверить ответ на приглашение.'],
    [seal({}).replace(/.$/, 'A'), 'Не удалось проверить ответ на приглашение.'],
    [seal({ invitationId: key }), 'Ответ не соответствует этому приглашению.'],
    [seal({ name: 'Б\n' }), 'Ответ не соответствует этому приглашению.'],
  ] as const) {
    expect(() => open(text)).toThrow(failure);
  }
  // Here the id serves as the key: well formed, but not the one that sealed the text.
  expect(() => open(seal({}), id)).toThrow('Ответ на приглашение не прошёл проверку подлинности.');
});
