import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import { person } from '@/model/contacts/contacts.fixture';
import { provideNativeModule } from '@/native/find-module.memory';
import { androidRuntimeStandIn } from '@/native/stand-ins/android-runtime';
import { newFriend } from '../conversation/conversation.fixture';
import type { Messenger } from '../messenger/messenger';
import { addDialog, signIn } from '../messenger/messenger.fixture';
import { attachMessengerRuntime, retainedMessenger } from '../messenger/messenger-runtime';
import { wakeRequestsOperations } from '../polling/poll-pauses';
import { previewFallbackCall } from './call-preview';
import { describe } from './call-sessions.fixture';

const [SESSION, OTHER, WORK] = ['a', 'b', 'c'].map(letter => letter.repeat(32)) as [string, string, string];
const SECOND = 1000;

const friend = newFriend();
const notifyCallPreview = vi.fn(async () => {});
let hub: Messenger;
let detach = () => {};
/** Whether the server still knows of the call. */
let isActive: boolean;
let hearsCalls: boolean;

beforeEach(async () => {
  notifyCallPreview.mockClear();
  isActive = true;
  hearsCalls = false;
  vi.spyOn(wakeRequestsOperations, 'poll').mockResolvedValue();
  const signalReceptionAllowed = async () => hearsCalls;
  provideNativeModule('RuzeZivuvorIzovera', { ...androidRuntimeStandIn, signalReceptionAllowed, notifyCallPreview });
  resetDevice();
  await nativeProfile.initialize();
  await signIn('anna');
  detach = attachMessengerRuntime(() => {});
  hub = await vi.waitFor(() => {
    expect(retainedMessenger()?.identity).toBeDefined();
    return retainedMessenger()!;
  });
  hub.server = 'online';
  addDialog(hub, 'b', { contact: person('b', { publicKey: friend.key, name: 'Борис' }), initialized: true });
});
afterEach(async () => {
  detach();
  await nativeProfile.signOut();
});

async function preview(offers: { session?: string; age?: number; type?: 'offer' | 'answer' }[]): Promise<number> {
  const { publicKey } = await getIdentity();
  const inbox = offers.map(({ session = SESSION, age = 0, type = 'offer' }) => ({
    ...friend.packet(publicKey, type, describe(type, session)),
    time: Date.now() - age,
  }));
  const nativeCallStatus = async () => ({ active: isActive });
  hub.api = { inbox: async () => inbox.map(friend.envelope), nativeCallStatus, close() {} } as never;
  await previewFallbackCall(WORK, SESSION, Date.now() + 30 * SECOND, async () => true);
  return notifyCallPreview.mock.calls.length;
}

test('the first offer of the announced call is shown, once', async () => {
  expect(await preview([{ session: OTHER }, { type: 'answer' }, {}, {}])).toBe(1);
  expect(notifyCallPreview).toHaveBeenCalledWith(WORK, expect.objectContaining({ session: SESSION, name: 'Борис' }));
});

test.each<[string, () => unknown]>([
  ['has rung for too long', () => ({ age: 50 * SECOND })],
  [
    'is over at the server',
    () => {
      isActive = false;
    },
  ],
  [
    'reaches the phone by itself',
    () => {
      hearsCalls = true;
    },
  ],
  [
    'comes from somebody blocked',
    () => {
      hub.blocked = new Set([friend.key]);
    },
  ],
])('no call is shown that %s', async (_why, change) => {
  expect(await preview([(change() ?? {}) as object])).toBe(0);
});
