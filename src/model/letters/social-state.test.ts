/*
 * Feeds hand-made server answers to parseSocialState and parseSupportControl and compares what
 * comes back. Each starts from a sound record with members overridden or added, so a refusal comes
 * from the override. Unknown members are dropped, not refused.
 */
import { expect, test } from 'vitest';
import { parseSocialState } from './social-state';
import { parseSupportControl } from './support-control';

const key = 'a'.repeat(64);
const id = 'b'.repeat(32);
const session = { id, owner: key, peer: key, delivered: true, ownReadyUntil: 0, peerReadyUntil: 7, openAt: 9 };
const intent = { id, peer: key, expires: 5 };
const state = { serverTime: 5, intents: [intent], matches: [], sessions: [session] };

test('a state keeps what is known of it', () => {
  expect(parseSocialState({ ...state, more: 1, sessions: [{ ...session, more: 1 }] })).toEqual(state);
});

// The 1001 sessions are one too many. The length is checked before any session is parsed, so the
// message is that of the whole answer.
test.each([
  [{ serverTime: 0 }, 'Неверный ответ раздела «Вместе».'],
  [{ sessions: Array(1001).fill(session) }, 'Неверный ответ раздела «Вместе».'],
  [{ sessions: [{ ...session, peer: '0'.repeat(64) }] }, 'Неверные данные совместного открытия.'],
  [{ sessions: [{ ...session, openAt: null }] }, 'Неверные данные совместного открытия.'],
  [{ matches: [{ ...intent, expires: 0 }] }, 'Неверные данные совпадения.'],
])('a state with a wrong entry is refused (%#)', (change, failure) => {
  expect(() => parseSocialState({ ...state, ...change })).toThrow(failure);
});

test('the state of a supportive letter', () => {
  const control = { owner: key, peer: key, id, revoked: false, hidden: true };
  // A `missing` of false is left out of the result, which therefore equals `control`.
  expect(parseSupportControl({ ...control, missing: false, more: 1 })).toEqual(control);
  expect(parseSupportControl({ ...control, missing: true, openedAt: 4 })).toEqual({
    ...control,
    missing: true,
    openedAt: 4,
  });
  // `key` fails as an id because it has 64 digits, not 32.
  for (const wrong of [{ openedAt: 0 }, { missing: 1 }, { hidden: undefined }, { id: key }]) {
    expect(() => parseSupportControl({ ...control, ...wrong })).toThrow('Неверный статус конверта.');
  }
});
