import { expect, test } from 'vitest';
import { STATUS_STORY_DURATION_MS } from '@/core/formats/special-content';
import { mergeHistories } from '@/model/messages/history-merge';
import type { ChatMessage } from '@/model/messages/message-records';
import { createSeededRandom } from '@/model/messages/seeded-random.fixture';
import { idOf, text } from './conversation.fixture';
import { indexConversationWork } from './work-index';

const reaction = { emoji: '👍', time: 1, id: idOf(9) } as const;
const story = (createdAt: number) => ({
  statusStory: { id: idOf(7), createdAt, expiresAt: createdAt + STATUS_STORY_DURATION_MS },
});
const cover = (updatedAt: number, revision = 1) => ({ profileCover: { revision: idOf(revision), updatedAt } });
const stop = { startedAt: 1000, expiresAt: 70_000, stoppedAt: 2000, sequence: 1 };
const position = { ...stop, stoppedAt: undefined, latitude: 1, longitude: 2, accuracy: 3, updatedAt: 1500 };
const moved = { locationPending: { id: idOf(8), time: 1, location: position } };
const stopped = { locationPending: { id: idOf(8), time: 1, stop } };
const secure = { secureRoom: 'a'.repeat(64), secureSender: 'b'.repeat(32) };

const list = (...messages: Partial<ChatMessage>[]) =>
  mergeHistories(
    [],
    messages.map((more, number) => text(number, more)),
  );
const numbers = (messages: readonly ChatMessage[]) => messages.map(({ id }) => Number.parseInt(id, 16));

test('every message is listed where something is left to do for it', () => {
  const messages = list(
    { status: 'pending', time: 50 },
    { status: 'pending', time: 40 },
    { status: 'pending', ...secure, securePending: true },
    { status: 'pending', ...secure, secureFailure: 'closed', securePending: true },
    { status: 'pending', ...cover(5) },
    { from: 'peer', readAt: 5, status: 'delivered' },
    { from: 'peer', readAt: 5, status: 'delivered', readReceiptSent: true },
    { reactions: { me: { ...reaction, pending: true } } },
    { reactions: { me: reaction } },
    { ...moved, deleted: true },
    { ...stopped, deleted: true },
    { ...stopped, from: 'peer' },
    { from: 'peer', ...cover(5, 1) },
    { from: 'peer', ...cover(5, 2) },
    { from: 'peer', ...story(1000) },
    { from: 'peer', ...story(500), deleted: true },
  );
  const work = indexConversationWork(messages);
  expect(numbers(work.outbox)).toEqual([1, 0]);
  expect(numbers(work.publications)).toEqual([4]);
  expect(numbers(work.reads)).toEqual([5]);
  expect(numbers(work.reactions)).toEqual([7]);
  expect(numbers(work.locations)).toEqual([10]);
  expect(numbers(work.storiesAndCovers)).toEqual([4, 12, 13, 14]);
  expect(work.latestCover).toMatchObject({ me: { id: idOf(4) }, peer: { id: idOf(13) } });
  expect(work.hasSupersededCover).toBe(true);
  expect(work.firstExpiry).toBe(1000 + STATUS_STORY_DURATION_MS);
  expect([0, 8, 9, 12, 99].map(number => work.settled.has(idOf(number)))).toEqual([false, true, true, false, false]);
  expect(indexConversationWork([])).toMatchObject({ firstExpiry: Number.POSITIVE_INFINITY, hasSupersededCover: false });
});

test.each([1, 2, 3])('an index that is carried forward says what a new one says (%#)', seed => {
  const { below, pick } = createSeededRandom(seed);
  const states: Partial<ChatMessage>[] = [
    {},
    { status: 'pending' },
    { status: 'pending', ...cover(1 + below(9)) },
    { deleted: true },
    stopped,
    { reactions: { me: { ...reaction, pending: true } } },
  ];
  let messages: readonly ChatMessage[] = [];
  let carried = indexConversationWork(messages);
  for (let step = 0; step < 200; step++) {
    const changed = Array.from({ length: below(4) }, () => text(below(30), { ...pick(states), time: below(40) }));
    messages = mergeHistories([messages], changed);
    // Somebody else may clear the chat.
    if (!below(40)) messages = mergeHistories([], messages.slice(0, below(20)));
    carried = indexConversationWork(messages, carried);
    const { settled: _, ...rest } = indexConversationWork(messages);
    expect(carried).toMatchObject(rest);
  }
});
