/*
 * Drives a group hub against a fake server, checking both what a caller gets back and which
 * requests went out. Handlers in `server.answers` reply by path and often replace `server.groups`
 * too, because a change takes the reply first and then reads the whole list again. Tests that
 * build a second hub on the same client act out a restart, so whatever it still knows must have
 * been stored.
 */
import { expect, test } from 'vitest';
import { rememberTestingContactKeys } from '@/model/contacts/unshareable-contacts';
import type { Group } from '@/model/messages/groups/group-record';
import { groupOf, idOf, messageOf, newGroupChat, newHub, newPerson, type Person, refusal } from '../groups.fixture';

const [anna, boris, clara] = [newPerson('Anna'), newPerson('Boris'), newPerson('Clara')];
const group = groupOf([anna, boris]);

type Sent = { requestId: string; groupId: string; members: string[]; tool?: 'point'; cardId?: string };

/** The group that a server makes of a creation; the last person is the one who asks. */
function created({ groupId: id, tool, cardId }: Sent, people: readonly Person[]): Group {
  // The purpose is added only when both `tool` and `cardId` were sent, so one helper answers plain
  // creations and card talks alike.
  const purpose = tool && cardId && { kind: 'together' as const, tool, cardId, creator: anna.publicKey };
  return groupOf(people, { id, ...(purpose && { purpose }) });
}

test('a change names the revision that it was made on, and shows what came of it', async () => {
  const { hub, server } = await newGroupChat(anna, group);
  const grown = groupOf([anna, boris, clara], { revision: 2 });
  // The list is replaced before the reply is given: `mutate` synchronizes after taking the reply
  // and returns the group as it is listed then.
  server.answers['/api/groups/members/add'] = () => {
    server.groups = [grown];
    return { group: grown };
  };
  expect(await hub.add(group.id, [clara])).toMatchObject({ revision: 2 });
  expect(hub.conversations.get(group.id)!.summary.members).toHaveLength(3);
  // The request carries revision 1, the one listed when the call was made, although the result is
  // already revision 2.
  expect(server.sent('/api/groups/members/add')).toMatchObject([
    { groupId: group.id, revision: 1, members: [clara.publicKey] },
  ]);
});

test('of two administrators the slower one is refused, and sees what the other did before trying again', async () => {
  const { hub, server } = await newGroupChat(anna, group);
  // Accepts a change only on the revision it holds, and raises that by one. The hub still has 1
  // while the server holds 2, so the first update gets 409; after the refresh it sends 2 and
  // receives 3.
  server.answers['/api/groups/update'] = ({ body }) => {
    const [held] = server.groups as [Group];
    const { revision, title } = body as Group;
    if (revision !== held.revision) throw refusal(409);
    server.groups = [{ ...held, revision: revision + 1, title }];
    return { group: server.groups[0] };
  };
  server.groups = [{ ...group, revision: 2, title: 'By Boris' }];
  await expect(hub.update(group.id, { title: 'By Anna' })).rejects.toMatchObject({ status: 409 });
  await hub.refresh();
  expect(hub.groups[0]).toMatchObject({ title: 'By Boris' });
  expect(await hub.update(group.id, { title: 'By Anna' })).toMatchObject({ title: 'By Anna', revision: 3 });
});

test('a change that was made is no failure when the list can not be read afterwards', async () => {
  const { hub, server } = await newGroupChat(anna, group);
  // Only reading the list fails here. The new title must therefore come from the reply, which was
  // put into the list before the failing synchronization.
  server.answers['/api/groups'] = () => {
    throw refusal(500);
  };
  server.answers['/api/groups/update'] = () => ({ group: { ...group, revision: 2, title: 'New' } });
  expect(await hub.update(group.id, { title: 'New' })).toMatchObject({ title: 'New' });
});

test('who leaves is out of the chat at once', async () => {
  const { hub, server, chat } = await newGroupChat(anna, group);
  // A message is committed first, so that the empty list checked below shows it was cleared.
  await chat.commit([messageOf(1, boris, 2)]);
  const left = { ...group, revision: 2, state: 'left', members: group.members.slice(1) } as Group;
  server.answers['/api/groups/leave'] = () => {
    server.groups = [left];
    return { group: left };
  };
  expect(await hub.leave(group.id)).toMatchObject({ state: 'left' });
  expect([hub.conversations.size, chat.closed, chat.messages]).toEqual([0, true, []]);
  await expect(hub.leave(idOf(7))).rejects.toThrow('Общий чат не найден.');
});

