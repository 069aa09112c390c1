/*
 * Checks that a change of theme and language reaches everything already on screen. Each case opens
 * a part of the app in Russian and a light theme, switches both while it is mounted, and keeps the
 * HTML. Then the app is mounted afresh with the new settings and must give the same HTML. Whatever
 * was remembered from the old look, such as a memoized row, shows as a difference. Contacts,
 * chats, a missed call and a letter are stored before each case, so there is something to draw.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { type ReactNode, useMemo } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { idOf } from '@/basics/numbered-ids.fixture';
import { changeSocial } from '@/chat/letters/social-runtime';
import { createDialog } from '@/chat/personal/messenger/conversation-events';
import { startedHub } from '@/chat/personal/messenger/messenger.fixture';
import { applyLanguage } from '@/core/i18n/language';
import { useChatLetters } from '@/features/letters/chat/chat-letters';
import { openProfile, person, storeContacts } from '@/model/contacts/contacts.fixture';
import { saveSettings } from '@/model/contacts/own-profile/settings';
import type { ChatMessage } from '@/model/messages/message-records';
import { InsetsProvider } from '@/platform/window-frame';
import { NetworkChat } from '@/screens/chat/personal-chat/network-chat';
import { provideChatTools } from '@/screens/chat/tools/chat-tool';
import { HomeScreen } from '@/screens/home/home-screen';
import { createMessengerSource, MessengerProvider, type MessengerSource } from '@/screens/shell/messenger-context';
import { LookProvider, memo } from '@/ui/theme/look';
import { saveThemePreference } from '@/ui/theme/theme-preference';
import { Content } from './screen-router';

/** Room for both screens. */
const size = { width: 1000, height: 900 };
// Replaces just the window size and keeps the rest of the module. The size is one constant object,
// so it is the same at each draw and in both openings.
vi.mock('@/platform/window-frame', async original => ({
  ...(await original<object>()),
  useWindowSize: () => size,
}));

type ListProps = {
  data: readonly object[];
  renderItem: (row: { item: object; index: number }) => ReactNode;
  extraData: unknown;
  keyExtractor: (item: object, index: number) => string;
  ListHeaderComponent: ReactNode;
};

// Without a layout the real list has no rows. As that does, it keeps them as they were drawn.
vi.mock('@legendapp/list/react-native', () => {
  // Draws its row again only when the item or `extraData` changes. A list that leaves the look out
  // of both can keep rows in the old language, which the comparison at the end then finds.
  const Row = ({
    item,
    index,
    renderItem,
    extraData,
  }: Pick<ListProps, 'renderItem' | 'extraData'> & { item: object; index: number }) =>
    // biome-ignore lint/correctness/useExhaustiveDependencies: as the package does
    useMemo(() => renderItem({ item, index }), [item, extraData]);
  return {
    LegendList: ({ ListHeaderComponent, ...list }: ListProps) => (
      <>
        {ListHeaderComponent}
        {list.data.map((item, index) => (
          <Row key={list.keyExtractor(item, index)} {...list} item={item} index={index} />
        ))}
      </>
    ),
  };
});

/**
 * Dates messages a minute back plus their number in milliseconds, so 1 comes before 2. `more` is
 * spread last and can replace any field, such as the sender.
 */
const message = (text: string, number: number, more?: Partial<ChatMessage>): ChatMessage => ({
  ...{ id: idOf(number), from: 'peer', text, time: Date.now() - 60_000 + number, status: 'delivered' },
  ...more,
});

const contacts = [person('a', { name: 'Anna', favorite: true }), person('b', { name: 'Boris' })];
/**
 * Wrapped once, outside the tests, so the component types stay the same between draws and the
 * screens aren't mounted anew.
 */
const shownScreens = { HomeScreen: memo(HomeScreen), NetworkChat: memo(NetworkChat) };
let source: MessengerSource;

afterEach(cleanup);
beforeEach(async () => {
  applyLanguage('ru');
  await saveThemePreference('gray-blue');
  await storeContacts(await openProfile(), contacts);
  await saveSettings({ displayName: 'Vera', mode: 'vps-relay' });
  const hub = await startedHub();
  for (const contact of contacts) {
    const messages = [message('See example.org', 1), message('I do', 2, { from: 'me' })];
    // Marked as initialized, as a chat is whose history has been loaded.
    hub.dialogs.set(contact.publicKey, { ...createDialog(hub, contact), messages, initialized: true });
  }
  hub.server = 'online';
  // Stored with a Russian reason, although the screen is later compared in English.
  hub.callLog.recordCallLog({
    ...{ id: '1', peer: contacts[1]!.publicKey, name: 'Boris', time: Date.now(), incoming: true, video: false },
    ...{ reason: 'Пропущенный звонок', duration: 0 },
  });
  source = createMessengerSource({ hub });
  const letter = { id: idOf(3), peer: contacts[1]!.publicKey, from: 'peer', mode: 'support' } as const;
  changeSocial({ letters: [{ ...letter, title: 'Hello', text: 'You', time: 1, openedAt: 2, status: 'delivered' }] });
  provideChatTools(() => [useChatLetters]);
});

async function openApp(openPart: () => void) {
  const { container } = render(
    <LookProvider>
      {() => (
        <InsetsProvider
          initialMetrics={{ frame: { x: 0, y: 0, ...size }, insets: { top: 0, right: 0, bottom: 0, left: 0 } }}
        >
          <MessengerProvider value={source}>
            <Content screens={shownScreens} />
          </MessengerProvider>
        </InsetsProvider>
      )}
    </LookProvider>,
  );
  // The contacts must be on screen first, since the parts are opened from there.
  await screen.findByText('Anna');
  await act(async () => openPart());
  return container;
}

const tab = (place: number) => () => void fireEvent.click(screen.getAllByRole('tab')[place]!);

// The cases are built before any `beforeEach` has run, so `source` is read inside the function and
// not in the table.
test.each([
  ['the contacts, and a chat beside them', () => source.current().open(contacts[1]!.publicKey)],
  ['the calls', tab(1)],
  ['the settings', tab(3)],
])('%s are in another theme and language what they would be if they were opened now', async (_, openPart) => {
  const app = await openApp(openPart);
  // The last text field on the screen, if the part has one. Parts without any skip the typing and
  // its check.
  const field = screen.queryAllByRole<HTMLInputElement>('textbox').at(-1);
  if (field) await act(async () => fireEvent.change(field, { target: { value: 'B' } }));
  await act(async () => {
    await saveThemePreference('dark');
    applyLanguage('en');
  });
  // The same element must still be in the page with its text. A screen that was mounted anew would
  // look right but lose what people had typed.
  if (field) expect([field.isConnected, field.value]).toEqual([true, 'B']);
  const changed = app.innerHTML;
  // Removes the first app, or the queries of the second opening would find the elements of both.
  cleanup();
  expect((await openApp(openPart)).innerHTML).toBe(changed);
});
