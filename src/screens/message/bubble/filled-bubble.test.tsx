import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import type { ChatMessage } from '@/model/messages/message-records';
import { MessageBubble } from './message-bubble';
import { ToolMessageContext } from './tool-message';

afterEach(cleanup);

const message: ChatMessage = { id: '1', from: 'peer', text: '', time: 1, status: 'delivered' };

test('who sent a map stands beside the edge of the bubble, which the map itself reaches', () => {
  const { container } = render(
    <ToolMessageContext.Provider value={() => ({ filling: () => 'Map' })}>
      <MessageBubble message={message} authorName="Anna" />
    </ToolMessageContext.Provider>,
  );
  const distanceOf = (text: string) => {
    let distance = 0;
    for (let part: Element | null = screen.getByText(text); part && part !== container; part = part.parentElement) {
      distance += Number.parseFloat(getComputedStyle(part).paddingLeft) || 0;
    }
    return distance;
  };
  expect([distanceOf('Anna') > 0, distanceOf('Map')]).toEqual([true, 0]);
});
