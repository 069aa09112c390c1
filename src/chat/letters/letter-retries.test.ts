import { expect, test, vi } from 'vitest';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { openProfile } from '@/model/contacts/contacts.fixture';
import { letter, peer } from '@/model/letters/letters.fixture';
import { network } from '@/platform/network-state.memory';
import type { Messenger } from '../personal/messenger/messenger';
import { retryLetters } from './letter-retries';

test('what an outage cut off goes on with its end, also when the chats have noticed nothing', async () => {
  resetDevice();
  const { publicKey } = await openProfile();
  const retrySocial = vi.fn(async () => {
    throw new Error('No answer');
  });
  const dialog = { initialized: true, conversation: { letters: { retrySocial } } };
  const dialogs = new Map([[peer, dialog]]);
  // `server` stays 'online' and `update` is called just once, so no change of the hub can start
  // the second try. Without the network's return the letter would rest for half a minute, far
  // longer than `vi.waitFor` waits by default.
  const hub = { server: 'online', publicKey, dialogs, readyDialog: async () => dialog };
  const retries = retryLetters(hub as unknown as Messenger);
  retries.update([letter('1')]);
  await vi.waitFor(() => expect(retrySocial).toHaveBeenCalledTimes(1));
  for (const connected of [false, true]) network.change({ connected, type: 'wifi' });
  await vi.waitFor(() => expect(retrySocial).toHaveBeenCalledTimes(2));
  retries.close();
});
