/*
 * Starts a real server once and drives it over HTTP, and in one test over a web socket, as several
 * people whose devices talk to it side by side. Three people are registered anew before each test,
 * and Anna is connected with Boris and with Vera, while those two stay strangers to each other.
 * Messages take the same path throughout: they are sealed for a known state of the group, sent,
 * and read back from an inbox or the history as texts. Tests that move the clock or restart the
 * server bring one of their own, so the shared one keeps running until the end.
 */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { WebSocket } from 'ws';
import { type RunningServer, startServer } from './start';
import { keptServer } from './testing/kept-server';
import {
  changeGroup,
  groupOf,
  groupsOf,
  inboxOf,
  join,
  newGroup,
  newRequest,
  sealForGroup,
  sendToGroup,
  textsIn,
} from './testing/test-group';
import { type Answer, connect, randomHex, registeredPerson, TestPerson } from './testing/test-person';

/**
 * One server serves the whole run and keeps what earlier tests left on it. Tests stay apart
 * because the people are replaced each time and groups get ids of their own.
 */
let server: RunningServer;
let anna: TestPerson;
let boris: TestPerson;
let vera: TestPerson;
beforeAll(async () => {
  server = await startServer({ development: true, log: () => {} });
});
afterAll(() => server.close());
// Registration has to be over before anybody is connected, since the second step uses the people
// whom the first assigns. Several tests count on Boris and Vera not being contacts, and connect
// them only where they need it.
beforeEach(async () => {
  [anna, boris, vera] = await Promise.all([
    registeredPerson('anna', server),
    registeredPerson('boris', server),
    registeredPerson('vera', server),
  ]);
  await Promise.all([connect(anna, boris), connect(anna, vera)]);
});

/**
 * Keeps the order in which the server lists members. Expectations compare whole arrays, so they
 * also check that the founder comes first and others follow in their order.
 */
const keysIn = (group: { members: { publicKey: string }[] }) => group.members.map(({ publicKey }) => publicKey);
/**
 * Hands back the body without the status, so tests that expect a refusal make the request
 * themselves. With deletionAfter=0 the answer also carries the deletions from the beginning, which
 * the test about deleted accounts reads.
 */
const history = async (person: TestPerson, id: string, more = '') =>
  (await person.get(`/api/groups/history?groupId=${id}&limit=50&deletionAfter=0${more}`)).body;

/** A link needs no address: it lets anybody in, as a contact of whoever sent it. */
async function letIn(host: TestPerson, guest: TestPerson): Promise<void> {
  // Two different tokens meet here: the guest's own, which goes along with the public key, and the
  // one from the host's invitation, which is renamed to enrollment so that they aren't mixed up.
  const { key: publicKey, token } = guest;
  const { token: enrollment } = (await host.post('/api/invitations', { mode: 'vps-relay' })).body;
  await guest.post('/api/enroll', { publicKey, token, enrollment });
}

/**
 * Guests are let in one after another and returned in the order of their making. They become
 * contacts of the host but not of each other, which is what makes them strangers for everybody
 * else in the tests below.
 */
async function guestsOf(host: TestPerson, count: number): Promise<TestPerson[]> {
  const guests = Array.from({ length: count }, () => new TestPerson('guest', server));
  for (const guest of guests) await letIn(host, guest);
  return guests;
}

it('people join a group by their own decision, and whoever asked them learns of it', async () => {
  const groupId = randomHex(32);
  const create = {
    ...newRequest(),
    groupId,
    title: 'Friends',
    description: 'Old ones',
    members: [boris.key, vera.key],
  };
  // The request is kept in a variable so that exactly the same one can be sent again. A repeat
  // gets the first answer back and makes no second group, while the same request with another
  // title is a conflict.
  const created = await anna.post('/api/groups/create', create);
  expect((await anna.post('/api/groups/create', create)).body).toEqual(created.body);
  expect((await anna.post('/api/groups/create', { ...create, title: 'Others' })).status).toBe(409);
  // Being asked doesn't make anybody a member: Boris and Vera are counted as pending, and the
  // group isn't in Boris's list until he accepts.
  expect(keysIn(await groupOf(anna, groupId))).toEqual([anna.key]);
  expect((await groupOf(anna, groupId)).pendingMembers).toHaveLength(2);
  expect(await groupsOf(boris)).toEqual([]);

  const invitations = async (person: TestPerson) => (await person.get('/api/groups/invitations')).body.items;
  expect(await invitations(boris)).toMatchObject([
    { groupId, direction: 'incoming', state: 'pending', title: 'Friends' },
  ]);
  await join(boris, groupId);
  // The id belongs to Vera's invitation, so Boris can't accept with it. Her own decision is final
  // as well: after the refusal, accepting the same invitation is a conflict.
  const [{ id }] = await invitations(vera);
  expect((await boris.post('/api/groups/invitations/decision', { id, accept: true })).status).toBe(409);
  await vera.post('/api/groups/invitations/decision', { id, accept: false });
  expect((await vera.post('/api/groups/invitations/decision', { id, accept: true })).status).toBe(409);
  expect((await invitations(anna)).map((item: { state: string }) => item.state)).toEqual(['accepted', 'declined']);
  // Whoever invited keeps seeing the outcome until they acknowledge it. Each item is sent back
  // just as it was listed, and only then is Anna's list empty.
  for (const item of await invitations(anna)) await anna.post('/api/groups/invitations/ack', item);
  expect(await invitations(anna)).toEqual([]);
  expect(keysIn(await groupOf(boris, groupId))).toEqual([anna.key, boris.key]);
  expect(await groupsOf(vera)).toEqual([]);

  // The version from one answer goes into the next request as its directory, and an unchanged list
  // then comes back without its groups. An empty directory asks for the whole list.
  const { version } = (await boris.get('/api/groups?directory=&includeTogether=true')).body;
  const unchanged = () => boris.get(`/api/groups?directory=${version}&includeTogether=true`);
  expect((await unchanged()).body).toEqual({ unchanged: true, version });
  // Nothing in the group itself changes here, only the name of a member. The version must still
  // move on, or devices would go on showing the old name.
  await anna.post('/api/groups/profile', { name: 'Anna the Great', revision: 5 });
  expect((await unchanged()).body.groups[0].members[0].name).toBe('Anna the Great');
  // One name on the list is already a member and the other key was never registered. The request
  // is refused as a whole.
  expect((await changeGroup(anna, groupId, 'members/add', { members: [boris.key, randomHex(64)] })).status).toBe(409);
});

