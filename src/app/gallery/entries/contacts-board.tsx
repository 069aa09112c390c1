import { useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { keyOf } from '@/basics/numbered-ids.fixture';
import type { HomeAlertCounts } from '@/chat/personal/messenger/home-alerts';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import type { PeerPresence } from '@/chat/presence-labels';
import { t } from '@/core/i18n/language';
import { arrangeContacts } from '@/model/contacts/contact-order';
import type { Contact } from '@/model/contacts/contact-record';
import { InsetsProvider, useWindowSize } from '@/platform/window-frame';
import { CloseContacts } from '@/screens/home/board/close-contacts';
import { FavoriteConfirmation } from '@/screens/home/board/favorite-confirmation';
import { ContactRemoval, type ContactRemovalRequest } from '@/screens/people/removal/contact-removal';
import { createMessengerSource, MessengerProvider } from '@/screens/shell/messenger-context';
import { AppText } from '@/ui/kit/text/app-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';
import type { GalleryEntry } from '../entries';

const NAMES = ['Anna', 'Boris', 'Claire du Pont', 'Maximilian-Alexander von Hohenstein', 'Oma', 'Юля', 'Wilhelmina'];
/**
 * The first seven contacts start as favorites, one full round of the names.
 */
const FAVORITES = 7;

/** Some are there, some busy, some away; every third has sent something. */
function sampleHub(count: number): Messenger {
  const alerts = new Map<string, HomeAlertCounts>();
  const presence = new Map<string, PeerPresence>();
  for (let place = 1; place <= count; place++) {
    // Place 1 is busy, 2 offline, 3 online, and so on. The time last seen grows with the cube of
    // the place, from a minute ago through 1000 minutes at place 10 to about fifteen years at
    // place 200, which covers every span a label may have to word.
    const state = ['online', 'busy', 'offline'][place % 3]!;
    presence.set(keyOf(place), { state, lastSeenAt: Date.now() - place ** 3 * 60_000 });
    // Missed calls need a place divisible by both 3 and 4. Place 3 has 3 texts, 1 voice message
    // and no missed call; place 12 has 12 texts, no voice message and 2 missed calls.
    if (place % 3 === 0) alerts.set(keyOf(place), { text: place, voice: place % 2, missed: place % 4 ? 0 : 2 });
  }
  // One shared answer for every peer without alerts.
  const none: HomeAlertCounts = { text: 0, voice: 0, missed: 0 };
  const hub = {
    server: 'online',
    calls: {},
    dialogs: new Map(),
    blocked: new Set([keyOf(9)]),
    presence,
    alerts: { homeAlerts: (peer: string) => alerts.get(peer) ?? none },
  };
  return hub as unknown as Messenger;
}

function sampleContacts(count: number): Contact[] {
  // The first seven carry the bare name, `trim` removing the space left behind. After that the
  // number tells repeated names apart: index 7 is `Anna 8`.
  return Array.from({ length: count }, (_, index) => ({
    publicKey: keyOf(index + 1),
    name: `${NAMES[index % NAMES.length]} ${index < NAMES.length ? '' : index + 1}`.trim(),
    mode: 'vps-relay',
    favorite: index < FAVORITES,
  }));
}

function Board() {
  const { height } = useWindowSize();
  // Zero until the first layout. The margin is subtracted from it below, so the result is held at
  // zero or more.
  const [width, setWidth] = useState(0);
  // Made once, for 200 people, the largest number on offer. A larger number would bring contacts
  // without presence.
  const [source] = useState(() => createMessengerSource({ hub: sampleHub(200) }));
  const [contacts, setContacts] = useState(() => sampleContacts(40));
  const [removal, setRemoval] = useState<ContactRemovalRequest>();
  const [favorite, setFavorite] = useState<Contact>();
  // The contact is matched by identity, so the object passed in must still be the one in the list.
  // The others keep their objects.
  const change = async (changed: Contact, news: Partial<Contact>) =>
    setContacts(known => known.map(contact => (contact === changed ? { ...contact, ...news } : contact)));
  const numbers = [0, 1, 3, 40, 200];
  return (
    <MessengerProvider value={source}>
      <View
        onLayout={({ nativeEvent }) => setWidth(Math.floor(nativeEvent.layout.width))}
        style={{ height: height - 56, backgroundColor: colors.homeBackground }}
      >
        <View style={styles.numbers}>
          {numbers.map(number => (
            <Pressable key={number} accessibilityRole="button" onPress={() => setContacts(sampleContacts(number))}>
              <AppText style={{ color: colors.blue }}>{number}</AppText>
            </Pressable>
          ))}
        </View>
        <View style={{ flex: 1 }}>
          <CloseContacts
            contacts={contacts}
            searching={false}
            availableWidth={Math.max(0, width - uiSize(36))}
            onOpen={() => {}}
            onRemove={setRemoval}
            onFavorite={setFavorite}
            onReorder={async (section, keys) => setContacts(known => arrangeContacts(known, section, keys))}
            onSound={(contact, notificationSound) => change(contact, { notificationSound })}
            favoriteBusy={!!favorite}
          />
        </View>
      </View>
      {removal && (
        <ContactRemoval
          request={removal}
          onConfirm={() => change(removal.contact, { favorite: false })}
          onBlock={async () => {
            // Blocking fails every time, which makes the dialog deal with a refused action.
            throw new Error(t('Сначала завершите текущий звонок.'));
          }}
          onClose={() => setRemoval(undefined)}
        />
      )}
      {favorite && (
        <FavoriteConfirmation
          contact={favorite}
          onConfirm={() => change(favorite, { favorite: !favorite.favorite })}
          onClose={() => setFavorite(undefined)}
        />
      )}
    </MessengerProvider>
  );
}

const styles = StyleSheet.create({
  numbers: { flexDirection: 'row', gap: uiSize(16), paddingHorizontal: uiSize(18) },
});

export const entry: GalleryEntry = {
  title: 'Close contacts',
  draw: () => (
    <InsetsProvider>
      <Board />
    </InsetsProvider>
  ),
};
