/*
 * Plays whole group chats on three phones with a server of their own and compares what each phone
 * holds in the end. Each test starts the phones through the fixture, makes a group and then acts
 * through the hubs and conversations of the phones. What is sent arrives later, so results are
 * polled with vi.waitFor or read after a refresh. The last test also puts itself between the
 * phones and the server by replacing the global fetch.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { type GroupPhone, groupOfPhones, personOf, startFriends } from './phones.fixture';

afterEach(() => vi.unstubAllGlobals());

async function textsOf(phone: GroupPhone, groupId: string): Promise<string> {
  const { messages } = await phone.chat(groupId);
  // Joining without a separator puts commas between the texts, hence expectations such as
  // 'one,welcome,two'.
  return messages
    .filter(({ deleted }) => !deleted)
    .map(({ text }) => text)
    .join();
}

test('three people write in a group, one with a slow clock, and each sees what was written since they were asked in', async () => {
  const { phones } = await startFriends();
  const [anna, boris, vera] = phones;
  const id = await groupOfPhones([anna, boris]);
  await (await anna.chat(id)).sendText('one');
  await vi.waitFor(async () => expect(await textsOf(boris, id)).toBe('one'));

  // Vera is asked in after 'one' and accepts only after 'welcome'. She is still to see 'welcome':
  // the invitation counts, not the moment she joins.
  await anna.groups.add(id, [{ publicKey: vera.key, name: 'Vera' }]);
  await (await anna.chat(id)).sendText('welcome');
  await vera.decide(id);
  await Promise.all(phones.map(phone => phone.refresh()));
  // The real function is taken out before the spy replaces it; calling Date.now inside the mock
  // would call the mock again without end.
  const now = Date.now;
  const slow = vi.spyOn(Date, 'now').mockImplementation(() => now() - 15_000);
  await (await boris.chat(id)).sendText('two');
  // Date is shared by all that runs in this process, so the clock is slow only while Boris sends.
  // His 'two' must come last although it was written with a time 15 seconds behind.
  slow.mockRestore();
  await vi.waitFor(async () => {
    expect(await Promise.all(phones.map(phone => textsOf(phone, id)))).toEqual([
      'one,welcome,two',
      'one,welcome,two',
      'welcome,two',
    ]);
  });
});

test('what was deleted for all is no longer quoted to whoever only gets the answers to it', async () => {
  const { phones } = await startFriends();
  const [anna, boris, vera] = phones;
  const id = await groupOfPhones([anna, boris]);
  const chat = await anna.chat(id);
  await chat.sendText('secret');
  await vi.waitFor(async () => expect(await textsOf(boris, id)).toBe('secret'));
  await anna.groups.add(id, [personOf(vera)]);
  const secret = chat.messages[0]!;
  // The quote carries the text itself, so the answer takes a copy of 'secret' along to people who
  // never got the original.
  const replyTo = { id: secret.id, author: secret.author, text: secret.text };
  await boris.refresh();
  await (await boris.chat(id)).sendText('really?', undefined, { replyTo });
  // The deletion follows the answer, whose quote is already on its way by then.
  await chat.deleteMessages([secret], 'all');

  await vera.decide(id);
  await vera.refresh();
  await vi.waitFor(async () => expect(await textsOf(vera, id)).toBe('really?'));
  await vi.waitFor(async () => expect((await vera.chat(id)).messages[0]!.replyTo).toMatchObject({ deleted: true }));
});

test('a server that dies in the middle of a change of members leaves one group that all agree on', async () => {
  const { server, phones } = await startFriends();
  const [anna, boris, vera] = phones;

  /** The next request to this path kills the server, before it is carried out or before its answer leaves. */
  let deadly: { path: string; moment: 'before' | 'after' } | undefined;
  // The stub passes requests on through this one; a call to the global fetch would end in the stub
  // again.
  const send = globalThis.fetch;
  vi.stubGlobal('fetch', async (...request: Parameters<typeof fetch>) => {
    if (!deadly || !String(request[0]).includes(deadly.path)) return send(...request);
    const { moment } = deadly;
    // Disarmed before the first await, so that one request alone is hit and a repeated one gets
    // through.
    deadly = undefined;
    // With 'after' the server carries the request out, but the caller sees the same failure as
    // with 'before'.
    if (moment === 'after') await send(...request);
    await server.close();
    await server.start();
    throw new TypeError('The server is gone.');
  });

  let id = '';
  const listOf = (phone: GroupPhone) => {
    const group = phone.groups.groups.find(group => group.id === id);
    return group?.state === 'active' ? group.members.map(({ publicKey, role }) => [publicKey, role].join()) : undefined;
  };
  const isIn = (phone: GroupPhone) => listOf(phone) !== undefined;
  // The order matters, as each step starts from the group that the former one left: Vera can be
  // added again only because Boris removed her.
  const steps: [path: string, act: () => Promise<unknown>, isDone: () => boolean][] = [
    [
      'groups/create',
      async () => {
        // When create throws, id keeps its former value, so isDone is false and the step is run
        // again.
        id = (await anna.groups.create('Friends', [boris, vera].map(personOf))).id;
      },
      () => isIn(anna),
    ],
    ['invitations/decision', () => boris.decide(id), () => isIn(boris)],
    ['invitations/decision', () => vera.decide(id), () => isIn(vera)],
    ['member-role', () => anna.groups.role(id, boris.key, 'admin'), () => listOf(vera)![1]!.endsWith('admin')],
    ['members/remove', () => boris.groups.remove(id, vera.key), () => !isIn(vera)],
    [
      'members/add',
      () => anna.groups.add(id, [personOf(vera)]),
      () => anna.groups.groups.some(group => group.id === id && group.pendingMembers?.length === 1),
    ],
    ['invitations/decision', () => vera.decide(id), () => isIn(vera)],
    ['groups/leave', () => anna.groups.leave(id), () => !isIn(anna)],
    ['groups/delete', () => boris.groups.delete(id), () => !phones.some(isIn)],
  ];
  for (const moment of ['before', 'after'] as const) {
    for (const [path, act, isDone] of steps) {
      deadly = { path, moment };
      await act().catch(() => {});
      // Still armed would mean that no request went to this path, and the step would have tested
      // nothing.
      expect(deadly, path).toBeUndefined();
      for (const phone of phones) await phone.refresh();
      // The first failure says nothing about what the server did, so the refreshed state decides.
      // This second attempt is not caught: it has to succeed.
      if (!isDone()) await act();
      for (const phone of phones) await phone.refresh();
      expect(isDone(), `${path} ${moment}`).toBe(true);

      const present = phones.filter(isIn);
      // The set has one entry when all present members hold the same list in the same order, and
      // none when nobody is left.
      expect(new Set(present.map(phone => listOf(phone)!.join())).size).toBeLessThan(2);
      if (present.length === 0) continue;
      await (await present[0]!.chat(id)).sendText(path);
      for (const phone of phones) await phone.refresh();
      for (const phone of phones) {
        if (isIn(phone)) expect(await textsOf(phone, id)).toMatch(new RegExp(`${path}$`));
        else expect(phone.groups.conversations.get(id)).toBeUndefined();
      }
    }
    // The steps delete only the group in id, so a second one left behind by a repeated create
    // would show up here.
    expect(anna.groups.groups.filter(({ state }) => state === 'active')).toEqual([]);
  }
});
