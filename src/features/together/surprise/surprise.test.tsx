/*
 * Tests `useSurprise` as a chat would use it, through two small components that draw its window
 * and the card of the first entry. They share `tool`, a chat of two people with one surprise that
 * Boris has begun, and each test replaces just the props it is about. Covered are the cost of
 * typing, the question before a draft is lost, and cards without a chat.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import type { OpenChat } from '@/chat/open-chat';
import { applyLanguage } from '@/core/i18n/language';
import { encodeExperiment } from '@/model/activities/experiment/packet';
import { createExperiment } from '@/model/activities/experiment/steps';
import { pressAlertButton } from '@/platform/alert-dialog.memory';
import { InsetsProvider, initialInsets } from '@/platform/window-frame';
import type { ToolChat } from '@/screens/chat/tools/chat-tool';
import { type OpenExperiment, useSurprise } from './surprise';

afterEach(cleanup);

const [anna, boris] = ['a', 'b'].map(letter => letter.repeat(64)) as [string, string];
const people = [
  { publicKey: anna, name: 'Anna' },
  { publicKey: boris, name: 'Boris' },
];
/**
 * Made with the real encoder, so the code under test has to read a true packet.
 */
const text = encodeExperiment(createExperiment('surprise', 'Picnic', '', ['Tea', 'Rug'], people, boris));
const message = { id: '1'.repeat(32), from: 'peer', text, status: 'delivered', time: 1 } as const;
const nothing = () => {};
const tool: ToolChat<OpenExperiment> = {
  chat: { publicKey: anna, contextKey: 'lake', markRead: async () => {} } as unknown as OpenChat,
  name: 'Lake',
  entries: [{ author: boris, message }],
  people,
  // Throws for a key that is not in `people`, so a test also fails if a name is asked for an
  // unknown author.
  nameOf: key => people.find(({ publicKey }) => publicKey === key)!.name,
  isFree: true,
  opened: undefined,
  open: nothing,
  openMessage: nothing,
  close: nothing,
  showNewest: nothing,
  afterwards: nothing,
};

const Window = (props: ToolChat<OpenExperiment>) => useSurprise(props).window;
const Card = (props: ToolChat<OpenExperiment>) => useSurprise(props).messageOf!(props.entries[0]!)?.card;
const show = (screen: ReactNode) => render(<InsetsProvider initialMetrics={initialInsets}>{screen}</InsetsProvider>);

test('nobody reads the chat again while a new event is written', async () => {
  let reads = 0;
  const counted = {
    ...message,
    // Replaces the text that the spread has copied and counts how often it is read.
    get text() {
      reads++;
      return text;
    },
  };
  show(<Window {...tool} entries={[{ author: boris, message: counted }]} opened={{ tool: 'surprise' }} />);
  const field = await screen.findByTestId('experiment-title');
  // Taken once the form is there, so that the first reading doesn't count. It has to be above
  // zero: if the counter were never reached, the equality at the end would prove nothing.
  const before = reads;
  expect(before).toBeGreaterThan(0);
  fireEvent.change(field, { target: { value: 'Birthday' } });
  expect((field as HTMLInputElement).value).toBe('Birthday');
  // Typing leaves `entries` the same array, so the memo in `useSurprise` keeps its result and the
  // messages are not read again.
  expect(reads).toBe(before);
});

test('“back” asks before it throws away an event that is being written', async () => {
  // The buttons below are found by their Russian names.
  applyLanguage('ru');
  const close = vi.fn();
  show(<Window {...tool} close={close} opened={{ tool: 'surprise' }} />);
  fireEvent.change(await screen.findByTestId('experiment-title'), { target: { value: 'Birthday' } });
  fireEvent.click(screen.getByRole('button', { name: 'Назад' }));
  // The press on “back” has so far led to the question alone; `close` may run once, after the
  // answer.
  expect(close).not.toHaveBeenCalled();
  pressAlertButton('Удалить');
  expect(close).toHaveBeenCalledOnce();
});

test('without a way to the server an event is read as far as it is known', () => {
  // The empty author is what a card has to cope with here: looking up its name would throw in
  // `nameOf`.
  show(<Card {...tool} chat={undefined} entries={[{ author: '', message }]} />);
  // `getByText` throws when the words are missing, so it needs no `expect`.
  for (const said of ['Picnic', 'Tea', 'Rug']) screen.getByText(said);
  // Whether a task is still free can't be claimed while the chat is not at hand.
  expect(screen.queryByText('Свободно')).toBeNull();
});
