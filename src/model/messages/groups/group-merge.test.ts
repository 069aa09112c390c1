import { expect, test } from 'vitest';
import { idOf, keyOf } from '@/basics/numbered-ids.fixture';
import type { GroupMessage } from '../message-records';
import { REACTIONS } from '../reactions';
import { createSeededRandom } from '../seeded-random.fixture';
import { mergeGroupMessages } from './group-merge';
import { compareGroupMessages, deleteGroupMessage, groupMessageBelongsTo, parseGroupMessages } from './group-messages';

const [own, ...members] = [1, 2, 3, 4].map(keyOf) as [string, ...string[]];

function message(seed: number, parts: Partial<GroupMessage> = {}): GroupMessage {
  const author = parts.author ?? own;
  const from = author === own ? 'me' : 'peer';
  return { id: idOf(seed), author, from, senderEpoch: idOf(7), text: 'Привет', status: 'pending', time: 5, ...parts };
}

const remote = {
  format: 2 as const,
  seq: 3,
  groupId: idOf(1),
  wireId: idOf(2),
  revision: 1,
  sender: own,
  senderEpoch: idOf(7),
  recipient: own,
  recipientEpoch: idOf(7),
  payloadKey: keyOf(9),
  createdAt: 1,
  expiresAt: 2,
};

const attachment = {
  name: 'sea.jpg',
  mime: 'image/jpeg',
  bytes: 4,
  parts: 1,
  digest: keyOf(8),
  kind: 'image' as const,
  delivery: { v: 1 as const },
};

/** Receipts are sets: who confirmed first is not the same on every device. */
function settled(list: readonly GroupMessage[]) {
  return list.map(one => ({
    ...one,
    ...(one.readBy && { readBy: [...one.readBy].sort() }),
    ...(one.deliveredTo && { deliveredTo: [...one.deliveredTo].sort() }),
  }));
}

test('in whatever order messages, receipts, reactions and deletions arrive, devices agree', () => {
  for (let seed = 1; seed <= 200; seed++) {
    const random = createSeededRandom(seed);
    const events: GroupMessage[] = [];
    const deleted = new Set<string>();
    for (let number = 0; number < 6; number++) {
      const base = message(number % 4, { author: number < 4 ? own : members[0], time: random.below(3), remote });
      const copies = [base];
      for (let change = 0; change < 5; change++) {
        const member = random.pick(members);
        const reaction = { emoji: random.pick([...REACTIONS, '' as const]), time: random.below(3), id: idOf(change) };
        const parts = random.pick<Partial<GroupMessage>>([
          { status: random.pick(['queued', 'sent', 'delivered']) },
          { deliveredTo: [member] },
          { readBy: [member], readAt: 1 + random.below(9) },
          { groupReactions: { [member]: reaction } },
          { serverDeleted: true, localSeenAt: 1 + random.below(9) },
        ]);
        copies.push({ ...base, ...parts });
      }
      events.push(...copies);
      if (random.below(2)) {
        deleted.add(base.author + base.id);
        events.push(deleteGroupMessage(random.pick(copies)));
      }
    }
    const play = () => {
      let state: readonly GroupMessage[] = [];
      for (const event of random.shuffledWithRepeats(events)) {
        if (random.below(4) === 0) state = parseGroupMessages(JSON.parse(JSON.stringify(state)), own);
        state = random.below(2) ? mergeGroupMessages([event], state) : mergeGroupMessages(state, [event]);
      }
      return state;
    };
    const first = play();
    expect(settled(play()), `seed ${seed}`).toEqual(settled(first));
    expect(first).toEqual([...first].sort(compareGroupMessages));
    expect(
      first
        .filter(one => one.deleted)
        .map(one => one.author + one.id)
        .sort(),
    ).toEqual([...deleted].sort());
    expect(first.every(one => !one.deleted || !one.remote?.payloadKey)).toBe(true);
    expect(mergeGroupMessages(first, JSON.parse(JSON.stringify(first)))).toBe(first);
  }
});

