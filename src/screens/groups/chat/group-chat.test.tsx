/*
 * Renders the group chat screen over a fixture hub and server, and checks what people see when
 * their membership ends, when a film was meant for a smaller audience, and when quotes or files
 * lead to messages that are hidden, deleted or not loaded. `openChat` builds all this and leaves
 * the hub in the shared `runtime`, where the tests find the conversation. Tools are provided
 * before `openChat`, so they are there at the first render.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { keyOf } from '@/basics/numbered-ids.fixture';
import { AUDIENCE_CHANGED, GroupAudienceChangedError } from '@/chat/groups/conversation/errors';
import { groupOf, idOf, messageOf, newGroupChat, newPerson } from '@/chat/groups/groups.fixture';
import type { GroupHub } from '@/chat/groups/hub/group-hub';
import type { GroupRuntimeNews } from '@/chat/groups/runtime/group-runtime';
import { provideGroups } from '@/chat/groups/runtime/use-groups';
import { applyLanguage } from '@/core/i18n/language';
import { enqueueAttachmentJob } from '@/core/storage/media/attachment-jobs';
import { messageKey } from '@/model/activities/chat-steps';
import type { GroupMessage } from '@/model/messages/message-records';
import { InsetsProvider } from '@/platform/window-frame';
import type { TimelineListProps } from '@/screens/chat/timeline/timeline-list';
import { type ChatTool, provideChatTools } from '@/screens/chat/tools/chat-tool';
import { SectionText } from '@/ui/kit/text/section-text';
import type { GroupFileArchiveProps } from '../settings/file-archive';
import { GroupChat } from './group-chat';

/**
 * Vitest lifts `vi.mock` above the imports, so what its factories use must be hoisted as well.
 * `tell` does nothing until a listener is attached.
 */
const runtime = vi.hoisted(() => ({ hub: undefined as GroupHub | undefined, tell: (_: GroupRuntimeNews) => {} }));
vi.mock('@/chat/groups/runtime/group-runtime', () => ({
  retainedGroupRuntime: () => runtime.hub,
  // Keeps the listener instead of starting a runtime, so that the tests send the news themselves.
  attachGroupRuntime(listener: typeof runtime.tell) {
    runtime.tell = listener;
    return () => {};
  },
}));

// Without a layout the real one draws no rows.
vi.mock('@/screens/chat/timeline/timeline-list', () => ({
  // Draws all rows in their order, then `afterNewest`, so whatever the chat puts below the newest
  // message can be found too.
  TimelineList: ({ rows, keyOf, draw, afterNewest }: TimelineListProps<object>) => (
    <>
      {rows.map(row => (
        <div key={keyOf(row)}>{draw(row)}</div>
      ))}
      {afterNewest}
    </>
  ),
}));

// The same goes for the list of files.
vi.mock('@/screens/groups/settings/file-archive', () => ({
  // Each file becomes a button with its name, and a click asks the chat to locate its message.
  GroupFileArchive: ({ files, onLocate }: GroupFileArchiveProps) =>
    files.map(({ key, name, message }) => (
      <button key={key} type="button" onClick={() => onLocate(message as GroupMessage)}>
        {name}
      </button>
    )),
}));

const onBack = vi.fn();

/** Anna in the chat of her and Boris, and what tells her app that this has ended. */
async function openChat() {
  // The tests look for Russian texts, so the language is fixed before anything is drawn.
  applyLanguage('ru');
  const [anna, boris] = [newPerson('Anna'), newPerson('Boris')];
  const group = groupOf([boris, anna]);
  const tell = () => runtime.tell({ hub: runtime.hub!, error: '' });
  // A change in the hub causes a render, hence the `act` around the news.
  const { hub, server, chat } = await newGroupChat(anna, group, { changed: () => act(tell) });
  await chat.commit([messageOf(1, boris, 1)]);
  // Must be set before `tell` below, which reads the hub from here.
  runtime.hub = hub;
  provideGroups();
  tell();
  const size = { width: 412, height: 900 };
  render(
    <InsetsProvider
      initialMetrics={{ frame: { x: 0, y: 0, ...size }, insets: { top: 0, right: 0, bottom: 0, left: 0 } }}
    >
      <GroupChat groupId={group.id} onBack={onBack} />
    </InsetsProvider>,
  );
  // Lets promises that the first render started settle before a test looks at the screen.
  await act(async () => {});
  return async (state: 'left' | 'removed') => {
    // The server now reports the new state with only the first member left; the app learns of it
    // through the refresh.
    server.groups = [{ ...group, state, revision: 2, members: [group.members[0]!] }];
    await act(() => hub.refresh());
  };
}

afterEach(() => {
  cleanup();
  // `onBack` is shared by all tests. Without this, calls from one would count in the next.
  onBack.mockClear();
});

test('whoever is removed while writing can write no more, and keeps nothing', async () => {
  const end = await openChat();
  const field = () => screen.getByRole<HTMLTextAreaElement>('textbox');
  fireEvent.change(field(), { target: { value: 'What I always wanted to' } });
  expect(field().value).toBe('What I always wanted to');

  await end('removed');
  screen.getByText('Вы больше не участвуете в этом общем чате.');
  // The field stays on the page but is locked and emptied, and `onBack` isn't called, so the
  // reason can be read. Leaving, in the next test, does go back.
  expect([field().readOnly, field().value]).toEqual([true, '']);
  expect(onBack).not.toHaveBeenCalled();
});

