/*
 * Renders StatusRuntime beside a small screen and walks through it by pressing texts, from the own
 * statuses to the composer and back, until the hub is taken away. The stage is real, while the
 * viewer and the composer are replaced.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { Text } from 'react-native';
import { afterEach, expect, test, vi } from 'vitest';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { useStatuses } from '@/chat/stories/use-statuses';
import { signedInDevice } from '@/core/crypto/profile/device.fixture';
import { createMessengerSource, MessengerProvider } from '@/screens/shell/messenger-context';
import { StatusRuntime } from './status-runtime';

vi.mock(import('./viewer/story-viewer'), () => ({
  NativeStoryViewer: ({ author, error, onClose }) => <Text onPress={onClose}>{`${author} ${error}`}</Text>,
}));
vi.mock(import('./composer/status-composer'), () => ({
  NativeStatusComposer: ({ count, onClose }) => <Text onPress={onClose}>{`composer ${count}`}</Text>,
}));

afterEach(cleanup);

function Home() {
  const { ready, openOwn } = useStatuses();
  return ready ? <Text onPress={openOwn}>Мой статус</Text> : <Text>Нет статусов</Text>;
}

test('screens open the statuses of the profile that is signed in, until it is gone', async () => {
  const identity = await signedInDevice();
  const { publicKey } = identity;
  const hub = { identity, publicKey, blocked: new Set(), dialogs: new Map(), calls: { isCalling: false } };
  const source = createMessengerSource({ hub: hub as unknown as Messenger });
  render(
    <MessengerProvider value={source}>
      <Home />
      <StatusRuntime />
    </MessengerProvider>,
  );
  // Waits for the text to appear, then clicks inside `act`, so the resulting state changes are
  // drawn before the next step.
  const press = async (text: string) => act(async () => void fireEvent.click(await screen.findByText(text)));
  await press('Мой статус');
  // The refresh fails here, and its message reaches the viewer. Closing the own statuses leads to
  // the composer, not back to the screen.
  await press('me Войдите в аккаунт на этом сервере.');
  await press('composer 0');
  expect(screen.queryByText('composer 0')).toBeNull();
  await press('Мой статус');
  // Without a hub the stage is closed, which takes away the viewer and what useStatuses offered.
  await act(async () => source.change({ hub: undefined }));
  expect([screen.queryByText(/^me/), !!screen.queryByText('Нет статусов')]).toEqual([null, true]);
});
