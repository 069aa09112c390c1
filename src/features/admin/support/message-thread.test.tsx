import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { Profiler } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import type { ServerClient } from '@/net/api/client/server-client';
import { MessageThread } from './message-thread';
import { SupportMailbox } from './support-mailbox';

const user = 'a'.repeat(64);
afterEach(cleanup);

test('while an answer is written, a poll without news draws no message anew', async () => {
  const items = [{ seq: 1, direction: 'in', text: 'Help!', time: 1 }];
  const client = {
    adminHelp: async () => ({ items: [{ publicKey: user, pending: items.length, latest: true }] }),
    adminHelpThread: async () => ({ user, items, lastIncoming: items.length }),
  } as unknown as ServerClient;
  const mailbox = new SupportMailbox(client);
  await mailbox.load();
  const drawn = vi.fn();
  render(
    <Profiler id="messages" onRender={drawn}>
      <MessageThread mailbox={mailbox} entry={mailbox.current().overview!.items[0]!} />
    </Profiler>,
  );
  await screen.findByText('Help!');
  drawn.mockClear();
  await act(async () => {
    mailbox.write('We are');
    await mailbox.poll();
    mailbox.write('We are here');
  });
  expect(drawn).not.toHaveBeenCalled();

  items.push({ seq: 2, direction: 'in', text: 'Hello?', time: 2 });
  await act(() => mailbox.poll());
  expect(drawn).toHaveBeenCalledOnce();
});

test('why a file didn’t come stands with the file', async () => {
  const files = [1, 2].map(part => ({ part, name: `film-${part}.mp4`, bytes: 90_000_000 }));
  const client = {
    adminHelp: async () => ({ items: [{ publicKey: user, pending: 1, latest: true }] }),
    adminHelpThread: async () => ({ user, items: [{ seq: 1, direction: 'in', time: 1, attachments: files }] }),
    adminHelpFile: async () => {
      throw new Error('Too slow');
    },
  } as unknown as ServerClient;
  const mailbox = new SupportMailbox(client);
  await mailbox.load();
  render(<MessageThread mailbox={mailbox} entry={mailbox.current().overview!.items[0]!} />);
  const [first] = await screen.findAllByRole('button', { name: /film/ });
  await act(async () => void fireEvent.click(first!));
  expect(first!.nextElementSibling?.textContent).toBe('Too slow');
});
