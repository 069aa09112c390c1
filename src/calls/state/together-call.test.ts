import { expect, test, vi } from 'vitest';
import type { CallState } from './call-state';
import { TogetherCallPresentationStore, togetherOwnsCall } from './together-call';

const view = { key: 'anna:boris:me:1', profile: 'anna', peer: 'boris', opened: false };

test.each<[boolean, Partial<CallState>, string?]>([
  [true, {}],
  [true, { togetherEnvelope: { owner: 'anna', id: '1' } }],
  [false, { togetherEnvelope: { owner: 'boris', id: '1' } }],
  [false, { togetherEnvelope: { owner: 'anna', id: '2' } }],
  [false, { voice: false }],
  [false, { phase: 'ended' }],
  [false, {}, 'clara'],
])('an open envelope shows its own call (%s: %o)', (isOwned, call, peer = 'boris') => {
  const state: CallState = { phase: 'active', session: 'a', voice: true, ...call };
  expect(togetherOwnsCall(view, 'anna', peer, state)).toBe(isOwned);
});

test('a screen that has gone takes away only what it has put there', () => {
  const store = new TogetherCallPresentationStore();
  const changed = vi.fn();
  store.subscribe(changed);
  const [first, second] = [{}, {}];
  store.set(first, view);
  store.set(first, { ...view });
  store.set(second, view);
  store.clear(first);
  expect(changed).toHaveBeenCalledTimes(2);
  expect(store.snapshot()).toEqual(view);
  store.clear(second);
  expect(store.snapshot()).toBeUndefined();
});
