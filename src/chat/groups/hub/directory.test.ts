/*
 * Checks how several records of one group become a single one, and what the hub then does with its
 * chats. The first tests hand made-up lists straight to the merge, so no server or storage takes
 * part. The later ones let a hub sync with a scripted server, then look at its groups, its chats
 * and the device's disk. Their steps depend on order, since a sync builds on the list and version
 * that the one before it left.
 */
import { expect, test } from 'vitest';
import { device } from '@/core/crypto/profile/device.fixture';
import type { Group, GroupSecureLifecycle } from '@/model/messages/groups/group-record';
import { secureConversationId } from '@/secure/protocol/trust/chat-context';
import { groupOf, idOf, messageOf, newGroupChat, newHub, newPerson, scriptedServer, signIn } from '../groups.fixture';
import { type DirectoryVersions, mergeDirectory } from './directory-merge';

const [anna, boris] = [newPerson('Anna'), newPerson('Boris')];
const group = (more: Partial<Group> = {}) => groupOf([anna, boris], more);
/**
 * The same people in another membership: only the epoch differs, which is what the merge compares.
 */
const rejoined = group().members.map(member => ({ ...member, epoch: idOf(9) }));
const purpose = { kind: 'together', tool: 'point', cardId: idOf(1), creator: anna.publicKey } as const;
const notice = { id: idOf(1), kind: 'left', name: 'Clara', time: 1 } as const;
const room = secureConversationId({ kind: 'group', groupId: group().id });
/**
 * Gives the state alone, as the merge adds the room that it derives from the group's id.
 */
const secure = (state: GroupSecureLifecycle['state']) => new Map([[group().id, { state }]]);

/**
 * Anna is the device's owner, so memberships are judged by her epoch. `more` is spread last and
 * can replace the empty defaults.
 */
function merge(stored: Group[], given: Group[], more: Partial<DirectoryVersions> = {}): Group[] {
  const nothing = { current: [], statuses: new Map(), openEpochs: new Map() };
  return mergeDirectory({ ownKey: anna.publicKey, stored, given, ...nothing, ...more });
}

// Revisions decide, but `muted` and `purpose` carry over from the known record when a newer one
// lacks them. At equal revisions, 1 and 1, the known title stays and only the notices are taken,
// provided the membership is the same.
test.each<[string, Group, Group, Partial<Group>]>([
  [
    'a newer version',
    group({ muted: true, purpose }),
    group({ revision: 2, title: 'New' }),
    { title: 'New', muted: true, purpose },
  ],
  ['an older version', group({ revision: 2 }), group({ title: 'Old' }), { title: 'Friends' }],
  ['another version of the same number', group(), group({ title: 'Other' }), { title: 'Friends' }],
  [
    'people who left',
    group(),
    group({ title: 'Other', membershipNotices: [notice] }),
    { title: 'Friends', membershipNotices: [notice] },
  ],
])('of two records of a group the newer one counts: %s', (_name, stored, given, expected) => {
  // Missing from the given list, this group must still come out of the merge.
  const other = group({ id: idOf(200) });
  expect(merge([stored, other], [given])).toMatchObject([expected, { id: other.id }]);
});

// Closed, left and leaving states replace the server's record, with the higher revision: stored 1
// and given 3 make 3. An active state keeps the stored record at revision 1 if the server reports
// a removal or another epoch; otherwise revision 3 wins as usual.
test.each<[string, GroupSecureLifecycle['state'], Partial<Group>, Partial<Group>]>([
  ['is closed', 'closed', {}, { state: 'deleted', revision: 1, pendingMembers: [] }],
  ['was left', 'left', { revision: 3 }, { state: 'left', revision: 3 }],
  ['is being left', 'leaving', { revision: 3, state: 'left' }, { state: 'active', revision: 3 }],
  ['goes on, whatever the server says', 'active', { revision: 3, state: 'removed' }, { state: 'active', revision: 1 }],
  ['goes on in the old membership', 'active', { revision: 3, members: rejoined }, { revision: 1 }],
  ['has news', 'active', { revision: 3, title: 'New' }, { revision: 3, title: 'New' }],
])('a secure group that %s', (_name, state, given, expected) => {
  const stored = group({ membershipNotices: [notice] });
  const [merged] = merge([stored], [group(given)], { statuses: secure(state) });
  expect(merged).toMatchObject({ ...expected, secureLifecycle: { room, state } });
});

test('what a group is for never changes, and no record brings the history of another room', () => {
  expect(() =>
    merge([group({ purpose })], [group({ revision: 2, purpose: { ...purpose, tool: 'surprise' } })]),
  ).toThrow('Назначение обсуждения изменилось.');
  // The room is compared with the one derived from the group's id before any records are merged,
  // so an empty given list fails too.
  const strange = group({ secureLifecycle: { room: 'a'.repeat(64), state: 'left' } });
  expect(() => merge([strange], [])).toThrow('История общего чата относится к другому защищённому контексту.');
});

