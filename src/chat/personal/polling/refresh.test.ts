/*
 * Checks what polls bring besides messages: removals and blocks, profiles, the state of the
 * server, and the point from which waiting messages may leave. Changes are made through the server
 * by the test persons, with `me` acting as another device of the user; `hub.wake()` or the hub
 * itself then starts the poll that has to find them. Tests that need the hub at rest use `start`,
 * while those that must prepare something before its first poll call `connectedHub` themselves.
 * Results are read from the hub, from the local record or from the inboxes on the server.
 */
import { expect, test, vi } from 'vitest';
import { sealed } from '@/core/crypto/profile/device.fixture';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import {
  changeContact,
  listContacts,
  type SharedContact,
  saveContact,
  saveSharedContact,
} from '@/model/contacts/contact-list';
import { deviceTokenKey } from '@/net/api/access/device-token';
import { ServerRequestError } from '@/net/api/client/request-errors';
import { ServerClient } from '@/net/api/client/server-client';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { connect, randomHex, registeredPerson, type TestPerson } from '../../../../server/testing/test-person';
import { newFile } from '../../media/file.fixture';
import { readLocalRecord } from '../messenger/local-record';
import { ConversationInbox } from '../reception/inbox';
import { connectedHub, type Friend, settled } from './hub.fixture';
import { ProfileMetadata } from './profile-metadata';

/**
 * Returns only when the hub has settled, so a later `wake` begins from a known state.
 */
async function start(names: string[]) {
  const started = await connectedHub(names);
  await started.hub.start();
  await settled(started.hub);
  return started;
}

test('what somebody wrote who was blocked or has left is never opened', async () => {
  const { hub, friends, me } = await start(['Boris', 'Vera', 'Gleb']);
  const [boris, vera, gleb] = friends as [Friend, Friend, Friend];
  // Only watches; the real method still runs.
  const deliver = vi.spyOn(ConversationInbox.prototype, 'receive');
  // The server takes back what a contact wrote who is removed, and keeps what was there before a block.
  vi.spyOn(hub, 'poll').mockResolvedValue();
  // New polls are held off and the running one is awaited. Otherwise one could fetch Boris's
  // message before the block is in place, and it would rightly be opened.
  await hub.pollWork;
  await boris.write('Read me');
  await me.post('/api/blocks', { peer: boris.key, blocked: true });
  await vera.person.post('/api/contacts/remove', { peer: me.key, id: randomHex(32) });
  vi.mocked(hub.poll).mockRestore();
  hub.wake();
  await vi.waitFor(() => expect([...hub.dialogs.keys()]).toEqual([gleb.key]));
  // Though nothing may be opened, the message mustn't stay on the server either, or each poll
  // would meet it again.
  await vi.waitFor(async () => expect((await me.get('/api/inbox')).body.items).toEqual([]));
  expect(deliver).not.toHaveBeenCalled();
  // Vera's chat is gone as well, but by a removal, which must not turn into a block.
  expect([...hub.blocked]).toEqual([boris.key]);
});

test('what somebody writes who was just let in again on another device is read here, too', async () => {
  const { hub, friends, me } = await start(['Boris']);
  const boris = friends[0]!;
  await me.post('/api/blocks', { peer: boris.key, blocked: true });
  hub.wake();
  await vi.waitFor(() => expect(hub.dialogs.size).toBe(0));
  // The block has to be fully taken in before it is lifted; otherwise the hub might see only the
  // final state, and nothing would be tested.
  await settled(hub);
  await me.post('/api/blocks', { peer: boris.key, blocked: false });
  // No `wake` follows: the hub has to learn by itself that the block was lifted, before it judges
  // the message by its old list.
  await boris.write('Good to see you');
  await vi.waitFor(() => expect(boris.texts(hub)).toEqual(['Good to see you']));
});

