import { useState } from 'react';
import { View } from 'react-native';
import { keyOf } from '@/basics/numbered-ids.fixture';
import type { CallLogEntry } from '@/calls/state/call-log-entry';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { createSettings } from '@/core/formats/account-settings';
import type { Contact } from '@/model/contacts/contact-record';
import { InsetsProvider, useWindowSize } from '@/platform/window-frame';
import { HomeScreen } from '@/screens/home/home-screen';
import { createMessengerSource, MessengerProvider, type MessengerSource } from '@/screens/shell/messenger-context';
import type { HomeTab } from '@/screens/shell/screen-properties';
import type { GalleryEntry } from '../entries';

const NAMES = ['Anna', 'Maximilian-Alexander von Hohenstein', 'Юля'];
const ENDINGS = [
  { reason: 'Пропущенный звонок', incoming: true },
  { reason: 'Звонок завершён', duration: 61 },
  { reason: 'Не удалось начать звонок.' },
  { reason: 'Собеседник завершил звонок', incoming: true, video: true, duration: 3600 },
];

/**
 * Keys are numbered from 0 here, and the sample calls and missed counts rely on the same numbers.
 */
const contacts: readonly Contact[] = NAMES.map((name, place) => ({ publicKey: keyOf(place), name, mode: 'vps-relay' }));

/** The last one called is no contact any more. */
function sampleCalls(): CallLogEntry[] {
  // Peers repeat every four calls and endings every five, so twenty calls pair each peer with each
  // ending. Index 4 is Anna with the first ending, index 5 the second contact with that same
  // ending. Ages grow by the square, from now to 1521 minutes, a little over a day. The ending is
  // spread last to override the plain defaults.
  return Array.from({ length: 40 }, (_, index) => ({
    id: index.toString(16).padStart(32, '0'),
    peer: keyOf(index % 4),
    name: [...NAMES, 'Boris'][index % 4]!,
    time: Date.now() - index ** 2 * 60_000,
    incoming: false,
    video: false,
    duration: 0,
    ...ENDINGS[(index % 5) % 4]!,
  }));
}

function sampleSource(): MessengerSource {
  // `source` is declared further down, which works because this runs only from the hub's methods,
  // after the source exists.
  const change = () => source.change();
  const hub = {
    server: 'online',
    calls: {},
    blocked: new Set(),
    presence: new Map(),
    dialogs: new Map(contacts.map(({ publicKey }) => [publicKey, { initialized: true }])),
    callLog: {
      entries: sampleCalls(),
      async deleteCallLogs(entries: readonly CallLogEntry[]) {
        // Calls are compared by identity, so the entries must be the very objects from this log.
        // The list is replaced, not altered in place.
        hub.callLog.entries = hub.callLog.entries.filter(call => !entries.includes(call));
        change();
      },
    },
    alerts: {
      homeAlerts: () => ({ text: 0, voice: 0, missed: 0 }),
      // Only the first contact has missed calls, with a count of three digits to try the badge's
      // width.
      missedHomeCalls: (peer: string) => (peer === keyOf(0) ? 120 : 0),
      dismissHomeCallAlerts() {
        // The answer itself is swapped, so the count stays at zero until a new source is made.
        hub.alerts.missedHomeCalls = () => 0;
        change();
      },
    },
    async call() {
      // Every call attempt fails, so the screen has an error to show.
      throw new Error('Не удалось начать звонок. Попробуйте снова.');
    },
  };
  const source = createMessengerSource({ hub: hub as unknown as Messenger });
  return source;
}

function Home() {
  const { height } = useWindowSize();
  // The function is passed, not called, so the source is made once and deletions last as long as
  // the component is mounted.
  const [source] = useState(sampleSource);
  const [tab, setTab] = useState<HomeTab>('calls');
  const nothing = async () => {};
  return (
    <MessengerProvider value={source}>
      <View style={{ height: height - 56 }}>
        <HomeScreen
          settings={createSettings('Vera', 'vps-relay')}
          contacts={contacts}
          tab={tab}
          onTabChange={setTab}
          onOpen={nothing}
          onOpenGroup={nothing}
          onAdd={nothing}
          onInvitation={nothing}
          onUpdate={nothing}
          onFavorite={nothing}
          onSound={nothing}
          onDelete={nothing}
          onReorder={nothing}
          onSaveProfile={nothing}
          onHome={() => setTab('contacts')}
          externalError=""
          settingsRequest={undefined}
          onSettingsOpened={nothing}
        />
      </View>
    </MessengerProvider>
  );
}

export const entry: GalleryEntry = {
  title: 'Home screen',
  draw: () => (
    <InsetsProvider>
      <Home />
    </InsetsProvider>
  ),
};
