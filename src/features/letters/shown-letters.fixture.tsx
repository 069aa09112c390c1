import { act, render } from '@testing-library/react';
import type { ReactNode } from 'react';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import type { Identity } from '@/core/crypto/identity';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { openProfile } from '@/model/contacts/contacts.fixture';
import { saveSocialLetter } from '@/model/letters/letter-store';
import type { SocialLetter } from '@/model/letters/social-letter';
import { useArrivals } from '@/screens/shell/arrivals';
import { createMessengerSource, type MessengerContext, MessengerProvider } from '@/screens/shell/messenger-context';
import { SocialRuntime } from './runtime/social-runtime';

/** Stands for the router. */
function Arrivals() {
  useArrivals(true);
  return null;
}

/**
 * Draws `screen` for a new profile that has these letters, beside what keeps them in the app. `hub` is what the test wants of
 * the messenger: with an `api` the letters follow that server.
 */
export async function showLetters(letters: readonly SocialLetter[], screen: ReactNode, hub: Partial<Messenger> = {}) {
  resetDevice();
  const me: Identity = await openProfile();
  for (const letter of letters) await saveSocialLetter(me, letter);
  const messenger = {
    identity: me,
    publicKey: me.publicKey,
    blocked: new Set(),
    calls: {},
    dialogs: new Map(),
    ...hub,
  } as Messenger;
  const source = createMessengerSource({ hub: messenger });
  const { unmount } = render(
    <MessengerProvider value={source}>
      <Arrivals />
      <SocialRuntime enabled />
      {screen}
    </MessengerProvider>,
  );
  /** Lets the app see what has changed of the messenger, or around it. */
  const change = (news: Partial<Messenger>, around?: Partial<MessengerContext>) =>
    act(async () => {
      Object.assign(messenger, news);
      source.change(around);
    });
  await change({});
  return { me, messenger, change, unmount };
}
