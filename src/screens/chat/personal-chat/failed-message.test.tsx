/*
 * Checks that the reason for a failed sending appears as an alert under the pending message.
 */
import { act, screen } from '@testing-library/react';
import type { ReactNode } from 'react';
import { expect, test, vi } from 'vitest';
import { openChats } from './open-chats.fixture';

// Without a layout the real one draws no rows.
vi.mock('../timeline/timeline-list', () => ({
  TimelineList: ({ rows, draw }: { rows: readonly { key: string }[]; draw: (row: object) => ReactNode }) =>
    rows.map(row => <div key={row.key}>{draw(row)}</div>),
}));

// Writing into the errors map tells React nothing, so source.change() must follow, inside act,
// before the alert is looked for.
test('a message says at once why it did not leave', async () => {
  const messages = [{ id: '1', from: 'me', text: 'Hello', time: 1, status: 'pending' } as const];
  const { hub, source } = await openChats(['a'], { messages });
  const [dialog] = hub.dialogs.values();
  dialog!.conversation.departures.errors.set('1', 'Нет.');
  act(() => source.change());
  expect(screen.getByRole('alert').textContent).toBe('Нет.');
});