it('whoever is still asked into a group hears that it is over', async () => {
  const groupId = randomHex(32);
  await anna.post('/api/groups/create', {
    ...newRequest(),
    groupId,
    title: 'Friends',
    description: '',
    members: [boris.key],
  });
  const { ticket } = (await boris.post('/api/events/ticket', {})).body;
  // Only the first match is replaced, so http becomes ws and https would become wss. The ticket
  // fetched over HTTP travels as a second subprotocol beside the name of the protocol.
  const address = `${server.url.replace('http', 'ws')}/api/events`;
  const socket = new WebSocket(address, ['rivu.events.v1', `rivu-ticket.${ticket}`]);
  const heard: string[] = [];
  socket.on('message', data => heard.push(data.toString()));
  // The first message shows that the socket is being served. Deleting the group before that could
  // go unheard, and heard[1] below would no longer be the news of the deletion.
  await expect.poll(() => heard).toHaveLength(1);
  await changeGroup(anna, groupId, 'delete');
  await expect.poll(() => heard[1]).toContain('groups');
  socket.close();
});

it('administrators decide, and nobody over what has changed meanwhile', async () => {
  const groupId = await newGroup(anna, [boris, vera]);
  // A plain member may not rename the group, hence 403. Anna may change roles, but as the only
  // administrator she can't step down, hence 409 for a request that is otherwise allowed.
  expect((await changeGroup(boris, groupId, 'update', { title: 'Mine' })).status).toBe(403);
  expect((await changeGroup(anna, groupId, 'member-role', { publicKey: anna.key, role: 'member' })).status).toBe(409);
  await changeGroup(anna, groupId, 'member-role', { publicKey: boris.key, role: 'admin' });

  // Two administrators at once: each device knows the same state, and both end with the same members.
  const { revision } = await groupOf(anna, groupId);
  // Both requests carry the revision read above, as if two devices had decided before hearing of
  // each other.
  const change = (more: object) => ({ ...newRequest(), groupId, revision, ...more });
  const [byAnna, byBoris] = await Promise.all([
    anna.post('/api/groups/members/remove', change({ publicKey: boris.key })),
    boris.post('/api/groups/members/remove', change({ publicKey: anna.key })),
  ]);
  // Which request comes first is open, so the statuses are sorted before they are compared. The
  // later one gets 404 because its sender is no longer in the group by then, and the rest of the
  // test speaks of winner and loser.
  expect([byAnna.status, byBoris.status].sort()).toEqual([200, 404]);
  const [winner, loser] = byAnna.status === 200 ? [anna, boris] : [boris, anna];
  expect(keysIn(await groupOf(winner, groupId))).toEqual([winner.key, vera.key]);
  expect(await groupOf(vera, groupId)).toMatchObject({ members: (await groupOf(winner, groupId)).members });
  // Whoever was removed still finds the group, marked as removed and without its members, so a
  // device can tell this from a group that it never knew.
  expect(await groupOf(loser, groupId)).toMatchObject({ state: 'removed', members: [] });

  // What one administrator saw before the other's change doesn't undo it; a member's new photo is no such change.
  const seen = (await groupOf(winner, groupId)).revision;
  await vera.post('/api/groups/profile', { name: 'Vera', revision: 5 });
  // The revision is sent as it was seen before Vera's new profile. That profile leaves it valid,
  // so the first renaming passes, but the renaming itself uses it up and the second one gets 409.
  const rename = (title: string) =>
    winner.post('/api/groups/update', { ...newRequest(), groupId, revision: seen, title });
  expect((await rename('First')).status).toBe(200);
  expect((await rename('Second')).status).toBe(409);

  // The group goes on without its only administrator, and ends with its last member.
  await changeGroup(winner, groupId, 'leave');
  // Vera was a plain member until now. She becomes administrator as the last one there, and only
  // that lets her delete the group in the next step.
  expect(await groupOf(vera, groupId)).toMatchObject({ title: 'First', members: [{ role: 'admin' }] });
  expect((await changeGroup(vera, groupId, 'delete')).body.group).toMatchObject({ state: 'deleted', members: [] });
});

