import { act, render } from '@testing-library/react';
import { vi } from 'vitest';
import type { Dialog } from '@/chat/personal/messenger/dialog';
import { addDialog, startedHub } from '@/chat/personal/messenger/messenger.fixture';
import { applyLanguage } from '@/core/i18n/language';
import type { Contact } from '@/model/contacts/contact-record';
import type { MessageRef } from '@/model/messages/message-records';
import { InsetsProvider } from '@/platform/window-frame';
import { createMessengerSource, MessengerProvider } from '@/screens/shell/messenger-context';
import { NetworkChat } from './network-chat';

const nothing = async () => {};
const size = { width: 412, height: 900 };

/** Opens the first of these chats, which take every text at once, and note it. */
export async function openChats(letters: readonly string[], more: Partial<Dialog> = {}) {
  // The language is fixed before anything renders, so that expected texts can be compared.
  applyLanguage('ru');
  const hub = await startedHub();
  const sent: string[] = [];
  const contacts = letters.map(letter => {
    // `more` comes last and can override `initialized`. Its values are shared: a messages array
    // passed here is the same one for each letter.
    const { dialog } = addDialog(hub, letter, { initialized: true, ...more });
    const { contact } = dialog;
    // Each dialog has its own map. departures.errors and outgoingError read the same one, so an
    // error set by a test shows up in both.
    const outgoingErrors = new Map<string, string>();
    Object.assign(dialog.conversation, {
      identity: { publicKey: hub.publicKey },
      publicKey: hub.publicKey,
      target: `personal:${contact.publicKey}`,
      authorOf: ({ from }: { from: string }) => (from === 'me' ? hub.publicKey : contact.publicKey),
      messageOf: ({ id }: MessageRef) => dialog.messages.find(message => message.id === id),
      stagedText: () => false,
      outgoingSending: () => false,
      departures: { errors: outgoingErrors },
      outgoingError: (id: string) => outgoingErrors.get(id),
      prepareProtection: async () => {},
      markRead: async () => {},
      reads: { flushReadReceipts: nothing },
      reserveOutgoing: () => undefined,
      sendText: vi.fn(async (text, onSaved, options, { accepted }) => {
        // Notes read like 'Hi → b', or 'Hi → b, to Yo' for an answer to the text Yo.
        sent.push(`${text} → ${letter}${options?.replyTo ? `, to ${options.replyTo.text}` : ''}`);
        // Acceptance is reported before saving, and each text gets the id '1', so ids can't tell
        // two sent texts apart.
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
  // At least one letter is needed, since the first contact is taken without a check.
  const { rerender } = render(chat(contacts[0]!));
  // The empty async act lets pending promises and the updates they cause finish before the test
  // looks at the screen.
  await act(async () => {});
  return { hub, source, contacts, sent, show: (contact: Contact) => rerender(chat(contact)) };
}
