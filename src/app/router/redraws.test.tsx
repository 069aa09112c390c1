import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { Profiler } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { createDialog } from '@/chat/personal/messenger/conversation-events';
import { startedHub } from '@/chat/personal/messenger/messenger.fixture';
import { applyLanguage } from '@/core/i18n/language';
import type { Contact } from '@/model/contacts/contact-record';
import { openProfile, person, storeContacts } from '@/model/contacts/contacts.fixture';
import { saveSettings } from '@/model/contacts/own-profile/settings';
import { InsetsProvider } from '@/platform/window-frame';
import { ChatHeader } from '@/screens/chat/personal-chat/chat-header';
import { NetworkChat } from '@/screens/chat/personal-chat/network-chat';
import { HomeScreen } from '@/screens/home/home-screen';
import { createMessengerSource, MessengerProvider } from '@/screens/shell/messenger-context';
import { Content } from './screen-router';

/** Room for both screens. */
const size = { width: 1000, height: 900 };
vi.mock('@/platform/window-frame', async original => ({
  ...(await original<object>()),
  useWindowSize: () => size,
}));

vi.mock('@/screens/chat/personal-chat/chat-header', async original => {
  const { ChatHeader } = await original<typeof import('@/screens/chat/personal-chat/chat-header')>();
  return { ChatHeader: vi.fn(ChatHeader) };
});
afterEach(cleanup);

/** The home screen with the chat of Anna beside it. */
async function openScreens() {
  applyLanguage('ru');
  const contacts = [person('a', { name: 'Anna' }), person('b', { name: 'Boris' })];
  await storeContacts(await openProfile(), contacts);
  await saveSettings({ displayName: 'Vera', mode: 'vps-relay' });
  const hub = await startedHub();
  for (const contact of contacts) hub.dialogs.set(contact.publicKey, createDialog(hub, contact));
  hub.server = 'online';
  const source = createMessengerSource({ hub });
  const drawn = vi.fn();
  render(
    <InsetsProvider
      initialMetrics={{ frame: { x: 0, y: 0, ...size }, insets: { top: 0, right: 0, bottom: 0, left: 0 } }}
    >
      <MessengerProvider value={source}>
        <Profiler id="screens" onRender={drawn}>
          <Content screens={{ HomeScreen, NetworkChat }} />
        </Profiler>
      </MessengerProvider>
    </InsetsProvider>,
  );
  act(() => source.current().open(contacts[0]!.publicKey));
  const field = await screen.findByRole('textbox', { name: 'Сообщение' });
  await screen.findByText('Те, кто рядом');
  return { hub, source, contacts, drawn, field };
}

// Without a layout the board has no rows: each of them shows who is there by itself.
test('who comes online draws neither the home screen nor the chat with somebody else', async () => {
  const { hub, source, contacts, drawn } = await openScreens();
  const comesOnline = ({ publicKey }: Contact) =>
    act(async () => {
      hub.presence.set(publicKey, { state: 'online' });
      source.change();
    });
  // What is still being read is drawn when it comes, whenever that is. What drew for Boris would do so each time.
  await vi.waitFor(async () => {
    drawn.mockClear();
    await comesOnline(contacts[1]!);
    expect(drawn).not.toHaveBeenCalled();
  });
  await comesOnline(contacts[0]!);
  expect(drawn).toHaveBeenCalled();
});

test('while people write, their field is drawn, and not the chat around it', async () => {
  const { field } = await openScreens();
  const write = (text: string) => act(async () => fireEvent.change(field, { target: { value: text } }));
  await vi.waitFor(async () => {
    vi.mocked(ChatHeader).mockClear();
    await write('Hel');
    await write('Hello');
    expect(ChatHeader).not.toHaveBeenCalled();
  });
  expect(field).toHaveProperty('value', 'Hello');
});
