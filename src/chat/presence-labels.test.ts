/*
 * Checks the words for when somebody was last seen at the borders between them, and that they
 * depend on the server being reachable. `now` is passed in, so the real clock plays no part.
 */
import { beforeAll, expect, test } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { lastSeenLabel, presenceLabel } from './presence-labels';

beforeAll(() => applyLanguage('ru'));

/**
 * Local time, as the labels go by the local calendar. Months count from zero: 2 is March.
 */
const at = (day: number, hours: number, minutes = 0) => new Date(2026, 2, day, hours, minutes).getTime();
const noon = at(10, 12);

// In the last row 2 minutes had passed by the server's clock and 1 more since the entry came,
// which makes 3, although the phone is a day ahead. 22:50 to 00:30 is only 100 minutes, but
// midnight lies between: "yesterday".
test.each<[string, Parameters<typeof lastSeenLabel>[0], string, number?]>([
  ['never', { state: 'offline', lastSeenAt: 0 }, '-'],
  ['a text', { state: 'offline', lastSeenAt: '5' }, '-'],
  ['after the last date', { state: 'offline', lastSeenAt: 8.64e15 + 1 }, '-'],
  ['ahead of the clock', { state: 'offline', lastSeenAt: noon + 9e6 }, 'был(а) только что'],
  ['59 seconds', { state: 'offline', lastSeenAt: noon - 59_999 }, 'был(а) только что'],
  ['a minute', { state: 'offline', lastSeenAt: noon - 60_000 }, 'был(а) 1 мин назад'],
  ['just under an hour', { state: 'offline', lastSeenAt: noon - 3_599_999 }, 'был(а) 59 мин назад'],
  ['this morning', { state: 'offline', lastSeenAt: at(10, 7, 5) }, 'был(а) сегодня в 07:05'],
  ['late yesterday', { state: 'offline', lastSeenAt: at(9, 22, 50) }, 'был(а) вчера в 22:50', at(10, 0, 30)],
  ['earlier', { state: 'offline', lastSeenAt: at(8, 23, 59) }, 'был(а) 08.03.2026'],
  [
    'by a phone that is a day ahead',
    { state: 'offline', lastSeenAt: noon - 120_000, serverTime: noon, observedAt: noon + 864e5 },
    'был(а) 3 мин назад',
    noon + 864e5 + 60_000,
  ],
])('last seen: %s', (_, presence, label, now = noon) => {
  expect(lastSeenLabel(presence, now)).toBe(label);
});

test('nothing is claimed of a person while the server is silent', () => {
  expect(presenceLabel({ state: 'online' }, 'offline')).toBe('Статус собеседника неизвестен');
  expect(presenceLabel({ state: 'online' }, 'online')).toBe('на связи');
  // Without an entry `lastSeenLabel` gives "-", which becomes words here.
  expect(presenceLabel(undefined, 'online')).toBe('Не в сети');
});
