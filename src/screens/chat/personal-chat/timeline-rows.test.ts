/*
 * Checks how messages, calls and tool events become the rows of a chat, and which calls are shown
 * at all. Most tests run one builder several times, because it remembers the rows it made:
 * unchanged rows must come back as the same objects, yet hold what a fresh builder would give. The
 * parts below are shared, and each test spreads them and replaces only what it is about.
 */
import { expect, test } from 'vitest';
import type { ChatMessage } from '@/model/messages/message-records';
import { rowKeyOf } from '../timeline/chat-rows';
import { shownCalls } from './shown-calls';
import { createTimelineRows, type TimelineParts } from './timeline-rows';

/**
 * Local time, as the rows split days at local midnight. Months count from 0, so 11 is December.
 */
const day = (date: number, hour = 12) => new Date(2026, 11, date, hour).getTime();
const message = (id: string, time: number, rest: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  from: 'peer',
  text: id,
  time,
  status: 'delivered',
  ...rest,
});
const parts: TimelineParts = {
  messages: [message('a', day(1)), message('b', day(1, 23)), message('c', day(2, 0))],
  calls: [{ id: 'call', time: day(1, 20) } as never],
  told: [{ key: 'letter', time: day(1, 13), card: () => null }],
  selected: new Set(),
  isSelecting: false,
  found: undefined,
  // Says "sending" of whatever it is asked about; the builder asks only for own pending messages,
  // so the peer's rows stay at rest.
  sendingOf: () => ({ isSending: true, error: undefined }),
};

test('calls and what tools tell stand among the messages, and each day has a first row', () => {
  const rows = createTimelineRows()(parts);
  expect(rows.map(row => [row.key, row.isFirstOfDay])).toEqual([
    ['peer:a', true],
    ['letter', false],
    ['call:call', false],
    ['peer:b', false],
    ['peer:c', true],
  ]);
});

test('of calls that could not begin the last one is told, until something is written', () => {
  const call = (id: string, time: number, reason = 'Не удалось начать звонок.') => ({ id, time, reason }) as never;
  const logs = [call('c', day(3)), call('b', day(2)), call('a', day(1, 13), 'Пропущенный звонок')];
  const shown = (dismissedAt: number, clearedAt: number, ...messages: ChatMessage[]) =>
    shownCalls({ logs, messages, dismissedAt, clearedAt }).map(({ id }) => id);
  // Calls c and b could not begin, a did. The message is from noon of day 1, before c, so c is
  // still told; b is left out because a newer failure exists.
  expect(shown(0, 0, message('m', day(1)))).toEqual(['c', 'a']);
  expect(shown(0, 0, message('m', day(3) + 1))).toEqual(['a']);
  // An own message that is still pending has not reached anybody, so it doesn't make the failure
  // forgotten, though it is later than c.
  expect(shown(0, 0, message('m', day(3) + 1, { from: 'me', status: 'pending' }))).toEqual(['c', 'a']);
  // Dismissed at the very time of c: a failure must be later than that to be shown, so an equal
  // time hides it.
  expect(shown(day(3), 0)).toEqual(['a']);
  expect(shown(0, day(1, 14))).toEqual(['c']);
});

test('only what has changed is another row', () => {
  const build = createTimelineRows();
  const before = build(parts);
  const news = message('new', day(2), { from: 'me', status: 'pending' });
  const after = build({ ...parts, messages: [...parts.messages, news], selected: new Set(['peer:b']) });
  // Rows in order: a, letter, call, b, c, new. Another `selected` set makes the builder go through
  // all messages again, but only b differs from its old row, and the last one is new.
  expect(after.map(row => before.includes(row))).toEqual([true, true, true, false, true, false]);
  expect(after.at(-1)).toMatchObject({ isSending: true });
});

test('photos of one album are one row, which stays the same while they do', () => {
  const photo = (id: string, index: number) =>
    message(id, day(3), { attachment: { kind: 'image', album: { id: 'f'.repeat(32), index, count: 2 } } as never });
  const build = createTimelineRows();
  const messages = [photo('1', 0), photo('2', 1)];
  const [album, ...rest] = build({ ...parts, calls: [], told: [], messages });
  expect([album, rest]).toMatchObject([{ album: messages }, []]);
  // A copied list with the same photos: albums are compared photo by photo, not by their array, so
  // the row survives.
  expect(build({ ...parts, calls: [], told: [], messages: [...messages] })[0]).toBe(album);
  expect(build({ ...parts, calls: [], told: [], messages, isSelecting: true })).toHaveLength(2);

  const found = build({ ...parts, calls: [], told: [], messages, found: 'peer:1' });
  // The album stands under its head, photo 2, so a search that leads to photo 1 has to mark that
  // row.
  expect(found).toMatchObject([{ key: 'peer:2', isFound: true }]);
  expect(rowKeyOf(found, 'peer:1')).toBe('peer:2');
});

test('whatever changes, the rows are those that would be made anew', () => {
  const photo = (id: string, rest: Partial<ChatMessage> = {}) =>
    message(id, day(3), {
      attachment: { kind: 'image', album: { id: 'f'.repeat(32), index: Number(id), count: 3 } } as never,
      ...rest,
    });
  const [a, b, c] = parts.messages as [ChatMessage, ChatMessage, ChatMessage];
  const own = message('own', day(2), { from: 'me', status: 'pending' });
  const build = createTimelineRows();
  let now = parts;
  for (const change of [
    { messages: [a, b, c, own] },
    { sendingOf: () => ({ isSending: false, error: 'Full' }) },
    { messages: [a, b, c, own, photo('0'), photo('1')] },
    { messages: [a, b, c, own, photo('0'), photo('1'), message('d', day(3))] },
    { messages: [a, b, c, own, photo('0', { deleted: true }), photo('1'), message('d', day(3))] },
    { messages: [a, b, c, { ...own, status: 'sent' as const }] },
    { calls: [{ id: 'late', time: day(2, 1) } as never, ...parts.calls] },
    { messages: [a, c] },
    { selected: new Set(['peer:a']) },
  ]) {
    now = { ...now, ...change };
    // The changes add up in `now`. The long-lived builder may reuse rows from the step before, the
    // fresh one can't, so a row kept by mistake shows as a difference.
    expect(build(now)).toEqual(createTimelineRows()(now));
  }
});