it('who came later sees nothing from before, and who has gone nothing from after', async () => {
  const groupId = await newGroup(anna, [boris]);
  const early = await sendToGroup(anna, groupId, 'early');
  expect(early.answer.body).toMatchObject({ seq: 1 });
  // This state from before Vera came is used three times below: to seal a message that is out of
  // date, and for the epochs of Anna and of Boris's first stay.
  const first = await groupOf(boris, groupId);

  // What is written while an invitation is open waits for whoever accepts it, and goes with a refusal.
  const invite = () => changeGroup(anna, groupId, 'members/add', { members: [vera.key] });
  await invite();
  await sendToGroup(anna, groupId, 'in vain');
  // Sealed while Vera's invitation was open, but sent only after she has refused. The server must
  // still take it, since Boris couldn't know of the refusal, and Vera must not find it later.
  const unaware = await sealForGroup(boris, groupId, 'not for Vera');
  const [{ id }] = (await vera.get('/api/groups/invitations')).body.items;
  await vera.post('/api/groups/invitations/decision', { id, accept: false });
  expect((await boris.post('/api/groups/history/send', unaware)).status).toBe(200);
  // The second invitation begins a new stay. Of all that was written, Vera gets only what came
  // after this point: welcome, which was sent before she accepted, and middle, but neither in vain
  // nor not for Vera.
  await invite();
  const welcome = await sendToGroup(anna, groupId, 'welcome');
  await join(vera, groupId);
  // A message for those who were there before is sealed anew, and so is one for a stay that is over.
  const late = await sealForGroup(anna, groupId, 'stale', { group: first });
  expect((await anna.post('/api/groups/history/send', late)).status).toBe(409);
  await sendToGroup(boris, groupId, 'middle');
  expect(await textsIn(vera, await inboxOf(vera))).toEqual(['welcome', 'middle']);
  expect(await textsIn(vera, (await history(vera, groupId)).items)).toEqual(['welcome', 'middle']);
  const all = await textsIn(boris, (await history(boris, groupId)).items);
  expect(all).toEqual(['early', 'in vain', 'not for Vera', 'welcome', 'middle']);
  // Members are listed as Anna, Boris, Vera, so place 2 is Vera herself. Her epoch stands for her
  // present stay, and asking about a message from before it gives empty lists rather than an error
  // or a hint that it exists.
  const { epoch } = (await groupOf(vera, groupId)).members[2]!;
  const about = { groupId, epoch, items: [{ sender: anna.key, id: early.id }] };
  expect((await vera.post('/api/groups/history/status', about)).body.items).toEqual([]);
  expect((await vera.post('/api/groups/history/readers', about)).body.readers).toEqual([]);

  const items = [{ sender: anna.key, id: welcome.id }];
  await vera.post('/api/groups/history/read', { groupId, epoch, items });
  // Read before Boris is removed, for the message that he tries to send further down.
  const { revision } = await groupOf(anna, groupId);
  await changeGroup(anna, groupId, 'members/remove', { publicKey: boris.key });
  // Nobody waits for the reading of those who have gone.
  const status = await anna.post('/api/groups/history/status', { groupId, epoch: first.members[0]!.epoch, items });
  // The message welcome went to Boris and Vera, and only Vera has read it. With Boris gone, one
  // recipient is left, so one reading is enough for allRead.
  expect(status.body.items).toMatchObject([{ allRead: true, recipientCount: 1 }]);
  await changeGroup(anna, groupId, 'update', { title: 'Without Boris' });
  await sendToGroup(anna, groupId, 'after');
  expect(await inboxOf(boris)).toEqual([]);
  // Names Boris's first stay by its epoch. While he is out, asking with it gives 404 like his
  // other requests, and once he is back it gives 409, because his new stay has another epoch.
  const closed = { groupId, epoch: first.members[1]!.epoch, items: [{ sender: anna.key, id: early.id }] };
  for (const answer of [
    await boris.get(`/api/groups/history?groupId=${groupId}`),
    await boris.get(`/api/groups/history/deletions?groupId=${groupId}&after=0`),
    await boris.get(`/api/groups/presence?groupId=${groupId}`),
    await boris.post('/api/groups/history/readers', closed),
    await boris.post('/api/groups/history/send', { ...early, revision }),
  ]) {
    expect(answer.status).toBe(404);
  }
  // Boris keeps the title from the time when he was there. The group was renamed after his
  // removal, and that must not reach him.
  expect(await groupOf(boris, groupId)).toMatchObject({ title: 'Friends', state: 'removed', members: [] });
  expect((await groupOf(vera, groupId)).membershipNotices).toMatchObject([
    { kind: 'removed', name: expect.any(String) },
  ]);

  await changeGroup(anna, groupId, 'members/add', { members: [boris.key] });
  await join(boris, groupId);
  await sendToGroup(anna, groupId, 'again');
  // Returning doesn't open the past: neither the messages of his first stay nor those sent while
  // he was out come back, only what follows the new invitation.
  expect(await textsIn(boris, (await history(boris, groupId)).items)).toEqual(['again']);
  expect((await boris.post('/api/groups/history/readers', closed)).status).toBe(409);
  // Who came later isn't told who left before, and nobody that somebody has left who is there.
  for (const person of [boris, vera]) expect((await groupOf(person, groupId)).membershipNotices).toEqual([]);
});

