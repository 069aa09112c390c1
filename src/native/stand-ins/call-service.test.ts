import { beforeEach, expect, test } from 'vitest';
import { appState } from '@/platform/app-state.memory';
import { createCallService } from './call-service';

const played: string[] = [];
const shown = new Set<string>();
const notices = {
  showRinging: async ({ session }: { session: string }) => void shown.add(session),
  endRinging: async (session: string) => void shown.delete(session),
};
const service = createCallService(async address => played.push(address), notices);
const ring = (session: string) =>
  service.reportIncomingCall({
    ...{ session, peer: 'p', name: 'Анна', video: false, expiresAt: 0 },
    ...{ ringtoneUri: '', sound: true, vibration: true, preferred: 'receiver' },
  });

beforeEach(() => appState.change('active'));

test('people hear once in each call that they can talk, unless sounds are off', async () => {
  for (const [session, sound] of [
    ['a', true],
    ['a', true],
    ['b', false],
    ['b', true],
  ] as const) {
    await service.callConnectedSound?.(session, sound);
  }
  expect(played).toHaveLength(1);
  // Also for calls that it never heard of.
  await service.finishCall('c');
  await service.finishCall('a');
  await service.callConnectedSound?.('a', true);
  expect(played).toHaveLength(2);
});

test('a call has a notice while it rings and nobody sees the app', async () => {
  await ring('a');
  expect([...shown]).toEqual([]);
  appState.change('background');
  expect([...shown]).toEqual(['a']);
  await service.answeringCall?.('a');
  await ring('b');
  expect([...shown]).toEqual(['b']);
  await service.finishCall('b');
  expect([...shown]).toEqual([]);
  appState.change('active');
  appState.change('background');
  expect([...shown]).toEqual([]);
});
