/*
 * Sends pushes to a hub in the background and looks at the notices in the drawer and at what
 * `receiveNativeWake` gives back. For a message it may return once the notice is posted, even
 * while a poll still runs. For a call the answer counts: "retry" or nothing.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { provideMessageAlerts } from '@/android/push/message-notices';
import { setAndroidReception } from '@/android/reception/reception-state';
import { raceAbort } from '@/basics/abort';
import { ServerClient } from '@/net/api/client/server-client';
import { appState } from '@/platform/app-state.memory';
import { notices } from '@/platform/notices.memory';
import { randomHex } from '../../../../server/testing/test-person';
import { connectedHub, settled } from './hub.fixture';

// The drawer and the app's state outlive a test: a notice left over would spoil the exact lists
// and counts below.
beforeEach(() => {
  provideMessageAlerts(async () => ({ sound: true, vibration: true, soundName: 'drop', soundUri: '' }));
  notices.drawer.clear();
  notices.allowed = 'granted';
  appState.change('background');
  setAndroidReception(true);
});
afterEach(() => {
  appState.change('active');
  setAndroidReception(false);
});

const pushFor = (kind: 'call' | 'message', inMs = 5000) => ({
  kind,
  deadline: Date.now() + inMs,
  isCurrent: () => true,
});

test('a push for a message is over as soon as the message is announced', async () => {
  const { hub, friends } = await connectedHub(['Boris', 'Vera']);
  await friends[1]!.write('Wake up!');
  // A poll that waits for presence never ends, which leaves the push only `finished` to end by.
  const presence = vi.spyOn(ServerClient.prototype, 'presence').mockReturnValue(new Promise(() => {}));
  await hub.start();
  await hub.receiveNativeWake(pushFor('message'));
  expect([...notices.drawer.values()].map(({ title, body }) => [title, body])).toEqual([['Vera', 'Wake up!']]);
  expect(presence).toHaveBeenCalled();
  // The other chat could wait.
  expect(hub.dialogs.get(friends[0]!.key)!.initialized).toBe(false);
});

test('a push for a recording is over when that is announced, though the short messages come first', async () => {
  const { hub, friends } = await connectedHub(['Boris']);
  // As base64 these are 120,000 characters, more than the 65,536 that a slow network is asked for
  // first. The recording comes only with a wider read after that.
  const bytes = 90_000;
  const voice = { mime: 'audio/mp4', duration: 20, bytes, base64: Buffer.alloc(bytes).toString('base64') };
  await friends[0]!.send('voice', { voice });
  hub.inboxPace.noteSlowness();
  await hub.start();
  await hub.receiveNativeWake(pushFor('message', 20_000));
  expect([...notices.drawer.values()].map(({ title }) => title)).toEqual(['Boris']);
});

test('a push whose network is too slow for all that waits is in time for a text', async () => {
  const { hub, friends } = await connectedHub(['Boris']);
  await friends[0]!.write('Hello');
  const read = ServerClient.prototype.inbox;
  vi.spyOn(ServerClient.prototype, 'inbox').mockImplementation(function (this: ServerClient, sender, part, signal) {
    // A read without a part ends only by being aborted. The push hurries the pace, so that happens
    // after `LONG_MS`, 2000 ms; the 6000 ms of `READING_MS` would miss the deadline of 5500.
    return part ? read.call(this, sender, part, signal) : raceAbort(new Promise<never>(() => {}), signal, '');
  });
  await hub.start();
  const push = pushFor('message', 5500);
  await hub.receiveNativeWake(push);
  expect([notices.drawer.size, Date.now() < push.deadline]).toEqual([1, true]);
});

test('a push for a call is worth another attempt only while the server was not reached', async () => {
  const { hub } = await connectedHub(['Boris']);
  await hub.start();
  await settled(hub);
  expect(await hub.receiveNativeWake(pushFor('call'))).toBeUndefined();
  const refuse = vi.spyOn(ServerClient.prototype, 'inbox').mockRejectedValue(new Error('No network'));
  expect(await hub.receiveNativeWake(pushFor('call'))).toBe('retry');
  // Here the deadline has passed before anything is read, and below there is no push to try again
  // for: neither gives "retry", though the server still fails.
  expect(await hub.receiveNativeWake(pushFor('call', 0))).toBeUndefined();
  expect(await hub.receiveNativeWake()).toBeUndefined();
  refuse.mockRestore();
  expect(await hub.receiveNativeWake(pushFor('call'))).toBeUndefined();
  expect(hub.server).toBe('online');
});

test('a push during a call is not answered with what was read before it came', async () => {
  const { hub, friends } = await connectedHub(['Boris']);
  await hub.start();
  await settled(hub);
  friends[0]!.dialog(hub).conversation.hooks.call({ phase: 'active', session: randomHex(32), voice: true });
  void hub.poll();
  hub.wakeInbox();
  // `wakeInbox` has read ahead for an older revision, which the push must drop. A "retry" would
  // show that the revision it asked for itself was not received.
  expect(hub.nextReception).toBeDefined();
  expect(await hub.receiveNativeWake(pushFor('call'))).toBeUndefined();
});
