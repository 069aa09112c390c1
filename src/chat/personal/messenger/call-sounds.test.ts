/*
 * Replaces the messenger's sounds with mocks for both tests and drives createCallSounds by
 * changing a dialog's call and running the update function by hand. The mocks are shared and only
 * ring is cleared, so the count of message calls in the second test relies on the voice calls
 * before it never asking for one.
 */
import { expect, test, vi } from 'vitest';
import type { CallState } from '@/calls/state/call-state';
import { provideMessengerSounds } from '../../messenger-sounds';
import { createCallSounds } from './call-sounds';
import { addDialog, idleHub } from './messenger.fixture';

const sounds = { message: vi.fn(), ring: vi.fn(), stopRinging: vi.fn(), stopMuted: vi.fn() };
provideMessengerSounds(sounds);

test('each state of a call is heard once, however often the hub changes', () => {
  const hub = idleHub();
  const { dialog, peer } = addDialog(hub, 'a');
  const update = createCallSounds(hub);
  const call = { session: '1', voice: true };
  // An active call has no tone, so its ring request starts with an empty string and is heard as '
  // receiver'.
  const states: [string, Partial<CallState>][] = [
    ['incoming receiver', { phase: 'incoming', incoming: true }],
    ['incoming speaker', { phase: 'incoming', incoming: true, video: true }],
    ['connecting receiver', { phase: 'connecting', incoming: true }],
    [' receiver', { phase: 'active', incoming: true }],
    ['outgoing receiver', { phase: 'ringing', session: '2' }],
    ['busy receiver', { phase: 'ended', session: '2', endReason: 'busy' }],
  ];
  for (const [heard, state] of states) {
    sounds.ring.mockClear();
    const before = dialog.call;
    dialog.call = { ...call, ...state } as CallState;
    hub.calls.note(peer, before, dialog.call);
    update();
    // The second run meets an unchanged hub and must add no ring call.
    update();
    expect(sounds.ring.mock.calls.map(([tone, , preferred]) => `${tone} ${preferred}`)).toEqual([heard]);
  }
  hub.calls.dismissBusy();
  update();
  expect(sounds.ring).toHaveBeenLastCalledWith('', expect.anything(), 'receiver');
});

test('the own switch of the caller counts while it rings, and a request to write live comes as a message', () => {
  const hub = idleHub();
  const { dialog, peer } = addDialog(hub, 'a', { call: { phase: 'incoming', session: '3', voice: true } });
  const update = createCallSounds(hub);
  hub.calls.enter(peer);
  update();
  hub.updateContactSound(peer, false);
  update();
  // The switch is part of the ring key, so changing it rings anew, and the callback handed over
  // reads the current value.
  expect(sounds.ring.mock.lastCall?.[1]()).toBe(false);

  dialog.call = { phase: 'incoming', session: '4', voice: false };
  update();
  update();
  expect(sounds.message).toHaveBeenCalledOnce();
});
