/*
 * Checks how the list of group invitations is read, shown, refreshed and answered, against a
 * scripted server and a hand-made hub. `follow` starts the following at once and gives back
 * handles to the state, the count of list requests and a trigger for group changes. Time is faked,
 * so nothing moves until a test advances the clock; the request counts rest on the 2000 ms pause
 * and the 30 s interval of the runtime.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { groupOf, idOf, newPerson, refusal, scriptedServer } from '../groups.fixture';
import type { GroupHub } from '../hub/group-hub';
import { createGroupInvitations, type GroupInvitation, parseInvitations } from './invitations';

/**
 * The number fixes both ids: `invitation(2)` has the id `idOf(2)` and asks into the group
 * `idOf(102)`. Tests name the expected group from this alone.
 */
const invitation = (number: number, more: Partial<GroupInvitation> = {}): GroupInvitation => {
  const [id, groupId] = [idOf(number), idOf(100 + number)];
  return {
    id,
    groupId,
    direction: 'incoming',
    state: 'pending',
    title: 'Friends',
    peerName: '',
    createdAt: 1,
    ...more,
  };
};

test.each([
  [{ title: 'a'.repeat(81) }],
  [{ title: ' ' }],
  [{ peerName: 'a'.repeat(121) }],
  [{ state: 'accepted' }],
  [{ id: 'A'.repeat(32) }],
] as const)('a list with %j is refused', more => {
  // The damaged item stands after a good one, so this also proves that one bad item refuses the
  // whole list.
  expect(() => parseInvitations({ items: [invitation(1), invitation(2, more)] })).toThrow('Неверное приглашение.');
  // Each of these 101 items is valid by itself; the length alone, one above the limit of 100,
  // makes the reply fail.
  expect(() => parseInvitations({ items: Array(101).fill(invitation(1)) })).toThrow('Неверное приглашение.');
});

test('an invitation reads as it is written', () => {
  // The right-to-left override at the start is dropped and the letters stay in their stored order,
  // so a name can't be displayed as another one.
  const [item] = parseInvitations({ items: [invitation(1, { title: '\u202eylimaF', peerName: '\u202eareV' })] });
  expect(item).toMatchObject({ title: 'ylimaF', peerName: 'areV' });
});

const LIST = '/api/groups/invitations';
const DECISION = `${LIST}/decision`;
/**
 * Its id is the group of `invitation(1)`, and it has a `purpose`. Such a group counts as a talk
 * about a card, so `invitation(1)` must never be shown.
 */
const talk = groupOf([newPerson('Anna')], {
  id: idOf(101),
  purpose: { kind: 'together', tool: 'point', cardId: idOf(1), creator: 'a'.repeat(64) },
});

function follow(...items: GroupInvitation[]) {
  const server = scriptedServer();
  server.answers[LIST] = () => ({ items });
  const hub = {
    api: server.client,
    groups: [talk],
    online: true,
    assertOpen() {},
    refresh: vi.fn(async () => {}),
    // Stands for the group arriving after an acceptance: 102 is the group of `invitation(2)`,
    // which `answer` looks for after syncing.
    async syncGroups() {
      hub.groups = [talk, groupOf([newPerson('Anna')], { id: idOf(102) })];
    },
  };
  // Does nothing until `follow()` hands over its listener. The returned `change` looks the
  // variable up at each call, so it reaches the later listener.
  let change = () => {};
  const invitations = createGroupInvitations(hub as unknown as GroupHub, listener => {
    change = listener;
    return () => {};
  });
  const stop = invitations.follow();
  const shown = () => invitations.current().shown[0]?.id;
  return { server, hub, invitations, stop, shown, change: () => change(), reads: () => server.sent(LIST).length };
}

// Has to come before `follow`, or its interval and the start time of its first read would use the
// real clock.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('the first invitation is shown that asks into a group of its own', async () => {
  const { shown, server, change } = follow(invitation(1), invitation(2));
  // Advancing by nothing still lets the pending promises settle, so the first reply has arrived.
  await vi.advanceTimersByTimeAsync(0);
  expect(shown()).toBe(idOf(2));
  // An empty record fails the parser. The read swallows that, and the earlier list stays on show.
  server.answers[LIST] = () => ({ items: [{}] });
  change();
  await vi.advanceTimersByTimeAsync(2000);
  expect(shown()).toBe(idOf(2));
});