test('whoever is removed by a contact learns of it, also after a restart, unless they did so themselves or have met anew', async () => {
  const { hub, friends, me } = await start(['Boris', 'Vera', 'Gleb']);
  const [boris, vera, gleb] = friends as [Friend, Friend, Friend];
  // Reads the names from the stored record and not from memory, as a restart would. Pending writes
  // are awaited first, or the record could be older than what the hub shows.
  const told = async () => {
    await hub.savedRecord.writes;
    return [...(await readLocalRecord(hub.identity!)).goneContacts.values()];
  };
  // The user's own deletion: Boris must not appear among those who left.
  await hub.removal.deleteContact(boris.dialog(hub).contact);
  // A deletion that failed is none.
  vi.spyOn(hub.api!, 'removeContact').mockRejectedValueOnce(new TypeError('Network request failed'));
  // The failed attempt must leave no mark on Vera. If she counted as deleted by the user, her own
  // removal below would go unreported.
  await expect(hub.removal.deleteContact(vera.dialog(hub).contact)).rejects.toThrow('Network request failed');
  for (const { person } of [vera, gleb]) await person.post('/api/contacts/remove', { peer: me.key, id: randomHex(32) });
  hub.wake();
  // Sorted, as the order in which the two removals are found doesn't matter.
  await vi.waitFor(() => expect([...hub.removal.goneNames].sort()).toEqual(['Gleb', 'Vera']));
  await settled(hub);
  expect(await told()).toHaveLength(2);

  // Connecting anew gives the pair a new epoch. Saved with it, Gleb is a contact again and drops
  // out of the names, while Vera stays.
  const pairEpoch = await connect(me, gleb.person);
  await hub.api!.syncContactRemovals();
  await saveSharedContact({ publicKey: gleb.key, name: 'Gleb', pairEpoch });
  await vi.waitFor(async () => expect(await told()).toEqual(['Vera']));
  hub.removal.dismissGone();
  expect(await told()).toEqual([]);
});

test('a contact whom the user blocks stays blocked, whatever the server was asked before', async () => {
  const { hub, friends, me, changed } = await start(['Boris']);
  const boris = friends[0]!;
  const shown: number[] = [];
  const { receptionPrivacy } = ServerClient.prototype;
  // Holds for one question only; later ones get the server's real answer, which includes the
  // block.
  vi.spyOn(ServerClient.prototype, 'receptionPrivacy').mockImplementationOnce(function (this: ServerClient) {
    const lists = receptionPrivacy.call(this);
    return {
      ...lists,
      blocks: lists.blocks.then(async blocks => {
        // The server's answer is already there, without Boris. The user blocks him at this very
        // moment, before the poll gets to see the list, which is then handed on outdated.
        await me.post('/api/blocks', { peer: boris.key, blocked: true });
        hub.applyBlocklist([boris.key]);
        // Notes at each redraw from here on how many are blocked, so that even a short relapse to
        // 0 would be caught.
        changed.mockImplementation(() => shown.push(hub.blocked.size));
        return blocks;
      }),
    };
  });
  hub.wake();
  await vi.waitFor(() => expect(hub.dialogs.size).toBe(0));
  await settled(hub);
  // Makes sure of at least one redraw; with none, the set would be empty and differ from the
  // expected one.
  hub.emit();
  expect(new Set(shown)).toEqual(new Set([1]));
});

test('without an answer at the start people can be written to, and it leaves once it is known who was blocked', async () => {
  const { hub, friends, me } = await connectedHub(['Boris', 'Vera']);
  const [boris, vera] = friends as [Friend, Friend];
  // Done before the hub starts, so it can't know of the block until the lists are answered.
  await me.post('/api/blocks', { peer: boris.key, blocked: true });
  const lists = vi.spyOn(ServerClient.prototype, 'receptionPrivacy').mockImplementation(() => {
    const lost = Promise.reject(new TypeError('Network request failed'));
    return { removals: lost, blocks: lost };
  });
  // Counts at the lowest level what really leaves, whichever way the hub takes to send it.
  const send = vi.spyOn(globalThis, 'fetch');
  const sent = () => send.mock.calls.filter(([url]) => String(url).endsWith('/api/envelope')).length;
  await hub.start();
  for (const friend of friends) {
    await vi.waitFor(() => expect(friend.dialog(hub)?.initialized).toBe(true));
    // The call fails, yet the message stays in the chat, as the next line checks: it is kept for
    // later and not lost.
    await expect(friend.dialog(hub).conversation.sendText('Hello')).rejects.toThrow('Network request failed');
    expect(friend.texts(hub)).toEqual(['Hello']);
    const { departures } = friend.dialog(hub).conversation;
    departures.goOn();
    // The attempt started by `goOn` must be over before the error is looked at, or the check could
    // come too early.
    await vi.waitFor(() => expect(departures.attempts.size).toBe(0));
    // That there is no server stands below the message already.
    expect(friend.dialog(hub).error).toBe('');
  }
  // Both messages were written and retried, but no envelope went out: while it is unknown who was
  // blocked, nothing may leave.
  expect([hub.server, sent()]).toEqual(['offline', 0]);

  lists.mockRestore();
  hub.wake();
  await vi.waitFor(() => expect(vera.dialog(hub).messages[0]!.status).toBe('queued'));
  expect(hub.dialogs.has(boris.key)).toBe(false);
  // Two messages waited and one left: Vera's. Boris's went with his chat, so he never gets what
  // was written before the block was known.
  expect(sent()).toBe(1);
});