test('whoever leaves on another device, or gets no answer to it, is not left in an empty chat', async () => {
  const end = await openChat();
  await end('left');
  expect(onBack).toHaveBeenCalled();
});

test('whether those who have come may have a film is asked once, and not below the film, too', async () => {
  await openChat();
  const [chat] = runtime.hub!.conversations.values();
  // Fails on the first call only: sending stops for the question, and the retry goes through.
  const work = vi.fn(async () => {}).mockRejectedValueOnce(new GroupAudienceChangedError());
  const film = { name: 'lake.mp4', url: 'file:///cache/lake.mp4', kind: 'video' } as const;
  await act(async () => void enqueueAttachmentJob({ ...film, scope: chat!, dispose() {}, work }));
  screen.getByText(film.name);
  // `getByText` throws on a second match, so this also proves that the question isn't repeated
  // below the film.
  screen.getByText(AUDIENCE_CHANGED);
  await act(async () => fireEvent.click(screen.getByRole('button', { name: 'Повторить отправку' })));
  // Two calls are the first try and the retry; after that, both the film and the question are
  // gone.
  expect([work.mock.calls.length, screen.queryByText(film.name), screen.queryByText(AUDIENCE_CHANGED)]).toEqual([
    2,
    null,
    null,
  ]);
});

/** What somebody answers to a toast stands on its page alone. */
const useToasts: ChatTool<string> = ({ entries, opened, open }) => ({
  window: opened && <SectionText>{`Everybody says: ${opened}`}</SectionText>,
  hidden: new Set(entries.filter(({ message }) => message.text === 'Cheers').map(messageKey)),
  // Only the toast gets an opener; for other messages the tool answers undefined and they are
  // shown in the chat as usual.
  messageOf: ({ message: { text } }) => (text === 'Cheers' ? { open: () => open(useToasts, text) } : undefined),
});

test('a quote opens what a tool alone shows, also when only the server still had that', async () => {
  provideChatTools(() => [useToasts]);
  await openChat();
  const [chat] = runtime.hub!.conversations.values();
  const [first] = chat!.messages;
  // One millisecond older than the first message, and not committed yet: at first only the quote
  // knows of it.
  const answer = { ...first!, id: idOf(9), text: 'Cheers', time: first!.time - 1 };
  const replyTo = { id: answer.id, author: answer.author, text: answer.text };
  await act(() => chat!.commit([{ ...first!, id: idOf(2), text: 'Who said that?', replyTo }]));
  // Stays true throughout, so the search has to stop because the message was found, not because
  // the pages ran out.
  vi.spyOn(chat!.archive, 'hasOlder', 'get').mockReturnValue(true);
  vi.spyOn(chat!.archive, 'loadOlder').mockImplementation(() => chat!.commit([answer]));
  // Matches the quote alone, as the quoted message isn't in the chat yet.
  fireEvent.click(screen.getByText('Cheers'));
  await screen.findByText('Everybody says: Cheers');
});

test.each([
  ['here', true],
  ['before it came here', false],
])('whoever looks for a message that was deleted %s hears that at once', async (_, isKnown) => {
  await openChat();
  const [chat] = runtime.hub!.conversations.values();
  const [first] = chat!.messages;
  const gone = { id: idOf(9), author: first!.author };
  // The two cases differ in who knows of the deletion: a deleted message held in the chat, or a
  // mark on the quote itself. Spreading `false` adds nothing.
  const replyTo = { ...gone, text: 'Never mind', ...(!isKnown && ({ deleted: true } as const)) };
  const known = isKnown ? [{ ...first!, ...gone, text: '', deleted: true }] : [];
  await act(() => chat!.commit([...known, { ...first!, id: idOf(2), text: 'What was that?', replyTo }]));
  // Older pages seem to be there, so only the known deletion can keep the search from asking for
  // them.
  vi.spyOn(chat!.archive, 'hasOlder', 'get').mockReturnValue(true);
  const older = vi.spyOn(chat!.archive, 'loadOlder');
  fireEvent.click(screen.getByText('Сообщение удалено.'));
  await screen.findByText('Исходное сообщение удалено или недоступно.');
  expect(older).not.toHaveBeenCalled();
});

test('a file of the group that a tool alone shows leads to that tool', async () => {
  provideChatTools(() => [useToasts]);
  await openChat();
  const [chat] = runtime.hub!.conversations.values();
  const file = {
    name: 'toast.pdf',
    mime: 'application/pdf',
    bytes: 1,
    parts: 1,
    digest: keyOf(1),
    kind: 'file',
  } as const;
  // The text is what makes the tool hide this message, so locating its file can't end at a row in
  // the chat.
  await act(() => chat!.commit([{ ...chat!.messages[0]!, id: idOf(9), text: 'Cheers', attachment: file }]));
  // The way a person would go: settings, the list of files, then the file, which is a button of
  // the mock above.
  for (const name of ['Настройки чата', 'Файлы в переписке', file.name]) {
    fireEvent.click(screen.getByRole('button', { name }));
  }
  await screen.findByText('Everybody says: Cheers');
});
