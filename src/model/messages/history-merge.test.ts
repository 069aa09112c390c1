import { expect, test } from 'vitest';
import { idOf, keyOf } from '@/basics/numbered-ids.fixture';
import { compareChatMessages, mergeHistories } from './history-merge';
import type { ChatMessage } from './message-records';
import { createSeededRandom } from './seeded-random.fixture';
import { deleteLocalMessages } from './tombstones';

function message(seed: number, parts: Partial<ChatMessage> = {}): ChatMessage {
  return { id: idOf(seed), from: 'peer', text: `Текст ${seed}`, status: 'delivered', time: 1000 + seed, ...parts };
}

const video = {
  name: 'film.mp4',
  mime: 'video/mp4',
  bytes: 400_000,
  parts: 2,
  digest: '0'.repeat(64),
  kind: 'video' as const,
  delivery: { v: 1 as const },
};
const times = { v: 2 as const, sourceBytes: 900_000, durationMs: 5000, segmentDurationMs: 1000 };
const openCard = { ...times, state: 'open' as const, reservedBytes: 400_000, maxSegments: 8 };
const finalCard = { ...times, state: 'final' as const, actualBytes: 400_000, actualSegments: 5, digest: keyOf(7) };
const openVideo = { attachment: video, mediaV2: openCard };
const finalVideo = { attachment: { ...video, digest: keyOf(7) }, mediaV2: finalCard };

test('in whatever order copies and deletions arrive, devices agree and nothing deleted returns', () => {
  for (let seed = 1; seed <= 200; seed++) {
    const random = createSeededRandom(seed);
    const events: ChatMessage[] = [];
    const deleted = new Set<string>();
    for (const from of ['me', 'peer'] as const) {
      for (let number = 0; number < 4; number++) {
        // Own and peer messages share ids and times.
        const base = message(number, { from, time: random.below(3), status: 'sent' });
        const copies = random.pick<ChatMessage[]>([
          [base],
          [
            { ...base, ...openVideo },
            { ...base, ...finalVideo },
          ],
          [
            { ...base, attachment: video },
            ...(from === 'peer' ? [{ ...base, attachment: video, mediaDownload: 'pending' as const }] : []),
          ],
        ]);
        events.push(...copies);
        if (random.below(2)) {
          deleted.add(`${from}:${base.id}`);
          events.push(...deleteLocalMessages([random.pick(copies)], [base]));
        }
      }
    }
    const play = () => {
      let state = mergeHistories([], []);
      for (const event of random.shuffledWithRepeats(events)) {
        // Through storage now and then: what was written is read back the same.
        if (random.below(4) === 0) state = mergeHistories([], JSON.parse(JSON.stringify(state)));
        state = random.below(2) ? mergeHistories([[event]], state) : mergeHistories([state], [event]);
      }
      return state;
    };
    const first = play();
    expect(play(), `seed ${seed}`).toEqual(first);
    expect(first).toEqual([...first].sort(compareChatMessages));
    expect(
      first
        .filter(one => one.deleted)
        .map(one => `${one.from}:${one.id}`)
        .sort(),
    ).toEqual([...deleted].sort());
    expect(mergeHistories([first], JSON.parse(JSON.stringify(first)))).toBe(first);
  }
});

test('a long list takes changes one by one and all at once', () => {
  const all = Array.from({ length: 300 }, (_, seed) => message(seed, { time: (seed * 7919) % 211 }));
  const atOnce = mergeHistories([], all);
  let oneByOne = mergeHistories([], all.slice(0, 100));
  let asWholes = oneByOne;
  for (const one of all.slice(100)) {
    oneByOne = mergeHistories([oneByOne], [one]);
    asWholes = mergeHistories([asWholes], [...asWholes, one]);
  }
  expect(oneByOne).toEqual(atOnce);
  expect(asWholes).toEqual(atOnce);
  const edited = { ...asWholes[7]!, text: 'Новый' };
  expect(mergeHistories([asWholes], asWholes.with(7, edited))).toEqual(atOnce.with(7, edited));
  // A message may move, and an older list may be merged again after a newer one came of it.
  const moved = mergeHistories([oneByOne], [{ ...all[150]!, time: 5000 }]);
  expect(moved.at(-1)!.id).toBe(idOf(150));
  expect(moved).toHaveLength(300);
  expect(mergeHistories([oneByOne], [all[0]!])).toBe(oneByOne);
  expect(mergeHistories([oneByOne], [message(999)])).toHaveLength(301);
});

