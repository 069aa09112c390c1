/*
 * Runs the presence polling against a test server on a fake clock, and checks both what is told
 * and that nothing more is told once it has been stopped.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { groupOf, newGroupChat, newPerson } from '@/chat/groups/groups.fixture';
import { followPresence } from './presence';

afterEach(() => void vi.useRealTimers());

test('members who are online are known until an answer fails', async () => {
  const [anna, boris, clara] = [newPerson('Anna'), newPerson('Boris'), newPerson('Clara')];
  const group = groupOf([anna, boris]);
  const { hub, server } = await newGroupChat(anna, group);
  const isOnline = (publicKey: string) => ({ publicKey, online: true });
  const good = [isOnline(boris.publicKey), isOnline(clara.publicKey), { publicKey: anna.publicKey, online: false }];
  // Clara is left out because she isn't in the group, and Anna because she is offline. The second
  // reply has no `online` for Anna, which spoils the whole answer, Boris included.
  const replies: unknown[] = [good, [isOnline(boris.publicKey), { publicKey: anna.publicKey }], good];
  server.answers['/api/groups/presence'] = () => ({ members: replies.shift() });
  vi.useFakeTimers();
  const told: (string[] | undefined)[] = [];
  const stop = followPresence(hub, group.id, online => told.push(online && [...online]));
  // With a pause of 5000 ms, 10,001 ms is long enough for three requests.
  await vi.advanceTimersByTimeAsync(10_001);
  stop();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(told).toEqual([[boris.publicKey], undefined, [boris.publicKey]]);
});
