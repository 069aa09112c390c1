/*
 * Checks that `useHub` spares a screen the changes it doesn't read, by counting the draws of two
 * components under one messenger source: one selects a single contact's presence, the other takes
 * the whole context.
 */
import { act, render } from '@testing-library/react';
import { Text } from 'react-native';
import { expect, test } from 'vitest';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import type { PeerPresence } from '@/chat/presence-labels';
import { createMessengerSource, MessengerProvider, useHub, useMessenger } from './messenger-context';

const drawn = { anna: 0, everything: 0 };

function Anna() {
  const { server, state } = useHub(hub => ({ server: hub?.server, state: hub?.presence.get('anna')?.state }));
  drawn.anna++;
  return <Text>{`${server} ${state}`}</Text>;
}

function Everything() {
  drawn.everything++;
  return <Text>{useMessenger().revision}</Text>;
}

test('a screen is drawn again only for the part of the hub that it reads', () => {
  const presence = new Map<string, PeerPresence>();
  const source = createMessengerSource({ hub: { presence, server: 'online' } as unknown as Messenger });
  const { container } = render(
    <MessengerProvider value={source}>
      <Anna />
      <Everything />
    </MessengerProvider>,
  );
  const comesOnline = (peer: string) =>
    act(() => {
      // The map is changed in place, so `change()` without news has to announce it; that also
      // raises `revision` by one.
      presence.set(peer, { state: 'online' });
      source.change();
    });
  comesOnline('boris');
  // Boris leaves Anna's selection equal, although it is a new record each time, so her count stays
  // at 1. `Everything` sees a new context and goes from 1 to 2.
  expect(drawn).toEqual({ anna: 1, everything: 2 });
  comesOnline('anna');
  expect(drawn).toEqual({ anna: 2, everything: 3 });
  expect(container.textContent).toBe('online online2');
});
