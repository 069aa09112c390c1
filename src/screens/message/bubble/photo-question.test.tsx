/*
 * Renders a bubble whose reply quotes a question about a place in a photo, and matches all the
 * text that reaches the page. The quoted words are made for Russian while the app speaks German,
 * so the expected `Zeig mir wo` appears only if the quote is worded anew for the reader. The table
 * varies what the chat knows of the quoted message: a photo, nothing, or plain text.
 */
import { cleanup, render } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { createKeptRecord } from '@/basics/use-part';
import { photoPointQuote } from '@/core/formats/photo-point';
import { applyLanguage } from '@/core/i18n/language';
import type { ChatMessage } from '@/model/messages/message-records';
import { MessageBubble } from './message-bubble';
import { type QuotedChat, QuotedChatContext } from './quoted-message';

applyLanguage('de');
afterEach(cleanup);

const message = { id: '1', from: 'peer', text: '', time: 1, status: 'delivered' } as const;
const photo = { name: 'a.jpg', mime: 'image/jpeg', bytes: 1, parts: 1, digest: '1', kind: 'image' } as const;
const place = photoPointQuote('question', { x: 0.4, y: 0.4016 }, 'ru');

test.each<[string, string, string, ChatMessage | undefined, RegExp]>([
  [
    'nothing of what somebody else asks about a photo',
    '📌 Schlüssel\nWo?',
    place,
    { ...message, attachment: photo },
    /📍 Zeig mir wo📌 Schlüssel\nWo\?/,
  ],
  ['the same once the photo is gone', 'Wo?', place, undefined, /📍 Zeig mir woWo\?/],
  ['no place in what was only written', 'Wo?', place, { ...message, text: 'Hallo' }, /HalloWo\?/],
])('a quote says %s', (_, text, quoted, original, shown) => {
  // Whatever id is asked for gets the row's original, so the `'2'` in the reply needs no
  // counterpart.
  const chat = createKeptRecord<QuotedChat>({ messageOf: () => original, nameOf: () => 'Anna' });
  const { container } = render(
    <QuotedChatContext.Provider value={chat}>
      <MessageBubble message={{ ...message, text, replyTo: { id: '2', author: 'a', text: quoted } }} />
    </QuotedChatContext.Provider>,
  );
  // `textContent` joins quote and answer without a gap, hence `HalloWo?`.
  expect(container.textContent).toMatch(shown);
});
