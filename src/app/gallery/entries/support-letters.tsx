import { useEffect, useRef, useState } from 'react';
import { View } from 'react-native';
import { keyOf } from '@/basics/numbered-ids.fixture';
import { changeSocial } from '@/chat/letters/social-runtime';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { SupportMailbox } from '@/features/letters/mailbox/support/support-mailbox';
import { SOCIAL_LETTER_LIMIT, type SocialLetter } from '@/model/letters/social-letter';
import { InsetsProvider, useWindowSize } from '@/platform/window-frame';
import { createMessengerSource, MessengerProvider } from '@/screens/shell/messenger-context';
import type { GalleryEntry } from '../entries';

/** As many as there can be. */
const letters = Array.from(
  { length: SOCIAL_LETTER_LIMIT },
  (_, place): SocialLetter => ({
    id: place.toString(16).padStart(32, '0'),
    peer: keyOf(place % 7),
    from: 'peer',
    title: `No. ${place + 1}: ${'when it rains and rains '.repeat(place % 3)}`,
    text: 'The sun is still there.',
    mode: 'support',
    time: 1_700_000_000_000 - place,
    status: 'delivered',
    homeNoticeSeen: true,
  }),
);

function Mailbox() {
  const { height } = useWindowSize();
  const [hub] = useState(
    () =>
      ({
        publicKey: keyOf(99),
        blocked: new Set(),
        dialogs: new Map(),
        calls: {},
        server: 'online',
      }) as unknown as Messenger,
  );
  const [source] = useState(() => createMessengerSource({ hub }));
  const back = useRef<(() => void) | null>(null);
  useEffect(() => {
    changeSocial({ letters, online: true });
    return () => changeSocial();
  }, []);
  return (
    <MessengerProvider value={source}>
      <InsetsProvider>
        <View style={{ height: height - 56 }}>
          <SupportMailbox hub={hub} onBack={() => {}} backRef={back} />
        </View>
      </InsetsProvider>
    </MessengerProvider>
  );
}

export const entry: GalleryEntry = { title: 'The mailbox of support, full of letters', draw: () => <Mailbox /> };
