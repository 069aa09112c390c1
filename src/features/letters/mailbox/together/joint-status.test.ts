/*
 * Checks that the first matching reason decides a joint letter's status, and that the album groups
 * letters by month. Each table row changes a delivered own letter and its session, then compares
 * the words at the fixed time 10.
 */
import { expect, test } from 'vitest';
import { letter, peer } from '@/model/letters/letters.fixture';
import type { SocialLetter } from '@/model/letters/social-letter';
import type { SocialSession } from '@/model/letters/social-state';
import { albumMonths, togetherMailboxStatus } from './joint-status';

const me = 'a'.repeat(64);
const sent = letter('1', { mode: 'together', status: 'delivered' });
const session = { id: sent.id, owner: me, peer, delivered: true, ownReadyUntil: 0, peerReadyUntil: 0 };

// Rows set rival reasons against each other: opening at 5 beats declining at 4, and a pending
// letter says so even offline. A time of 10 has already run out at 10, because readiness must lie
// strictly ahead.
test.each<[string, Partial<SocialLetter>, Partial<SocialSession> | undefined, boolean?]>([
  ['Открыли вместе', { openedAt: 5, declinedAt: 4 }, undefined],
  ['Ожидает отправки', { status: 'pending' }, undefined, false],
  ['Для открытия нужна связь', {}, {}, false],
  ['Доставляем конверт…', {}, { delivered: false }],
  ['Получаем вложения…', { from: 'peer' }, { owner: me }],
  ['Конверт недоступен', {}, { revoked: true }],
  ['Открываем вместе…', {}, { openAt: 12, ownReadyUntil: 11 }],
  ['Ждём собеседника', {}, { ownReadyUntil: 11 }],
  ['Нужна ваша готовность', {}, { ownReadyUntil: 10, peerReadyUntil: 11 }],
  ['Можно открыть вместе', {}, { peerReadyUntil: 10 }],
])('a letter for two reads “%s”', (status, more, known, online = true) => {
  const state = { serverTime: 0, intents: [], matches: [], sessions: known ? [{ ...session, ...known }] : [] };
  expect(togetherMailboxStatus({ ...sent, ...more }, { state, me, now: 10, online })).toBe(status);
});

test('the album has the months in which letters were opened', () => {
  const opened = (id: string, openedAt: number) => letter(id, { mode: 'together', openedAt });
  // Neighbouring days give the separate keys "2024-11" and "2025-0", in local time like the
  // album's own keys.
  const [december, january] = [new Date(2024, 11, 31).getTime(), new Date(2025, 0, 1).getTime()];
  const months = albumMonths([opened('1', january), opened('2', december), opened('3', january)]);
  expect(months.map(({ letters }) => letters.map(({ id }) => id[0]))).toEqual([['1', '3'], ['2']]);
});