test('a new membership begins with an empty history, and nothing stays of the old one', async () => {
  const { hub, server, chat } = await newGroupChat(anna, group());
  await chat.commit([messageOf(1, boris, 2, { text: 'A secret' })]);
  // The revision has to rise: at an equal one the merge would keep the old membership.
  server.groups = [group({ revision: 2, members: rejoined })];
  await hub.refresh();
  const next = hub.conversations.get(chat.summary.id)!;
  expect(next).toMatchObject({ epoch: idOf(9), messages: [], closed: false });
  // Closing alone doesn't empty the chat. The erasing step does, once the chat's pending
  // operations are idle.
  expect(chat).toMatchObject({ closed: true, messages: [] });
  await expect(chat.commit([])).rejects.toThrow('Вы больше не участвуете в этом общем чате.');
  expect([...device.disk.values()].join()).not.toContain('A secret');
});

test('a group that was muted and left is not merged again and again', async () => {
  const { hub, server } = await newGroupChat(anna, group());
  await hub.setMuted(group().id, true);
  // A left group has no open chat, so the check for an already applied list compares `muted` with
  // the group's own value.
  server.groups = [group({ revision: 2, state: 'left', members: [] })];
  await hub.refresh();
  const { groups } = hub;
  await hub.reconcileDirectory();
  // Compares the array itself: an equal list built anew would fail.
  expect(hub.groups).toBe(groups);
});

test('the list is asked for by its version, and a late answer changes nothing', async () => {
  await signIn(anna);
  const server = scriptedServer([group(), group({ id: idOf(200), title: '' })]);
  // Only a version of 64 hex digits is remembered for the next request.
  const version = 'c'.repeat(64);
  server.answers['/api/groups'] = ({ query }) =>
    query.get('directory') === version ? { unchanged: true, version } : { groups: server.groups, version };
  const hub = await newHub(server.client);
  await hub.initialize();
  // A copy, because the disk's own map would change along with any write.
  const written = new Map(device.disk);
  const { groups } = hub;
  await hub.refresh();
  expect(
    server.requests.filter(({ path }) => path === '/api/groups').map(({ query }) => query.get('directory')),
  ).toEqual(['', version]);
  expect(hub.groups).toBe(groups);
  expect(new Map(device.disk)).toEqual(written);

  let answer = (_: unknown) => {};
  server.answers['/api/groups'] = () => new Promise(resolve => (answer = resolve));
  const late = hub.syncGroups();
  // The first request must have reached its handler before the answer is replaced below. Until
  // then `answer` is the placeholder, and calling that would leave `late` pending forever.
  const release = await waitFor(() => answer);
  server.answers['/api/groups'] = () => ({ groups: [group({ revision: 3, title: 'Newest' })], version: '' });
  await hub.syncGroups();
  // Revision 4 would win a merge against 3, but this is request 3 and request 4 has been answered,
  // so the reply is dropped before merging.
  release({ groups: [group({ revision: 4, title: 'Late' })], version: '' });
  await late;
  expect(hub.groups).toMatchObject([{ title: 'Newest' }]);

  server.answers['/api/groups'] = () => ({ unchanged: true, version: 'd'.repeat(64) });
  await expect(hub.syncGroups()).rejects.toThrow('Неверные данные общих чатов.');
});

/**
 * Waits once and doesn't poll, so the value has to be there after five milliseconds.
 */
async function waitFor<Value>(read: () => Value): Promise<Value> {
  await new Promise(resolve => setTimeout(resolve, 5));
  return read();
}

test('one record that makes no sense stops no other group', async () => {
  await signIn(anna);
  const server = scriptedServer([group({ title: '' }), group({ id: idOf(0) }), group({ id: idOf(200) })]);
  const hub = await newHub(server.client);
  await hub.initialize();
  // Reading goes on past the two refused records, and the first failure is kept for the hub to
  // show.
  expect(hub.groups.map(({ id }) => id)).toEqual([idOf(200)]);
  expect(hub).toMatchObject({ online: true, error: 'Неверные данные общего чата.' });
});

test('a new message brings its group to the front, also after a restart', async () => {
  const { hub, server, chat } = await newGroupChat(anna, group());
  const other = group({ id: idOf(200) });
  server.groups = [group(), other];
  await hub.refresh();
  const order = () => hub.groups.map(({ id }) => id);
  expect(order()).toEqual([chat.summary.id, other.id]);
  await hub.conversations.get(other.id)!.commit([messageOf(1, boris, 2)], [], undefined, true);
  // An empty step settles only after those queued before it, so a pending reorder is done by the
  // time the order is read.
  await hub.directory.serialize(async () => {});
  expect(order()).toEqual([other.id, chat.summary.id]);
  await hub.promoteGroup(chat.summary.id, idOf(7));
  expect(order()).toEqual([other.id, chat.summary.id]);
  hub.close();
  const next = await newHub(server.client);
  // Loads from the device without syncing, so the order can only come from what was stored.
  await next.loadLocal();
  expect(next.groups.map(({ id }) => id)).toEqual([other.id, chat.summary.id]);
});