it('a message arrives once at everybody, whatever is repeated', async () => {
  const groupId = await newGroup(anna, [boris, vera]);
  // The answer is split off so that the rest can be sent again as the same request. A field
  // delivered is missing from it as long as somebody still has to fetch the message.
  const { answer, ...message } = await sendToGroup(anna, groupId, 'hello');
  expect(answer.body.delivered).toBeUndefined();
  expect((await anna.post('/api/groups/history/send', message)).body).toEqual(answer.body);
  // Another text under an id already in use is a conflict and not a repeat, so it can't replace
  // what was sent first.
  const other = { ...(await sealForGroup(anna, groupId, 'other')), id: message.id };
  expect((await anna.post('/api/groups/history/send', other)).status).toBe(409);
  // A message carries a capsule for each recipient. Without Vera's the server refuses it, as
  // otherwise she would be given a text that she can't open.
  const few = await sealForGroup(anna, groupId, 'secret');
  const capsules = few.capsules.filter(({ recipient }) => recipient !== vera.key);
  expect((await anna.post('/api/groups/history/send', { ...few, capsules })).status).toBe(409);

  expect(await inboxOf(anna)).toEqual([]);
  const ack = { items: [{ groupId, sender: anna.key, id: message.id }] };
  for (const person of [boris, vera]) {
    expect(await textsIn(person, await inboxOf(person))).toEqual(['hello']);
    // Reading the inbox doesn't empty it, acknowledging does. Once both have done so, a repeat of
    // the sending answers with delivered.
    await person.post('/api/groups/history/ack', ack);
    expect(await inboxOf(person)).toEqual([]);
  }
  expect((await anna.post('/api/groups/history/send', message)).body.delivered).toBe(true);

  // A receipt is for the author alone, and for nobody once they have left.
  const receipt = async () => sealForGroup(boris, groupId, '', { kind: 'receipt', data: { targetAuthor: anna.key } });
  expect((await boris.post('/api/groups/history/send', await receipt())).status).toBe(200);
  expect([(await inboxOf(anna)).length, (await inboxOf(vera)).length]).toEqual([1, 0]);
  await changeGroup(anna, groupId, 'leave');
  expect((await boris.post('/api/groups/history/send', await receipt())).body.delivered).toBe(true);
});

it('a group goes on when the server was set back to an older copy', async () => {
  const groupId = await newGroup(anna, [boris]);
  const known = await groupOf(anna, groupId);
  // Stands for a device that saw three more changes than the server now remembers.
  const later = { ...known, revision: known.revision + 3 };
  const send = async (group: typeof known) =>
    (await anna.post('/api/groups/history/send', await sealForGroup(anna, groupId, 'hello', { group }))).status;
  // The message is refused, but the server learns from it how far the device has come and moves
  // the group's revision beyond that. The sending that follows with the new state then succeeds.
  expect(await send(later)).toBe(409);
  const now = await groupOf(anna, groupId);
  // Only then does a device take it for news.
  expect(now.revision).toBeGreaterThan(later.revision);
  expect(await send(now)).toBe(200);
  // A revision far out of reach is refused too, but must leave no trace: the group is exactly as
  // before, so no single request can drive its counter up to such a number.
  expect(await send({ ...now, revision: 2 ** 50 })).toBe(409);
  expect(await groupOf(anna, groupId)).toEqual(now);
});

it('a group whose messages are not taken holds up no other', async () => {
  const damaged = await newGroup(anna, [boris]);
  const sound = await newGroup(anna, [boris]);
  const group = await groupOf(anna, damaged);
  // More messages than one answer of the inbox holds. If the 100 rows were simply the oldest ones,
  // they would all come from the damaged group and the later message of the sound one would be
  // missing.
  for (let count = 0; count < 120; count++) {
    await anna.post('/api/groups/history/send', await sealForGroup(anna, damaged, 'nobody reads it', { group }));
  }
  await sendToGroup(anna, sound, 'hello');
  const rows = await inboxOf(boris);
  expect(rows).toHaveLength(100);
  expect(rows.filter((row: { groupId: string }) => row.groupId === sound)).toHaveLength(1);
});

it('the history is read from its end, page by page', async () => {
  const groupId = await newGroup(anna, [boris]);
  const group = await groupOf(anna, groupId);
  for (let number = 1; number <= 7; number++) {
    await anna.post('/api/groups/history/send', await sealForGroup(anna, groupId, `${number}`, { group }));
  }
  // The texts are the numbers 1 to 7 and match the positions of the messages, so a page can be
  // read off as a string of digits.
  const page = async (range: string) => {
    const { items, ...rest } = (await boris.get(`/api/groups/history?groupId=${groupId}&limit=3${range}`)).body;
    return { texts: (await textsIn(boris, items)).join(''), ...rest };
  };
  // Without a range the last three come, in ascending order. Going back, before=5 gives 2 to 4,
  // and before=2 leaves only 1 with nothing more to load. Going forward, after=3 gives the next
  // three, 4 to 6, and not the newest.
  expect(await page('')).toMatchObject({ texts: '567', beforeCursor: 5, afterCursor: 7, hasMore: true });
  expect(await page('&before=5')).toMatchObject({ texts: '234', hasMore: true });
  expect(await page('&before=2')).toMatchObject({ texts: '1', hasMore: false });
  expect(await page('&after=3')).toMatchObject({ texts: '456', afterCursor: 6 });
  expect(await page('&after=7')).toMatchObject({ texts: '' });
});

