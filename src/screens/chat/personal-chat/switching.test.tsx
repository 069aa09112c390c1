import { act, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { addDialog, startedHub } from '@/chat/personal/messenger/messenger.fixture';
import { applyLanguage } from '@/core/i18n/language';
import type { Contact } from '@/model/contacts/contact-record';
import { InsetsProvider } from '@/platform/window-frame';
import { createMessengerSource, MessengerProvider } from '@/screens/shell/messenger-context';
import { NetworkChat } from './network-chat';

const nothing = async () => {};
const size = { width: 412, height: 900 };
const field = () => screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Сообщение' });
const type = (text: string) => fireEvent.change(field(), { target: { value: text } });

/** Chats that take every text at once, and note it. */
async function openChats(...letters: string[]) {
  applyLanguage('ru');
  const hub = await startedHub();
  const sent: string[] = [];
  const contacts = letters.map(letter => {
    const { dialog } = addDialog(hub, letter, { initialized: true });
    const { contact } = dialog;
    Object.assign(dialog.conversation, {
      identity: { publicKey: hub.publicKey },
      stagedText: () => false,
      outgoingSending: () => false,
      outgoingError: () => undefined,
      prepareProtection: async () => {},
      flushReadReceipts: async () => {},
      reserveOutgoing: () => undefined,
      sendText: vi.fn(async (text, onSaved, options, { accepted }) => {
        sent.push(`${text} → ${letter}${options?.replyTo ? `, to ${options.replyTo.text}` : ''}`);
        accepted('1');
        onSaved();
      }),
    });
    return contact;
  });
  const source = createMessengerSource({ hub });
  const chat = (contact: Contact) => (
    <InsetsProvider
      initialMetrics={{ frame: { x: 0, y: 0, ...size }, insets: { top: 0, right: 0, bottom: 0, left: 0 } }}
    >
      <MessengerProvider value={source}>
        <NetworkChat
          contact={contact}
          onBack={nothing}
          onUpdate={nothing}
          onFavorite={nothing}
          onSound={nothing}
          onDelete={nothing}
        />
      </MessengerProvider>
    </InsetsProvider>
  );
  const { rerender } = render(chat(contacts[0]!));
  await act(async () => {});
  return { contacts, sent, show: (contact: Contact) => rerender(chat(contact)) };
}

test('what was typed for one person stays with them, however fast the chats are switched', async () => {
  const { contacts, sent, show } = await openChats('a', 'b');
  const [anna, boris] = contacts as [Contact, Contact];
  type('only for Anna');
  show(boris);
  expect(field().value).toBe('');
  type('for Boris');
  show(anna);
  expect(field().value).toBe('only for Anna');

  act(() => field().focus());
  fireEvent.click(screen.getByRole('button', { name: 'Отправить' }));
  show(boris);
  await act(async () => {});
  expect(field().value).toBe('for Boris');
  show(anna);
  await act(async () => {});
  await waitFor(() => expect(field().value).toBe(''));
  expect(sent).toEqual(['only for Anna → a']);
});