test.each<[string, Partial<ChatMessage>, Partial<ChatMessage>, Partial<ChatMessage>]>([
  ['a later copy may lower the status', { status: 'delivered' }, { status: 'sent' }, { status: 'sent' }],
  ['members unknown here stay', {}, { extra: { a: 1 } } as object, { extra: { a: 1 } } as object],
  [
    'a secure source stays',
    { text: 'secure', secureRoom: keyOf(1), secureSender: idOf(1) },
    { text: 'plain' },
    { text: 'secure' },
  ],
  [
    'a cancelled video stays cancelled',
    { ...openVideo, from: 'me', status: 'pending', mediaDownload: 'failed', mediaV2SendCancelled: true },
    { ...openVideo, from: 'me', status: 'pending' },
    { mediaV2SendCancelled: true, mediaDownload: 'failed' },
  ],
  [
    'a failure stays',
    { from: 'me', status: 'pending', secureRoom: keyOf(1), secureSender: idOf(1), secureFailure: 'closed' },
    { from: 'me', status: 'pending', secureRoom: keyOf(1), secureSender: idOf(1) },
    { secureFailure: 'closed', securePending: true },
  ],
  [
    'a late failure changes nothing that was sent',
    { from: 'me', status: 'sent' },
    { from: 'me', status: 'pending', secureRoom: keyOf(1), secureSender: idOf(1), secureFailure: 'closed' },
    { status: 'sent' },
  ],
])('%s', (_, earlier, later, expected) => {
  const [merged] = mergeHistories([[message(1, earlier)]], [message(1, later)]);
  expect(merged).toMatchObject(expected);
});

test.each<[string, Partial<ChatMessage>, Partial<ChatMessage>]>([
  ['Описание потокового видео изменилось.', openVideo, { ...openVideo, mediaV2: { ...openCard, durationMs: 6000 } }],
  [
    'Противоречивое подтверждение доставки.',
    { from: 'me', status: 'pending', secureRoom: keyOf(1), secureSender: idOf(1), secureFailure: 'closed' },
    { from: 'me', status: 'sent', secureRoom: keyOf(1), secureSender: idOf(1) },
  ],
])('copies that contradict each other fail: %s', (failure, earlier, later) => {
  const known = mergeHistories([], [message(1, earlier), message(2)]);
  expect(() => mergeHistories([known], [message(2, { text: 'new' }), message(1, later)])).toThrow(failure);
  expect(mergeHistories([known], [message(2)])).toBe(known);
});

const DAMAGED = 'История повреждена; она не была перезаписана.';
test.each<[string, unknown]>([
  [DAMAGED, 'text'],
  [DAMAGED, [message(1), null]],
  [DAMAGED, [message(1, { id: 'AB' })]],
  [DAMAGED, [message(1, { text: 'a'.repeat(4001) })]],
  [DAMAGED, [message(1, { readAt: 0 })]],
  [DAMAGED, [message(1, { replyTo: { id: idOf(1), author: keyOf(1), text: ' ' } })]],
  ['Неверное состояние загрузки вложения.', [message(1, { mediaDownload: 'pending' })]],
  ['Повреждён источник защищённого сообщения.', [message(1, { secureRoom: keyOf(1) })]],
  ['Повреждён статус неотправленного сообщения.', [message(1, { secureFailure: 'closed' })]],
  ['Повреждены данные защищённого сообщения.', [message(1, { securePending: 1 } as object)]],
  ['Неверное состояние недоступного потокового видео.', [message(1, { mediaV2NativeOnly: true })]],
  ['Неверные геоданные.', [message(1, { locationInitial: {} } as object)]],
])('damaged histories are refused: %s', (failure, list) => {
  expect(() => mergeHistories([], list)).toThrow(failure);
});

test('a clock that was set back damages no history', () => {
  const later = Date.now() + 86_400_000;
  const profileCover = { revision: idOf(1), updatedAt: later };
  const location = {
    latitude: 1,
    longitude: 2,
    accuracy: 3,
    updatedAt: later,
    startedAt: later,
    expiresAt: later + 60_000,
    sequence: 0,
  };
  expect(mergeHistories([], [message(1, { profileCover }), message(2, { location })])).toHaveLength(2);
});

test('a tombstone keeps only what others still need', () => {
  const span = { startedAt: 1000, expiresAt: 61_000, sequence: 1 };
  const stop = { id: idOf(9), time: 2000, stop: { ...span, stoppedAt: 2000 } };
  const point = { latitude: 1, longitude: 2, accuracy: 3, updatedAt: 1000 };
  const messages = mergeHistories(
    [],
    [
      message(1, { from: 'me', locationPending: stop, readAt: 7, reactions: {}, receivedAt: 3 }),
      message(2, { locationPending: { id: idOf(9), time: 2000, location: { ...point, ...span } } }),
    ],
  );
  const deleted = deleteLocalMessages(messages, [
    { id: idOf(1), from: 'me' },
    { id: idOf(2), from: 'peer' },
  ]);
  expect(deleted).toEqual([
    {
      id: idOf(1),
      from: 'me',
      time: 1001,
      text: '',
      status: 'delivered',
      deleted: true,
      locationPending: stop,
      readAt: 7,
    },
    { id: idOf(2), from: 'peer', time: 1002, text: '', status: 'delivered', deleted: true },
  ]);
  expect(deleteLocalMessages(deleted, [{ id: idOf(1), from: 'me' }])).toBe(deleted);
  expect(() => deleteLocalMessages(deleted, [{ id: idOf(1), from: 'you' as 'me' }])).toThrow(
    'Неверный список сообщений.',
  );
});