it('what is deleted is gone for those for whom it was deleted', async () => {
  const groupId = await newGroup(anna, [boris, vera]);
  // The places are 0 for Anna, 1 for Boris and 2 for Vera. The requests below name a place beside
  // the person, and the two have to match, since each person asks with the epoch of their own
  // stay.
  const epochs = (await groupOf(anna, groupId)).members.map(({ epoch }) => epoch);
  const [first, second, third] = [
    await sendToGroup(anna, groupId, 'first'),
    await sendToGroup(anna, groupId, 'second'),
    await sendToGroup(anna, groupId, 'third'),
  ];
  const about = (place: number, ...messages: { id: string }[]) => ({
    ...newRequest(),
    groupId,
    epoch: epochs[place],
    items: messages.map(({ id }) => ({ sender: anna.key, id })),
  });
  const remove = (person: TestPerson, place: number, scope: string, ...messages: { id: string }[]) =>
    person.post('/api/groups/history/delete', { ...about(place, ...messages), scope });
  const textsOf = async (person: TestPerson) => (await textsIn(person, (await history(person, groupId)).items)).join();

  // Deleting for all is refused to Boris, who didn't write the message. For himself he may hide
  // it, and Vera's history stays as it was.
  expect((await remove(boris, 1, 'all', first)).status).toBe(403);
  expect((await remove(boris, 1, 'me', first)).body.hiddenIds).toEqual([{ sender: anna.key, id: first.id }]);
  expect([await textsOf(boris), await textsOf(vera)]).toEqual(['second,third', 'first,second,third']);

  await boris.post('/api/groups/history/read', about(1, second, third));
  // The message second has two recipients, of whom only Boris has read it. As long as one reading
  // is missing, Anna may still delete it for all.
  const status = async () => (await anna.post('/api/groups/history/status', about(0, second))).body.items[0];
  expect(await status()).toMatchObject({ recipientCount: 2, readCount: 1, allRead: false, canDeleteForAll: true });
  expect((await anna.post('/api/groups/history/readers', about(0, second))).body.readers).toMatchObject([
    { publicKey: boris.key },
  ]);
  expect((await remove(anna, 0, 'all', second)).status).toBe(200);
  expect([await textsOf(boris), await textsOf(vera)]).toEqual(['third', 'first,third']);
  const { answer: _answer, ...again } = second;
  expect((await anna.post('/api/groups/history/send', again)).status).toBe(410);
  // Boris has read third already, so with Vera everybody has. From then on deleting it for all is
  // a conflict.
  await vera.post('/api/groups/history/read', about(2, third));
  expect((await remove(anna, 0, 'all', third)).status).toBe(409);
  // What was deleted before it arrived doesn't come afterwards.
  const unsent = await sealForGroup(anna, groupId, 'unsent');
  await remove(anna, 0, 'all', unsent);
  expect((await anna.post('/api/groups/history/send', unsent)).status).toBe(410);

  // Two deletions concern Boris: first, which he hid himself, and second, which Anna deleted for
  // all. Asking for what comes after 1 leaves only the latter, at 2. The message that was deleted
  // before it arrived adds no entry.
  const rooms = [{ groupId, epoch: epochs[1], after: 1 }];
  const snapshot = (await boris.post('/api/groups/history/delivery-snapshot', { rooms, inbox: false })).body;
  expect(snapshot).toMatchObject({
    deletions: [
      { groupId, epoch: epochs[1], afterCursor: 2, hasMore: false, items: [{ id: second.id, scope: 'all' }] },
    ],
  });

  // A clearing that is repeated doesn't take what came after it.
  const clear = { ...newRequest(), groupId, epoch: epochs[2] };
  const cleared = await vera.post('/api/groups/history/clear', clear);
  await sendToGroup(anna, groupId, 'fourth');
  expect((await vera.post('/api/groups/history/clear', clear)).body).toEqual(cleared.body);
  // The clearing took first and third from Vera alone. Boris still has third, as second was
  // deleted for all and first he had hidden himself.
  expect([await textsOf(vera), await textsOf(boris)]).toEqual(['fourth', 'third,fourth']);
});

it('who deletes their account leaves their groups, and nothing that they wrote', async () => {
  const groupId = await newGroup(anna, [boris]);
  const sent = [await sendToGroup(anna, groupId, 'one'), await sendToGroup(anna, groupId, 'two')];
  await sendToGroup(boris, groupId, 'three');
  await changeGroup(anna, groupId, 'members/add', { members: [vera.key] });
  const end = ({ key, login, proof }: TestPerson) => ({ publicKey: key, login, proof, requestId: randomHex(64) });
  // Vera was only invited, so her going ends a pending invitation and leaves no notice. Anna was a
  // member and the administrator, so Boris is told that somebody left and takes over her role.
  for (const person of [vera, anna]) {
    expect((await person.post('/api/accounts/delete', end(person))).status).toBe(200);
  }
  expect(await groupOf(boris, groupId)).toMatchObject({
    members: [{ publicKey: boris.key, role: 'admin' }],
    pendingMembers: [],
    membershipNotices: [{ kind: 'left' }],
  });
  // Anna's texts are out of the history at once, while the entries that tell devices to drop their
  // copies may come a little later. That is why only those are polled for.
  expect(await textsIn(boris, (await history(boris, groupId)).items)).toEqual(['three']);
  // His devices learn of it as it is cleared away.
  await expect
    .poll(async () => (await history(boris, groupId)).deletions.items)
    .toMatchObject(sent.map(({ id }) => ({ sender: anna.key, id, scope: 'all' })));
});

it('whoever is asked into a group by somebody whom they have blocked still hears of it from others', async () => {
  const groupId = await newGroup(anna, [boris]);
  // Boris has to be an administrator to invite, and a contact of Vera to invite her.
  await changeGroup(anna, groupId, 'member-role', { publicKey: boris.key, role: 'admin' });
  await connect(boris, vera);
  await vera.post('/api/blocks', { peer: anna.key, blocked: true });
  // Anna goes first on purpose: her attempt must neither show up at Vera nor stand in the way of
  // Boris's, which is the one that has to arrive.
  for (const inviter of [anna, boris]) await changeGroup(inviter, groupId, 'members/add', { members: [vera.key] });
  const { items } = (await vera.get('/api/groups/invitations')).body;
  expect(items).toMatchObject([{ groupId, peerName: expect.stringMatching(/^boris/) }]);
});

