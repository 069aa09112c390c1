/*
 * Renders a message whose tool supplies a filling, and compares how far the filling, the author's
 * name and the reactions stand from the left edge. The filling must be at 0, the other two further
 * in.
 */
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import type { ChatMessage } from '@/model/messages/message-records';
import { MessageBubble } from './message-bubble';
import { ToolMessageContext } from './tool-message';

afterEach(cleanup);

/**
 * Comes from the peer, since an own message shows no author.
 */
const message: ChatMessage = { id: '1', from: 'peer', text: '', time: 1, status: 'delivered' };

test('who sent a map, and what others feel about it, keeps off the edges of the bubble, which the map itself reaches', () => {
  const { container } = render(
    <ToolMessageContext.Provider value={() => ({ filling: () => 'Map' })}>
      <MessageBubble
        message={message}
        authorName="Anna"
        groupReactions={[{ emoji: '❤️', count: 3, mine: false, pending: false }]}
      />
    </ToolMessageContext.Provider>,
  );
  // Adds up left paddings only, from the element up to the container, which is left out. A padding
  // that doesn't parse counts as 0.
  const distanceOf = (inner: Element) => {
    let distance = 0;
    for (let part: Element | null = inner; part && part !== container; part = part.parentElement) {
      distance += Number.parseFloat(getComputedStyle(part).paddingLeft) || 0;
    }
    return distance;
  };
  expect(distanceOf(screen.getByText('Map'))).toBe(0);
  const chip = screen.getByRole('button', { name: '❤️: 3' });
  // The parent of the chip is measured, so that the chip's own padding can't satisfy the check.
  for (const distance of [distanceOf(screen.getByText('Anna')), distanceOf(chip.parentElement!)]) {
    expect(distance).toBeGreaterThan(0);
  }
});
