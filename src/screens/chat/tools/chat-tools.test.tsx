/*
 * Opens a chat with two invented tools and follows them through its screen: their places around
 * the messages, the window that one tool opens for itself or for the other, the search, and a call
 * that begins and ends meanwhile. The tools are hooks that get the chat anew with each drawing and
 * keep no state; what is open comes back to them as `opened`. The steps build on each other, so
 * each window is put down before the next one is opened.
 */
import { act, fireEvent, screen } from '@testing-library/react';
import type { ReactNode } from 'react';
import { expect, test, vi } from 'vitest';
import type { ChatMessage } from '@/model/messages/message-records';
import { Button } from '@/ui/kit/controls/button';
import { SectionText } from '@/ui/kit/text/section-text';
import { openChats } from '../personal-chat/open-chats.fixture';
import { type ChatTool, provideChatTools } from './chat-tool';

// Without a layout the real one draws no rows.
vi.mock('../timeline/timeline-list', () => ({
  // Vitest lifts this mock above the imports, so the chat gets this list, which draws every row
  // whatever its place.
  TimelineList: ({ rows, draw }: { rows: readonly { key: string }[]; draw: (row: object) => ReactNode }) =>
    rows.map(row => <div key={row.key}>{draw(row)}</div>),
}));

/**
 * The id also gives the time, so messages with rising ids are in order.
 */
const message = (id: string, text: string): ChatMessage => {
  return { id, from: 'peer', text, time: Number(id), status: 'delivered' };
};
const press = (name: string) => act(async () => void fireEvent.click(screen.getByRole('button', { name })));
/**
 * The whole text of an element has to match: 'Hello' isn't found if the part behind it is still
 * shown, nor 'To the lake' inside 'A toast To the lake'.
 */
const isShown = (text: string) => screen.queryByText(text) !== null;

/** People raise a glass to a message; the others answer it, and that only the tool shows. */
const useToasts: ChatTool<string> = ({ entries, people, nameOf, opened: toast, open, close }) => {
  // The tool names itself as the one to open, and the text returns as `opened` with the next
  // drawing.
  const raise = (text: string) => open(useToasts, text);
  const answers = entries.filter(({ message }) => message.text.startsWith('Cheers'));
  return {
    window: toast && (
      <>
        <SectionText>{`${nameOf(people[1]!.publicKey)}: ${toast}`}</SectionText>
        <Button onPress={close}>Put it down</Button>
      </>
    ),
    strip: <SectionText>{`Answers: ${answers.length}`}</SectionText>,
    composerRows: [{ title: 'Raise a glass', icon: 'heart', run: () => raise('To all') }],
    hidden: new Set(answers.map(({ author, message }) => `${author}:${message.id}`)),
    // An answer can only be opened, as it has no card and is hidden from the messages. A toast
    // gets a card in place of its text and a row in its menu. For other texts `undefined` leaves
    // the message as it is.
    messageOf({ message: { text } }) {
      if (text.startsWith('Cheers')) return { open: () => raise(text) };
      if (!text.startsWith('To ')) return undefined;
      return {
        card: <SectionText>{`A toast ${text}`}</SectionText>,
        menuRows: [{ title: 'Drink', icon: 'heart', run: () => raise(text) }],
      };
    },
  };
};
/** Something else that opens the toasts. */
const useSinging: ChatTool = ({ isFree, open }) => ({
  strip: <SectionText>Sing along</SectionText>,
  banner: isFree && <Button onPress={() => open(useToasts, 'For a song')}>Sing</Button>,
});

test('a tool has its places in the chat, and lies over it alone, also below a call', async () => {
  provideChatTools(() => [useToasts, useSinging]);
  // What no tool knows is read without the part that is written for the app.
  const hello = message('1', 'Hello\n\n[RIVU:DANCE:1]{"v":1}');
  // The third message answers the second, so its `replyTo` names that one's author and id.
  const toast = { author: 'a', id: '2', text: 'To the lake' };
  const messages = [hello, message('2', 'To the lake'), { ...message('3', 'Cheers'), replyTo: toast }];
  const { hub, source } = await openChats(['a'], { messages });
  expect(['Hello', 'A toast To the lake', 'To the lake', 'Cheers'].map(isShown)).toEqual([true, true, false, false]);
  // The hidden answer is still among `entries`, hence the count of 1.
  expect(['Answers: 1', 'Sing along', 'Sing'].map(isShown)).toEqual([true, true, true]);

  await press('Действия в разговоре');
  await press('Raise a glass');
  // The open window takes away both strips, and also the banner, which `useSinging` shows only
  // while the chat is free.
  expect(['a: To all', 'Answers: 1', 'Sing along', 'Sing'].map(isShown)).toEqual([true, false, false, false]);
  await press('Put it down');
  expect(['a: To all', 'Answers: 1', 'Sing'].map(isShown)).toEqual([false, true, true]);

  // The second group is the toast, whose menu holds the tool's own row.
  fireEvent.keyDown(screen.getAllByRole('group', { name: 'Действия с сообщением' })[1]!, { key: 'Enter' });
  await press('Drink');
  expect(isShown('a: To the lake')).toBe(true);
  await press('Put it down');
  // One tool opens another here: the button belongs to `useSinging`, the window to `useToasts`.
  await press('Sing');
  expect(isShown('a: For a song')).toBe(true);
  await press('Put it down');

  await press('Поиск в переписке');
  const search = screen.getByRole('textbox', { name: 'Поиск в переписке' });
  fireEvent.change(search, { target: { value: 'cheers' } });
  // Whoever pauses may go on typing.
  await act(() => new Promise<void>(resolve => setTimeout(resolve, 250)));
  // Typing alone opens nothing. Only Enter leads to the hidden answer, through the `open` that
  // `messageOf` gave for it.
  expect(isShown('a: Cheers')).toBe(false);
  fireEvent.keyDown(search, { key: 'Enter' });
  await screen.findByText('a: Cheers');
  const call = async (isCalling: boolean) => {
    if (isCalling) hub.calls.enter('caller');
    else hub.calls.leave('caller');
    // The change of the source makes the chat look again after the call was entered or left.
    await act(async () => source.change());
  };
  // The same window has to outlast the beginning of a call, its end and another beginning.
  for (const isCalling of [true, false, true]) {
    await call(isCalling);
    expect(isShown('a: Cheers')).toBe(true);
  }
  await press('Put it down');
  // The second call is still going on, so a tool can be opened during one, too.
  await press('Sing');
  expect(isShown('a: For a song')).toBe(true);
  await call(false);
});
