/*
 * Pins down the rules by which a call ends, gives way to another one, is labelled and may be
 * placed anew. The cases are tables over pure functions, and `call` builds a voice call of session
 * 'a' for them.
 */
import { beforeAll, expect, test } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { callLabel } from './call-labels';
import { busyCall, type CallPhase, type CallState, incomingDecision, remoteCallEnd } from './call-state';

// `callLabel` translates its texts, and the labels below are expected in Russian.
beforeAll(() => applyLanguage('ru'));

const call = (phase: CallPhase, more: Partial<CallState> = {}): CallState => ({
  phase,
  session: 'a',
  voice: true,
  ...more,
});

test.each<[unknown, CallState, string, string?]>([
  ['busy', call('ringing'), 'Абонент разговаривает', 'busy'],
  ['busy', call('active', { startedAt: 1 }), 'Собеседник завершил звонок'],
  ['busy', call('incoming', { incoming: true }), 'Пропущенный звонок'],
  ['declined', call('calling'), 'Звонок отклонён', 'declined'],
  ['declined', call('active', { startedAt: 1 }), 'Звонок отклонён'],
  ['ended', call('incoming', { incoming: true }), 'Собеседник отменил звонок', 'cancelled'],
  ['ended', call('connecting'), 'Собеседник завершил звонок'],
  [undefined, call('incoming', { incoming: true }), 'Пропущенный звонок'],
])('a hang-up (%s) is told by what the call was', (reason, state, text, endReason) => {
  // A row without a fourth value expects no `endReason`: once `startedAt` is set, 'busy' and
  // 'declined' yield only a text.
  expect(remoteCallEnd(state, reason)).toEqual({ reason: text, ...(endReason && { endReason }) });
});

test('of two calls at once both sides keep the same one', () => {
  // The offer is for session 'b' while the own call is 'a', so it is no duplicate and the keys
  // decide.
  const decide = (phase: CallPhase, own: string, peer: string) => incomingDecision(call(phase), 'b', own, peer);
  for (const phase of ['preparing', 'calling', 'ringing'] as const) {
    // The two results are the two sides of one collision: the side with key '1' keeps its call,
    // the side with '2' gives its own up.
    expect([decide(phase, '1', '2'), decide(phase, '2', '1')]).toEqual(['busy', 'replace-outgoing']);
  }
  expect([decide('active', '2', '1'), decide('ended', '1', '2')]).toEqual(['busy', 'take']);
  // The same session is recognised before the keys are compared; by the keys alone this would be
  // 'replace-outgoing'.
  expect(incomingDecision(call('ringing'), 'a', '2', '1')).toBe('duplicate');
});

test.each<[Partial<CallState>, string]>([
  [{ microphone: 'recovering', peerMicrophone: 'interrupted' }, 'Восстанавливаем микрофон…'],
  [{ microphone: 'interrupted', peerMicrophone: 'recovering' }, 'Ваш микрофон приостановлен'],
  [{ peerMicrophone: 'recovering', video: true }, 'Микрофон собеседника приостановлен'],
  [{ microphone: 'ready', peerMicrophone: 'ready', video: true }, 'Видеозвонок'],
  [{ voice: false, microphone: 'interrupted' }, 'Переписка подключена'],
  [{ phase: 'ended', reason: 'Нет ответа' }, 'Нет ответа'],
  [{ phase: 'ended', reason: '' }, 'Звонок завершён'],
])('a call says first what keeps the two from hearing each other (%o)', (state, label) => {
  // `state` is spread over an active call, so the last two rows replace the phase as well.
  expect(callLabel(call('active', state))).toBe(label);
});

test.each([
  [false, 'busy', true],
  [false, 'declined', true],
  [false, 'cancelled', false],
  [true, 'declined', false],
  [true, 'cancelled', true],
  [true, undefined, false],
] as const)(
  'whoever wanted no call is not asked to place it anew (incoming: %s, %s)',
  (incoming, endReason, isOffered) => {
    // Only 'cancelled' makes an incoming call one to call back, and only the other reasons an own
    // one.
    expect(busyCall({ phase: 'ended', session: '1', voice: true, incoming, endReason })).toBe(isOffered);
  },
);