test('a secure message is never mixed with an unprotected copy', () => {
  const secure = message(1, { text: 'secure', secure: { room: keyOf(5), senderDevice: idOf(5) } });
  const plain = message(1, { text: 'plain', forwarded: true, remote });
  expect(mergeGroupMessages([secure], [plain])).toEqual([secure]);
  expect(mergeGroupMessages([secure], [deleteGroupMessage(plain)])).toEqual([secure]);
  expect(parseGroupMessages(mergeGroupMessages([plain], [secure]), own)).toEqual([secure]);
  expect(mergeGroupMessages([deleteGroupMessage(plain)], [secure])[0]!.deleted).toBe(true);
});

test.each<[string, Partial<GroupMessage>, Partial<GroupMessage>, Partial<GroupMessage>]>([
  [
    'what is known of an unprotected copy counts for the secure one',
    { text: 'secure', secure: { room: keyOf(5), senderDevice: idOf(5) } },
    { text: 'plain', remote, status: 'sent', readBy: members, localSeenAt: 4 },
    {
      text: 'secure',
      secure: { room: keyOf(5), senderDevice: idOf(5) },
      status: 'sent',
      readBy: members,
      localSeenAt: 4,
    },
  ],
  ['a file that is here stays here', { attachment }, { attachment, mediaDownload: 'pending' }, { attachment }],
])('in both orders, %s', (_, one, two, merged) => {
  const copies = [message(1, one), message(1, two)] as const;
  expect(mergeGroupMessages([copies[0]], [copies[1]])).toEqual([message(1, merged)]);
  expect(mergeGroupMessages([copies[1]], [copies[0]])).toEqual([message(1, merged)]);
});

test('a message whose sending failed is not confirmed', () => {
  const secure = { room: keyOf(5), senderDevice: idOf(5) };
  const failed = message(1, { secure, secureFailure: 'closed' });
  expect(mergeGroupMessages([failed], [message(1, { secure })])).toEqual([failed]);
  expect(mergeGroupMessages([message(1, { secure, status: 'sent' })], [failed])[0]!.secureFailure).toBeUndefined();
  expect(() => mergeGroupMessages([failed], [message(1, { secure, status: 'sent' })])).toThrow(
    'Противоречивое подтверждение доставки.',
  );
  expect(() => mergeGroupMessages([failed], [{ ...failed, secureFailure: 'removed' }])).toThrow(
    'Статус неотправленного сообщения изменился.',
  );
});

const DAMAGED = 'История общего чата повреждена.';
test.each<[string, object]>([
  [DAMAGED, { from: 'peer' }],
  [DAMAGED, { status: 'read' }],
  [DAMAGED, { retryBlocked: 1 }],
  ['Неподдерживаемое сообщение общего чата.', { location: {} }],
  ['Неверная ссылка на историю общего чата.', { remote: { ...remote, seq: 0 } }],
  ['Неверная защита сообщения общего чата.', { remote, secure: { room: keyOf(1), senderDevice: idOf(1) } }],
  ['Неверный статус неотправленного сообщения.', { secureFailure: 'closed' }],
  ['Неверные реакции.', { groupReactions: { [own]: { emoji: '🔥', id: idOf(1), time: 1 } } }],
  ['Неверное подтверждение общего чата.', { readBy: ['x'] }],
  ['Неверные участники общего чата.', { recipientEpochs: { [own]: 'x' } }],
  ['Неверная отметка просмотра сообщения.', { localSeenAt: 0 }],
  ['Неверное состояние загрузки вложения.', { mediaDownload: 'failed' }],
])('damaged group histories are refused: %s', (failure, parts) => {
  expect(() => parseGroupMessages([{ ...message(1), ...parts }], own)).toThrow(failure);
});

test('a message belongs to the membership that it was sent to', () => {
  const belongs = (parts: Partial<GroupMessage>, epoch = idOf(7)) =>
    groupMessageBelongsTo(message(1, parts), own, idOf(1), epoch);
  expect(belongs({ remote })).toBe(true);
  expect(belongs({}, idOf(8))).toBe(false);
  expect(belongs({ remote: { ...remote, recipientEpoch: idOf(8) } })).toBe(false);
  expect(belongs({ author: members[0], remote })).toBe(false);
});
