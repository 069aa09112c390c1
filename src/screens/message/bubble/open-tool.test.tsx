/*
 * Checks when a message with a tool offers the separate button that opens it. Each case renders a
 * bubble under a context that supplies `open`, clicks whatever buttons of that name exist and
 * counts the calls.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import type { ChatMessage } from '@/model/messages/message-records';
import { MessageBubble } from './message-bubble';
import { type ToolMessage, ToolMessageContext } from './tool-message';

// The button is looked up by its Russian name.
applyLanguage('ru');
afterEach(cleanup);

const answer: ChatMessage = { id: '1', from: 'peer', text: 'By the door', time: 1, status: 'delivered' };
const attachment = { name: 'a.jpg', mime: 'image/jpeg', bytes: 1, parts: 1, digest: '1', kind: 'image' } as const;

// The last column is the number of expected calls.
test.each<[string, ChatMessage, ToolMessage, number]>([
  ['words about a photo lead there', answer, {}, 1],
  ['a photo has a menu for that', { ...answer, attachment }, {}, 0],
  ['a card is one button as a whole', answer, { card: 'Card' }, 0],
])('%s', (_, message, tool, count) => {
  const open = vi.fn();
  render(
    <ToolMessageContext.Provider value={() => ({ ...tool, open })}>
      <MessageBubble message={message} />
    </ToolMessageContext.Provider>,
  );
  // `queryAllByRole` gives an empty list instead of throwing, so the cases with 0 simply click
  // nothing.
  for (const button of screen.queryAllByRole('button', { name: 'Открыть «Покажи где»' })) fireEvent.click(button);
  expect(open).toHaveBeenCalledTimes(count);
});