it('a group about one card has exactly the people who were chosen for it', async () => {
  const groupId = randomHex(32);
  const body = { tool: 'point', cardId: randomHex(32), title: 'Gift', description: '', groupId, ...newRequest() };
  // Each call repeats the same group id and request fields. The refused one doesn't use them up,
  // so the second call may come with other members, unlike a changed repeat of a request that
  // succeeded.
  const create = (members: string[]) => anna.post('/api/groups/together/create', { ...body, members });
  const refused = await create([boris.key, randomHex(64)]);
  expect(refused).toMatchObject({ status: 409, body: { error: expect.stringContaining('Выберите других') } });
  const { group } = (await create([boris.key, vera.key])).body;
  // Nobody is asked here: those chosen are members at once and nothing is pending. Such groups are
  // also left out of the plain list, which shows them only with includeTogether.
  expect(group).toMatchObject({ purpose: { tool: 'point', creator: anna.key }, pendingMembers: [], state: 'active' });
  expect(keysIn(await groupOf(vera, groupId))).toEqual([anna.key, boris.key, vera.key]);
  expect((await vera.get('/api/groups?directory=')).body.groups).toEqual([]);

  // Whoever was only brought along gets no strangers for contacts.
  const connectTo = async ({ key }: TestPerson) => {
    return (await boris.post('/api/groups/contact', { groupId, publicKey: key })).status;
  };
  // Anna was a contact of Boris before, Vera is a stranger to him. Only when Vera has written
  // something in the group may he add her.
  expect([await connectTo(vera), await connectTo(anna)]).toEqual([409, 200]);
  await sendToGroup(vera, groupId, 'At the lake');
  expect(await connectTo(vera)).toBe(200);

  // What it is about may be a surprise for whoever is no longer a friend.
  await boris.post('/api/blocks', { peer: anna.key, blocked: true });
  // Boris blocking the creator changes nothing about the members. When Anna blocks Boris he is
  // out, and when Vera drops Anna as a contact, Vera herself is out and the history is closed to
  // her.
  expect(keysIn(await groupOf(anna, groupId))).toHaveLength(3);
  await anna.post('/api/blocks', { peer: boris.key, blocked: true });
  expect(keysIn(await groupOf(anna, groupId))).toEqual([anna.key, vera.key]);
  await vera.post('/api/contacts/remove', { id: randomHex(32), peer: anna.key });
  expect(keysIn(await groupOf(anna, groupId))).toEqual([anna.key]);
  expect((await vera.get(`/api/groups/history?groupId=${groupId}&limit=50&deletionAfter=0`)).status).toBe(404);
});

it('what one person makes fills neither the screen nor the lists of others', async () => {
  // Hides the imported helper of the same name within this test. This one only makes the body of a
  // request and creates nothing.
  const newGroup = (title = 'More') => ({ ...newRequest(), groupId: randomHex(32), title, description: '' });
  // Counts the requests that succeed before the first refusal. The bound of 100 ends the loop even
  // if no refusal comes, and then the check below fails.
  const takenOf = async (post: () => Promise<Answer>) => {
    let taken = 0;
    while (taken < 100 && (await post()).status === 200) taken++;
    return taken;
  };
  const card = () => ({ tool: 'point', cardId: randomHex(32), members: [boris.key] });
  // Grows with each request, so that a refusal comes from the number of profiles and not from a
  // revision that was sent before.
  let revision = 0;
  for (const taken of [
    await takenOf(() => anna.post('/api/groups/create', { ...newGroup(), members: [boris.key] })),
    await takenOf(() => anna.post('/api/groups/together/create', { ...newGroup(), ...card() })),
    await takenOf(() => anna.post('/api/groups/profile', { name: 'Anna', revision: ++revision })),
  ]) {
    expect(taken).toBeGreaterThanOrEqual(10);
    expect(taken).toBeLessThan(100);
  }

  await connect(vera, boris);
  await vera.post('/api/groups/profile', { name: '\u202eareV', revision: 1 });
  await vera.post('/api/groups/create', { ...newGroup('\u202eylimaF\nyours'), members: [boris.key] });
  const { items } = (await boris.get('/api/groups/invitations')).body;
  // Anna's many invitations come before it in the list, so the newest one is taken from the end.
  // It also shows that the limit Anna ran into doesn't keep Vera from inviting Boris.
  expect(items.at(-1)).toMatchObject({ title: 'ylimaF yours', peerName: 'areV' });
});