test('many changes cause one look at the list, and nobody looks when it is not followed', async () => {
  const { reads, change, stop } = follow();
  await vi.advanceTimersByTimeAsync(10);
  for (let times = 0; times < 5; times++) change();
  // The clock stands at 1910 ms here, still within the pause after the read at 0. Five changes
  // leave one timer, which fires at 2000.
  await vi.advanceTimersByTimeAsync(1900);
  expect(reads()).toBe(1);
  await vi.advanceTimersByTimeAsync(100);
  expect(reads()).toBe(2);
  // The interval fires once in this span, at 30,000 ms. The last read was at 2000, so no pause
  // holds it back.
  await vi.advanceTimersByTimeAsync(30_000);
  expect(reads()).toBe(3);
  stop();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(reads()).toBe(3);
});

test('where the server tells of changes, others cause no look', async () => {
  const { server, reads, change } = follow();
  server.tell({ type: 'ready' });
  await vi.advanceTimersByTimeAsync(10_000);
  // Taken after 10 s, when the first read and the one that "ready" asked for are both done.
  const before = reads();
  change();
  server.tell({ type: 'changed', topic: 'personal' });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(reads()).toBe(before);
  server.tell({ type: 'changed', topic: 'groups' });
  // The pause is long over, so the request leaves within the same call and no time needs to be
  // advanced.
  expect(reads()).toBe(before + 1);
  // Arrives while the read just begun is still running, so it is remembered and causes a second
  // one 2000 ms later. It also lets group changes cause reads again, which gives the third.
  server.tell({ type: 'disconnected' });
  await vi.advanceTimersByTimeAsync(2000);
  change();
  await vi.advanceTimersByTimeAsync(2000);
  expect(reads()).toBe(before + 3);
});

test('a clock that is set back holds no invitation up', async () => {
  const { reads, change } = follow();
  await vi.advanceTimersByTimeAsync(2000);
  // The last start now lies in the future. Taken literally, the wait would be a whole hour instead
  // of at most 2000 ms.
  vi.setSystemTime(Date.now() - 3_600_000);
  change();
  await vi.advanceTimersByTimeAsync(2000);
  expect(reads()).toBe(2);
});

test('an answer is given once and brings the chat, and the next invitation follows at once', async () => {
  const { invitations, server, hub, shown } = follow(invitation(2), invitation(3));
  await vi.advanceTimersByTimeAsync(0);
  server.answers[DECISION] = () => {
    throw refusal(500);
  };
  await invitations.answer(true);
  expect(invitations.current()).toMatchObject({ isAnswering: false, error: expect.stringContaining('ещё раз') });
  delete server.answers[DECISION];
  // The second call finds `isAnswering` already set, because the first sets it before its first
  // wait. It gives back nothing and sends nothing.
  expect(await Promise.all([invitations.answer(true), invitations.answer(true)])).toEqual([idOf(102), undefined]);
  expect(server.sent(DECISION)).toEqual(Array(2).fill({ id: idOf(2), accept: true }));
  // The server may still list the answered invitation, but its id and state are remembered, so the
  // next one shows. The refused answer ended before `refresh`, hence one call.
  expect([shown(), invitations.current().error, hub.refresh.mock.calls.length]).toEqual([idOf(3), '', 1]);
});

test('whoever has asked many people learns at once what they say', async () => {
  const asked = (number: number, more: Partial<GroupInvitation>) =>
    invitation(number, { direction: 'outgoing', groupId: idOf(200), ...more });
  const accepted = { state: 'accepted' } as const;
  // Three share direction, state and group and are shown together. The fourth is still pending, so
  // it has to wait its turn.
  const { invitations, server } = follow(asked(2, accepted), asked(3, accepted), asked(4, accepted), asked(5, {}));
  const shown = () => invitations.current().shown.map(({ id }) => id);
  await vi.advanceTimersByTimeAsync(0);
  expect(shown()).toEqual([2, 3, 4].map(idOf));
  server.answers[`${LIST}/ack`] = ({ body }: { body: { id: string } }) => {
    if (body.id === idOf(4)) throw refusal(500);
  };
  // The three are acknowledged separately: 2 and 3 go, 4 stays together with the error, and 5
  // isn't shown before 4 is done.
  await invitations.answer(true);
  expect([shown(), invitations.current().error]).toEqual([[idOf(4)], expect.stringContaining('ещё раз')]);
  delete server.answers[`${LIST}/ack`];
  await invitations.answer(true);
  expect([shown(), invitations.current().error]).toEqual([[idOf(5)], '']);
});