test('the first message leaves once it is known who was blocked, however long the other answers take', async () => {
  const { hub, friends } = await connectedHub(['Boris']);
  // This answer never comes, so anything that waited for the whole poll would hang.
  vi.spyOn(ServerClient.prototype, 'presence').mockReturnValue(new Promise(() => {}));
  const boris = friends[0]!;
  hub.histories.prioritizeChatHistory(boris.key);
  // Not awaited for the same reason: the start may depend on the answer that is held back.
  void hub.start();
  await vi.waitFor(() => expect(boris.dialog(hub)?.initialized).toBe(true));
  await boris.dialog(hub).conversation.sendText('Hello');
  expect(boris.dialog(hub).messages[0]!.status).toBe('queued');
});

test('whoever is added can be written to before the next regular poll', async () => {
  const { hub, friends } = await start(['Boris']);
  // Boris's contact serves as a pattern for Vera. His epoch is left out, since it belongs to the
  // pair that he forms with the user.
  const { pairEpoch: _, ...boris } = friends[0]!.dialog(hub).contact;
  const vera = randomHex(64);
  await saveSharedContact({ ...boris, publicKey: vera, accountId: randomHex(32), name: 'Vera' });
  // Neither `wake` nor `poll` is called, so saving the contact has to be enough to open the chat.
  await vi.waitFor(() => expect(hub.dialogs.get(vera)?.initialized).toBe(true));
});

test('new names and photos are found, also behind a profile that cannot be read', async () => {
  const { hub, friends } = await start(['Boris', 'Vera']);
  const [boris, vera] = friends as [Friend, Friend];
  const publish = ({ person }: Friend, name: string) =>
    person.post('/api/groups/profile', { name, revision: Date.now() });
  await publish(boris, 'Boris the Great');
  await publish(vera, 'Vera Ivanovna');
  const { contactProfiles } = ServerClient.prototype;
  vi.spyOn(ServerClient.prototype, 'contactProfiles').mockImplementation(async function (this: ServerClient, queries) {
    const reply = (await contactProfiles.call(this, queries)) as {
      items: { peer: string; profile: { revision: number } }[];
    };
    // Boris's profile arrives with a revision that differs from the one he published, which makes
    // it the profile that can't be read. Vera's is left as it is and has to get through all the
    // same.
    for (const item of reply.items) if (item.peer === boris.key) item.profile.revision += 10_000_000;
    return reply;
  });
  // The hub's own one has just asked.
  new ProfileMetadata(hub).recoverContactProfiles();
  await vi.waitFor(() => {
    // Woken in each attempt, as a single poll may come before the new profile is there to be
    // applied.
    hub.wake();
    expect(vera.dialog(hub).contact.name).toBe('Vera Ivanovna');
  });
  // A profile that can't be read changes nothing: the name known before stays.
  expect(boris.dialog(hub).contact.name).toBe('Boris');
});

// Only a 401 asks for a new sign-in. A 403 is shown as offline, while after a 500 the server still
// counts as online, since it did answer.
test.each([
  [401, 'unauthorized'],
  [403, 'offline'],
  [500, 'online'],
])('a refusal with status %s shows the server as %s', async (status, server) => {
  const { hub } = await start(['Boris']);
  vi.spyOn(ServerClient.prototype, 'presence').mockRejectedValue(new ServerRequestError('Refused', status));
  hub.wake();
  await vi.waitFor(() => expect(hub).toMatchObject({ server, presenceLease: false }));
  // Whatever the status, what was known of the others is out of date once the question fails, so
  // nobody may go on being shown as present.
  expect([...hub.presence.values()].every(({ state }) => state === 'unknown')).toBe(true);
});

