import { act, cleanup, render, screen, waitFor } from '@testing-library/react';
import { Text } from 'react-native';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { provideMessengerSounds } from '@/chat/messenger-sounds';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import type { Identity } from '@/core/crypto/identity';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { accountChanged } from '@/model/contacts/account-listeners';
import { openProfile, person, storeContacts } from '@/model/contacts/contacts.fixture';
import { saveSettings } from '@/model/contacts/own-profile/settings';
import { createMessengerSource, MessengerProvider, useHub } from '@/screens/shell/messenger-context';
import { provideServices } from '../start/services';
import { DialogContacts } from './dialog-contacts';
import { MessengerRuntime } from './messenger-runtime';

let me: Identity;
beforeEach(async () => {
  provideServices();
  provideMessengerSounds({ message() {}, ring() {}, stopRinging() {}, stopMuted() {} });
  resetDevice();
  me = await openProfile();
});
afterEach(cleanup);

function Server() {
  return <Text>{useHub(hub => hub?.server) ?? 'no hub'}</Text>;
}

test('the messenger runs once the profile has a name', async () => {
  render(
    <MessengerRuntime>
      <Server />
    </MessengerRuntime>,
  );
  await act(async () => accountChanged());
  screen.getByText('no hub');
  await act(() => saveSettings({ displayName: 'Anna', mode: 'vps-relay' }));
  await waitFor(() => screen.getByText('unconfigured'));
});

test('a chat shows the new name of its contact at once', async () => {
  await storeContacts(me, [person('a')]);
  const dialog = { contact: person('a') };
  const hub = { dialogs: new Map([[dialog.contact.publicKey, dialog]]), emit: vi.fn() } as unknown as Messenger;
  render(
    <MessengerProvider value={createMessengerSource({ hub })}>
      <DialogContacts />
    </MessengerProvider>,
  );
  await act(async () => accountChanged());
  expect(hub.emit).not.toHaveBeenCalled();
  await act(() => storeContacts(me, [person('a', { name: 'Anna' })]));
  await waitFor(() => expect(dialog.contact.name).toBe('Anna'));
  expect(hub.emit).toHaveBeenCalledOnce();
});