it('the photos of strangers, whom a contact brings along to ever more cards, do not fill a phone', async () => {
  // A photo of 89,951 characters. Each of the 12 rooms has 41 members with one, so repeating it
  // for each of them would give 492 photos, or over 44 million characters, well above the limit
  // checked below.
  const photo = `data:image/jpeg;base64,/9j/wAARCAAQABADAREAAhEBAxEB${'A'.repeat(89_900)}`;
  await anna.post('/api/groups/profile', { name: 'Anna', revision: 1, photo });
  const strangers = await guestsOf(anna, 40);
  for (const stranger of strangers) {
    await stranger.post('/api/groups/profile', { name: 'Stranger', revision: 1, photo });
  }
  const friends = await newGroup(anna, [boris]);
  const members = [boris, ...strangers].map(({ key }) => key);
  const newRoom = () => ({ ...newRequest(), groupId: randomHex(32), tool: 'point', cardId: randomHex(32), members });
  for (let count = 0; count < 12; count++) {
    await anna.post('/api/groups/together/create', { ...newRoom(), title: 'Where?', description: '' });
  }

  const list = await (await boris.request('/api/groups?directory=&includeTogether=true')).text();
  expect(list.length).toBeLessThan(35_000_000);
  const groups: { id: string; members: { photo?: string }[] }[] = JSON.parse(list).groups;
  expect(groups).toHaveLength(13);
  // The saving must not touch ordinary groups: in the group of friends Anna's photo is still there
  // in full.
  expect(groups.find(({ id }) => id === friends)!.members[0]!.photo).toBe(photo);
});

it('a text stays for whoever is away for over a month or joins only then, and not for those who have it', async () => {
  let time = Date.now();
  // Only setInterval is replaced, so requests and other timers go on in real time. It has to
  // happen before the server starts, because intervals that were set earlier would stay real.
  vi.useFakeTimers({ toFake: ['setInterval'] });
  const swept = await startServer({ development: true, now: () => time, log: () => {} });
  const people = await Promise.all(['anna', 'boris', 'vera'].map(name => registeredPerson(name, swept)));
  const [organiser, reader, away] = people as [TestPerson, TestPerson, TestPerson];
  await Promise.all([connect(organiser, reader), connect(organiser, away)]);
  const groupId = await newGroup(organiser, [reader, away]);
  await sendToGroup(organiser, groupId, 'Birthday of Dora');
  const other = await newGroup(organiser, [reader]);
  await changeGroup(organiser, other, 'members/add', { members: [away.key] });
  await sendToGroup(organiser, other, 'Welcome');
  await reader.post('/api/groups/history/ack', { items: await inboxOf(reader) });
  // The server's clock moves on by a day, and then a minute of intervals passes, so that whatever
  // the server does at such intervals sees the new date on each of the 33 days.
  for (let day = 0; day < 33; day++) {
    time += 86_400_000;
    vi.advanceTimersByTime(60_000);
  }
  // Only the first text is here, as the invitation to the other group is still open. After
  // joining, its text is there too, although it was written over a month before.
  expect(await textsIn(away, await inboxOf(away))).toEqual(['Birthday of Dora']);
  await join(away, other);
  expect(await textsIn(away, (await history(away, other)).items)).toEqual(['Welcome']);
  await away.post('/api/groups/history/ack', { items: await inboxOf(away) });
  // Nobody waits for the text any more, since both have acknowledged it, and another 30 days later
  // it is gone from the history.
  time += 30 * 86_400_000;
  expect((await history(away, groupId)).items).toEqual([]);
  vi.useRealTimers();
  await swept.close();
});

it('a text for which somebody still waits outlives weeks in which the server was off, and so do receipts and reactions', async () => {
  let time = Date.now();
  // Keeps its data from one start to the next. The clock is read through the variable, so it can
  // be moved while no server is running.
  const kept = keptServer({ now: () => time });
  const first = await kept.start();
  const [nina, oleg] = await Promise.all([registeredPerson('nina', first), registeredPerson('oleg', first)]);
  await connect(nina, oleg);
  const groupId = await newGroup(nina, [oleg]);
  await sendToGroup(nina, groupId, 'Hello');
  for (const kind of ['receipt', 'reaction'] as const) {
    const said = await sealForGroup(nina, groupId, kind, { kind, data: { targetAuthor: oleg.key } });
    await nina.post('/api/groups/history/send', said);
  }
  await kept.end(() => {});
  // The 40 days pass between two starts, so nothing was swept during them. The next start finds
  // messages that are all over a month old at once and must spare those that Oleg hasn't fetched.
  time += 40 * 86_400_000;
  await kept.start(nina, oleg);
  expect(await textsIn(oleg, await inboxOf(oleg))).toEqual(['Hello', 'receipt', 'reaction']);
});