test('whoever writes where the server no longer knows them is told to sign in, and not that the network is lost', async () => {
  const { hub, friends, server } = await connectedHub(['Boris']);
  const identity = await getIdentity();
  // A random token in place of the real one, sealed for this identity so that it can be opened as
  // usual: the device believes itself signed in, and only the server disagrees.
  await keyValueStore.setItem(deviceTokenKey(identity, server.url), sealed(randomHex(64), identity));
  await hub.start();
  await vi.waitFor(() => expect(friends[0]!.dialog(hub)?.initialized).toBe(true));
  await expect(friends[0]!.dialog(hub).conversation.sendText('Hello')).rejects.toThrow('Войдите в аккаунт');
});

test('whose account was deleted elsewhere is told so, and not asked to sign in', async () => {
  const { hub, me } = await start([]);
  // Sent by the test person and not by the hub, which therefore has to learn of it from the
  // server's answers.
  await me.post('/api/accounts/delete', { publicKey: me.key, login: me.login, proof: me.proof });
  hub.wake();
  await vi.waitFor(() => expect(hub.server).toBe('deleted'));
});

/**
 * Connects two people in two steps: the second makes an invitation, the first redeems it. The
 * invitation's token is renamed, because the first one's own token goes into the same request.
 */
const byLink = async (anna: TestPerson, boris: TestPerson) => {
  const { token: enrollment } = (await boris.post('/api/invitations', { mode: 'vps-relay' })).body;
  await anna.post('/api/enroll', { publicKey: anna.key, enrollment, token: anna.token });
};

test.each([
  ['a link', byLink],
  ['a code', connect],
])(
  'what was written and noted of somebody known from a card alone stays, and leaves, once %s connects the two',
  async (_, meet) => {
    const { hub, me, server } = await start([]);
    const boris = await registeredPerson('Boris', server);
    // Saved without an epoch: the contact exists on this device, but the two aren't connected on
    // the server.
    await saveSharedContact({ publicKey: boris.key, name: 'Boris' });
    const own = { name: 'Borya', note: 'From Riga' };
    await changeContact(boris.key, own);
    await vi.waitFor(() => expect(hub.dialogs.get(boris.key)?.initialized).toBe(true));
    const { conversation } = hub.dialogs.get(boris.key)!;
    // Refused, but kept in the chat, as is the attachment below. Both have to leave later without
    // being written again.
    await expect(conversation.sendText('Hello')).rejects.toThrow('Вы ещё не связаны');
    const { meta, bytes } = await newFile('a.jpg', 1000);
    await expect(conversation.sendAttachment(meta, bytes)).rejects.toThrow('Вы ещё не связаны');

    await meet(me, boris);
    // Whoever shows the codes reads them, and saves whom they name.
    const { items } = (await hub.api!.contactCodes()) as { items: { peer: SharedContact }[] };
    for (const { peer } of items) await saveSharedContact(peer);
    hub.wake();
    // The order counts: the text was written first and must stand before the attachment, and both
    // must have left the device.
    const sent = [{ text: 'Hello' }, { attachment: meta }].map(message => ({ ...message, status: 'queued' }));
    await vi.waitFor(() => expect(hub.dialogs.get(boris.key)?.messages).toMatchObject(sent));
    expect((await boris.get('/api/inbox')).body.items).toHaveLength(2);
    // Connecting may save the contact anew under the name that Boris gives himself. The user's own
    // name and note must survive that, and there must still be one entry only.
    expect(await listContacts()).toMatchObject([own]);
  },
);

test('somebody known from a card alone, whom the user has deleted, can become a contact by a link', async () => {
  const { hub, me, server } = await start([]);
  const boris = await registeredPerson('Boris', server);
  const met = { publicKey: boris.key, name: 'Boris', mode: 'vps-relay' } as const;
  await saveSharedContact(met);
  await vi.waitFor(() => expect(hub.dialogs.get(boris.key)?.initialized).toBe(true));
  // The two were never connected, so this deletes somebody with whom the server knows no pair.
  await hub.removal.deleteContact(met);
  expect(await listContacts()).toEqual([]);

  await byLink(me, boris);
  // The earlier deletion must not hold against the new contact: the chat has to open again, and
  // the message has to reach the server at the first attempt.
  await saveContact(met);
  await vi.waitFor(() => expect(hub.dialogs.get(boris.key)?.initialized).toBe(true));
  await hub.dialogs.get(boris.key)!.conversation.sendText('Hello');
  expect((await boris.get('/api/inbox')).body.items).toHaveLength(1);
});