test('a creation that failed goes out under the same ids, and another choice under new ones', async () => {
  const { hub, server } = await newGroupChat(anna, group);
  const path = '/api/groups/create';
  const refuse = () => {
    throw refusal(500);
  };
  server.answers[path] = refuse;
  await expect(hub.create('New', [boris, clara])).rejects.toThrow('No.');
  // The order of people makes no difference to a choice, so this attempt must repeat the first
  // request exactly; `[clara]` alone is a different choice.
  await expect(hub.create('New', [clara, boris])).rejects.toThrow('No.');
  await expect(hub.create('New', [clara])).rejects.toThrow('No.');
  const [first, again, other] = server.sent(path) as [Sent, Sent, Sent];
  expect(again).toEqual(first);
  // The `||` makes this fail if even one of the two ids was reused.
  expect(other.groupId === first.groupId || other.requestId === first.requestId).toBe(false);

  // This reply carries the id of the earlier choice, so it is refused. The next attempt still ends
  // with `other.groupId`: a refused reply doesn't use up the ids of its choice.
  server.answers[path] = () => ({ group: created(first, [anna, clara]) });
  await expect(hub.create('New', [clara])).rejects.toThrow('Сервер вернул другой общий чат.');
  server.answers[path] = ({ body }) => ({ group: created(body, [anna]) });
  expect(await hub.create('New', [clara])).toMatchObject({ id: other.groupId });
  expect(hub.conversations.has(other.groupId)).toBe(true);

  const key = newPerson('Test').publicKey;
  rememberTestingContactKeys([key]);
  await expect(hub.create('New', [{ publicKey: key, name: '' }])).rejects.toThrow('Тестовые контакты');
});

/**
 * Twelve people are one more than the 11 that a `surprise` allows, though `point` would take them.
 */
const people = Array.from({ length: 12 }, (_, number) => newPerson(String(number)));

// Each row breaks one rule: a card id that isn't hex, a blank title, 81 characters where 80 fit,
// nobody chosen, oneself chosen, and too many people.
test.each<[string, Parameters<Awaited<ReturnType<typeof newHub>>['createTogether']>]>([
  ['Неверное обсуждение.', ['point', 'x', 'Talk', [boris]]],
  ['Неверное обсуждение.', ['point', idOf(5), ' ', [boris]]],
  ['Неверное обсуждение.', ['point', idOf(5), 'a'.repeat(81), [boris]]],
  ['Неверный состав обсуждения.', ['point', idOf(5), 'Talk', []]],
  ['Неверный состав обсуждения.', ['point', idOf(5), 'Talk', [anna]]],
  ['Неверный состав обсуждения.', ['surprise', idOf(5), 'Talk', people]],
])('a talk about a card is refused: %s (%#)', async (failure, choice) => {
  const { hub, server } = await newGroupChat(anna, group);
  await expect(hub.createTogether(...choice)).rejects.toThrow(failure);
  expect(server.sent('/api/groups/together/create')).toEqual([]);
});

test('a card has one talk, with the people who were chosen first', async () => {
  const { hub, server } = await newGroupChat(anna, group);
  const path = '/api/groups/together/create';
  // Clara was not asked for, so the reply is refused and the group stays out of the list. The
  // choice of Boris was stored before the request, however, and binds the next hub.
  server.answers[path] = ({ body }) => ({ group: created(body, [anna, boris, clara]) });
  const talk = ['point', idOf(5), 'Talk'] as const;
  await expect(hub.createTogether(...talk, [boris])).rejects.toThrow('Состав обсуждения не подтверждён.');
  expect(hub.groups).toHaveLength(1);
  hub.close();

  const next = await newHub(server.client);
  await next.initialize();
  await expect(next.createTogether(...talk, [boris, clara])).rejects.toThrow('выбор участников обсуждения изменился');
  server.answers[path] = ({ body }) => ({ group: created(body, [anna, boris]) });
  // Two simultaneous calls share one request. Together with the refused attempt before the restart
  // that makes two, both with the same ids.
  const both = await Promise.all([next.createTogether(...talk, [boris]), next.createTogether(...talk, [boris])]);
  const sent = server.sent(path) as Sent[];
  expect(sent).toHaveLength(2);
  expect(sent[1]).toEqual(sent[0]);
  expect(both.map(({ id }) => id)).toEqual([sent[0]!.groupId, sent[0]!.groupId]);
});

test('a silenced group stays so, also after a restart', async () => {
  const { hub, server } = await newGroupChat(anna, group);
  await hub.setMuted(group.id, true);
  // An unknown group is passed over silently, and must not appear in the stored list below.
  await hub.setMuted(idOf(9), true);
  expect(hub.groups[0]!.muted).toBe(true);
  hub.close();
  const next = await newHub(server.client);
  // Nothing is refreshed here, so the flag has to come from the directory that `setMuted` stored.
  await next.loadLocal();
  expect(next.groups).toMatchObject([{ id: group.id, muted: true }]);
});