it('members see each other and the pictures of the group, and nobody else does', async () => {
  const groupId = await newGroup(anna, [boris, vera]);
  // The head of a picture of 16 by 16 points.
  const jpeg = (letter: string) => `data:image/jpeg;base64,/9j/wAARCAAQABADAREAAhEBAxEB${letter.repeat(400)}`;
  const cover = { revision: randomHex(32), updatedAt: 5, image: jpeg('A') };
  await anna.post('/api/groups/profile', { name: 'Anna', revision: 5, photo: jpeg('B'), cover });
  expect((await groupOf(boris, groupId)).members[0]).toMatchObject({ photo: jpeg('B'), cover: { updatedAt: 5 } });
  const profileCover = `profile-cover?groupId=${groupId}&peer=${anna.key}&revision=${cover.revision}`;
  const changed = await changeGroup(anna, groupId, 'update', {
    photo: jpeg('C'),
    wallpaper: jpeg('D'),
    cover: jpeg('E'),
  });
  // The photo comes with the group itself, while the wallpaper and the cover are only announced
  // and have to be fetched by their revision, as the reads below do.
  expect(changed.body.group).toMatchObject({ photo: jpeg('C'), wallpaperRevision: 1, hasCover: true });
  expect((await changeGroup(anna, groupId, 'update', { photo: 'data:text/html,no' })).status).toBe(400);

  const writing = { groupId, instance: 'phone', seq: 1, active: true };
  await anna.post('/api/typing', writing);
  await vera.post('/api/presence', { instance: 'phone', visible: true, busy: false, callSession: null, peers: [] });
  // The same addresses are used twice: here a member gets these bodies, and further down a
  // stranger gets 404 for each of them.
  const reads = [
    [profileCover, cover],
    [`wallpaper?groupId=${groupId}&revision=1`, { revision: 1, photo: jpeg('D') }],
    [`cover?groupId=${groupId}&revision=1`, { revision: 1, photo: jpeg('E') }],
    [`presence?groupId=${groupId}`, { members: expect.arrayContaining([{ publicKey: vera.key, online: true }]) }],
  ] as const;
  for (const [path, body] of reads) expect((await boris.get(`/api/groups/${path}`)).body).toEqual(body);
  // Without the field active, Boris reports nothing about himself and learns who is writing, which
  // is Anna alone.
  expect((await boris.post('/api/typing', { groupId })).body).toEqual({ peers: [anna.key] });

  await anna.post('/api/blocks', { peer: boris.key, blocked: true });
  // In an ordinary group a block removes nobody. It only takes the cover of Anna's profile from
  // Boris, also by its direct address, while Vera still gets it.
  expect((await groupOf(boris, groupId)).members[0]).not.toHaveProperty('cover');
  expect((await boris.get(`/api/groups/${profileCover}`)).status).toBe(409);
  expect((await vera.get(`/api/groups/${profileCover}`)).body).toEqual(cover);

  // People who met in a group become contacts, and may complain about each other.
  expect((await boris.post('/api/groups/contact', { groupId, publicKey: vera.key })).body).toMatchObject({
    state: 'accepted',
    peer: { publicKey: vera.key },
  });
  // Place 1 is Boris, so the complaint names the stay of the one who complains and not that of its
  // target.
  const { epoch: groupEpoch } = (await groupOf(boris, groupId)).members[1]!;
  const complaint = { id: randomHex(32), groupId, groupEpoch, target: vera.key, reason: 'spam', text: 'Adverts' };
  const complain = async (more = {}) => (await boris.post('/api/moderation/reports', { ...complaint, ...more })).body;
  // The two calls run one after the other with the same id. The second is recognised as a repeat
  // and still succeeds, so a device may send it again without making two complaints.
  expect([await complain(), await complain()]).toEqual([
    { id: complaint.id, duplicate: false },
    { id: complaint.id, duplicate: true },
  ]);

  const stranger = await registeredPerson('stranger', server);
  for (const [path] of reads) expect((await stranger.get(`/api/groups/${path}`)).status).toBe(404);
  for (const [path, body] of [
    ['groups/contact', { groupId, publicKey: vera.key }],
    ['typing', { groupId }],
    ['moderation/reports', { ...complaint, id: randomHex(32) }],
  ] as const) {
    expect((await stranger.post(`/api/${path}`, body)).status).toBe(404);
  }
  await changeGroup(vera, groupId, 'leave');
  // Leaving the group doesn't put Vera out of reach: Boris's own stay goes on, and a new complaint
  // about her is still taken.
  expect(await complain({ id: randomHex(32) })).toMatchObject({ duplicate: false });
});

it('nobody gets hundreds of contacts by a group into which one member brings ever more guests', async () => {
  // All 60 are contacts of Anna and strangers to Vera, so each request below would add a new
  // contact to Vera's list.
  const guests = await guestsOf(anna, 60);
  const groupId = await newGroup(anna, [vera, ...guests]);
  const ask = async (guest: TestPerson) =>
    (await guest.post('/api/groups/contact', { groupId, publicKey: vera.key })).status === 200;
  // Sent all at once, to show that the limit also holds for requests that overlap: 50 succeed and
  // 10 don't.
  const added = await Promise.all(guests.map(ask));
  expect(added.filter(Boolean)).toHaveLength(50);
  // The answers keep the order of the guests, so the place of the first refusal is also the place
  // of the guest.
  const refused = guests[added.indexOf(false)]!;
  // An invitation from Vera herself makes them contacts despite the limit, and the same request
  // through the group then succeeds.
  await letIn(vera, refused);
  expect(await ask(refused)).toBe(true);
});

it('goes on with the folder of a server that held no places for those who are invited', async () => {
  const kept = keptServer();
  const before = await kept.start();
  const [nina, oleg] = await Promise.all([registeredPerson('nina', before), registeredPerson('oleg', before)]);
  await connect(nina, oleg);
  const groupId = await newGroup(nina, []);
  await changeGroup(nina, groupId, 'members/add', { members: [oleg.key] });
  const { revision } = await groupOf(nina, groupId);
  // Puts the folder back into an older state: the version that SQLite keeps for the application is
  // 0, and the invited have no rows among the members, although the invitation itself is still
  // there.
  await kept.end(database =>
    database.exec(`PRAGMA user_version = 0; DELETE FROM group_members WHERE state = 'invited'`),
  );
  await kept.start(nina, oleg);
  // Starting anew gives Oleg his place back, and the revision has to rise with it, so that devices
  // take the changed group for news.
  expect((await groupOf(nina, groupId)).revision).toBeGreaterThan(revision);
  await sendToGroup(nina, groupId, 'welcome');
  await join(oleg, groupId);
  // The text was sent before Oleg accepted, so it can only be in his inbox if his place was there
  // again at the time of sending.
  expect(await textsIn(oleg, await inboxOf(oleg))).toEqual(['welcome']);
});
