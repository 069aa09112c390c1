import { beforeEach, expect, test, vi } from 'vitest';
import { receptionWork } from '@/android/reception/reception-work';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { setPairState } from '@/core/storage/history/pair-state';
import { openProfile } from '@/model/contacts/contacts.fixture';
import { appState } from '@/platform/app-state.memory';
import { addDialog, idleHub } from './messenger.fixture';

beforeEach(() => resetDevice());

/** All that makes a running hub do something. */
async function stir(owner: string): Promise<void> {
  appState.change('background');
  appState.change('active');
  await setPairState(owner, 'a'.repeat(64), { epoch: 'e'.repeat(32), active: true, cleaned: true });
  await receptionWork.run();
}

test('a hub that is closed at any moment of its start leaves nothing running', async () => {
  const { publicKey } = await openProfile();
  let hasStarted = false;
  for (let steps = 0; !hasStarted; steps++) {
    const hub = Object.assign(idleHub(), { receiveNativeWake: vi.fn() });
    const hydrateDialogs = vi.spyOn(hub.histories, 'hydrateDialogs');
    const start = hub.start();
    for (let step = 0; step < steps; step++) await Promise.resolve();
    hasStarted = hub.poll.mock.calls.length > 0;
    hub.close();
    await start;
    await stir(publicKey);
    expect(hub.poll).toHaveBeenCalledTimes(hasStarted ? 1 : 0);
    for (const work of [hub.wake, hub.receiveNativeWake, hydrateDialogs]) expect(work).not.toHaveBeenCalled();
  }
});

test('a push is done with when all messages that it brought are delivered', async () => {
  await openProfile();
  const received: string[] = [];
  const hub = Object.assign(idleHub(), {
    receiveNativeWake: vi.fn(async () => void received.push('inbox')),
    drainCandidateAcks: vi.fn(async () => {}),
  });
  await hub.start();
  hub.server = 'online';
  addDialog(hub, 'a', { load: async () => void received.push('history') });
  void hub.incoming.enqueue('a', '1', 'message', async () => {
    await new Promise(resolve => setTimeout(resolve, 5));
    received.push('message');
  });
  await receptionWork.run();
  expect(received).toEqual(['inbox', 'history', 'inbox', 'message']);
  hub.close();
});
