/*
 * Checks the sheet of one photo thread, and the hook behind it, against conversations that the
 * fixture builds. The sheet tests hand the fixture's entries to `sheetOf`, which derives the
 * thread and a stub chat from them. The hook tests derive the thread again at each render, so that
 * a `rerender` shows what others have added meanwhile. `attachmentData` and `sendText` are mocks
 * shared by the whole file, and requests for a photo fail in every test; only the reason differs.
 */
import { act, cleanup, fireEvent, render, renderHook, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { OpenChat } from '@/chat/open-chat';
import { photoPointPhotoCaption } from '@/core/formats/photo-point';
import { t } from '@/core/i18n/language';
import { MEDIA_REMOVED } from '@/core/storage/media/prepared-media';
import type { ToolEntry } from '@/model/activities/packet-text';
import { anna, boris, createPhotoChat, start } from '@/model/activities/photo-point/chat.fixture';
import { photoPointPresentation } from '@/model/activities/photo-point/presentation';
import type { ChatMessage } from '@/model/messages/message-records';
import { composerDrafts } from '@/model/messages/unsent/drafts';
import { WordsChat } from '@/ui/kit/windows/unsent-words';
import { seenEntries } from '../../seen/seen-entries';
import { PhotoPointSheet } from './thread-sheet';
import { useThread } from './use-thread';

afterEach(cleanup);

const nothing = () => {};

const attachmentData = vi.fn();
const sendText = vi.fn(async () => {});
// `void` matters: Vitest calls a function returned by `beforeEach` as a teardown, and this chain
// returns the mock itself. The hook leaves `sendText` alone, so a new test that sends has to
// reckon with the calls of other tests.
beforeEach(() => void attachmentData.mockReset().mockRejectedValue(new Error('No connection')));

function sheetOf(viewer: string, entries: readonly ToolEntry[]) {
  const messages = entries.map(({ author, message }) => ({ ...message, author }));
  const authorOf = ({ author }: { author: string }) => author;
  // The cast hides that this chat has only the members listed here; a component that begins to use
  // another one finds undefined.
  const chat = {
    publicKey: viewer,
    contextKey: '',
    messages,
    authorOf,
    attachmentData,
    sendText,
  } as unknown as OpenChat;
  // Only the first root is shown, and `entries` must contain one, since the thread is asserted to
  // exist.
  const [thread] = photoPointPresentation(entries).roots.values();
  return (
    <PhotoPointSheet
      chat={chat}
      thread={thread!}
      company={{ people: [], nameOf: () => 'Anna' }}
      onReadEntries={nothing}
      onForwardPhoto={nothing}
      onClose={nothing}
    />
  );
}

/** Boris looks at a photo that `attachmentData` gives. */
function openPhoto(options: Partial<ChatMessage> = {}) {
  // Each call builds the same conversation anew with other message fields, so `change({})` after
  // `{ mediaDownload: 'pending' }` plays the moment at which the download is over.
  const sheet = (message: Partial<ChatMessage>) => {
    const { photo, entries } = createPhotoChat();
    photo(anna, photoPointPhotoCaption(start, 'Where?'), message);
    return sheetOf(boris, entries);
  };
  const { rerender } = render(sheet(options));
  return { change: (message: Partial<ChatMessage>) => rerender(sheet(message)) };
}

const aMoment = () => act(() => new Promise(resolve => setTimeout(resolve, 100)));

test('a photo that can’t be had is asked for once, and again when the user wants that', async () => {
  openPhoto();
  const retry = await screen.findByTestId('photo-point-retry');
  // The button already proves one failure; the pause gives an unwanted automatic repeat time to
  // show up in the count.
  await aMoment();
  expect(attachmentData).toHaveBeenCalledTimes(1);
  fireEvent.click(retry);
  await vi.waitFor(() => expect(attachmentData).toHaveBeenCalledTimes(2));
});

test('a photo that is still coming is waited for, and asked for once it is here', async () => {
  const { change } = openPhoto({ mediaDownload: 'pending' });
  await aMoment();
  expect(screen.queryByTestId('photo-point-retry')).toBeNull();
  // Counting from here demands one request after the arrival, without fixing how many came while
  // the photo was pending.
  const before = attachmentData.mock.calls.length;
  change({});
  await vi.waitFor(() => expect(attachmentData).toHaveBeenCalledTimes(before + 1));
});

/** What Anna and Boris see after one of them has decided about a point on a second photo that was deleted then. */
function openWithoutSecondPhoto(member: string, action: 'agree' | 'finish') {
  const chat = createPhotoChat();
  const root = chat.root(anna);
  const second = chat.compare(anna, root);
  // `photo: 1` puts the point on the compared photo, so taking out that entry leaves a decision
  // whose photo is missing.
  const point = { ...start, photo: 1 } as const;
  chat.decide(member, action, root, chat.ask(anna, root, point), point);
  const left = chat.entries.filter(entry => entry !== second);
  render(sheetOf(member, left));
}

test('without the photo of a point its result is shown, and an agreement can be taken back', async () => {
  openWithoutSecondPhoto(anna, 'finish');
  await screen.findByTestId('photo-point-result');
  cleanup();
  openWithoutSecondPhoto(boris, 'agree');
  fireEvent.click(await screen.findByTestId('photo-point-agree'));
  await vi.waitFor(() => expect(sendText).toHaveBeenCalledOnce());
});

test('who took an agreement back and agrees again counts once', async () => {
  const chat = createPhotoChat();
  const root = chat.root(anna);
  // Agree, withdraw and agree again must give 1: the first agreement is cancelled and doesn't add
  // to the last.
  const agreement = chat.decide(boris, 'agree', root, root, start);
  chat.decide(boris, 'withdraw', root, root, start, agreement);
  chat.decide(boris, 'agree', root, root, start);
  render(sheetOf(anna, chat.entries));
  expect((await screen.findByTestId('photo-point-agreement-count')).textContent).toBe('1');
});

test('what somebody decides about stays the same while others ask more', () => {
  const chat = createPhotoChat();
  const root = chat.root(anna);
  const { result, rerender } = renderHook(() => {
    const [thread] = photoPointPresentation(chat.entries).roots.values();
    return useThread({ chat: { publicKey: boris } as OpenChat, thread: thread! });
  });
  // A single question is selected by default while `state.selected` is still undefined. `ask`
  // stores its key; otherwise the second question below would end that default and `question`
  // would become undefined.
  act(() => result.current.ask('agree'));
  chat.ask(anna, root, { x: 0, y: 0 });
  rerender();
  expect(result.current.question?.entry).toBe(root);
});

test('what somebody is writing when the talk ends, or when they leave, waits in a message field', () => {
  const chat = createPhotoChat();
  const root = chat.root(anna);
  const target = `personal:${anna}` as const;
  // The room of a card has no field of its own.
  const room = { publicKey: boris } as OpenChat;
  const { result, rerender, unmount } = renderHook(
    () => {
      const [thread] = photoPointPresentation(chat.entries).roots.values();
      return useThread({ chat: room, thread: thread! });
    },
    { wrapper: props => <WordsChat.Provider value={{ publicKey: boris, target }} {...props} /> },
  );
  act(() => result.current.write('That one is poisonous'));
  act(() => result.current.ask('agree'));
  act(() => result.current.explain('But the left one'));
  // The end gives the thread a settled question, and the effect that follows it hands over both
  // texts, joined by a line break, and clears the fields.
  chat.decide(anna, 'finish', root, root, start);
  rerender();
  expect(result.current).toMatchObject({ text: '', comment: '', hasLeftWords: true });
  expect(composerDrafts.takeWords({ owner: boris, target })).toEqual(['That one is poisonous\nBut the left one']);

  act(() => result.current.write('Why?'));
  unmount();
  expect(composerDrafts.takeWords({ owner: boris, target })).toEqual(['Why?']);
});

test('who looks again sees what was answered, and later whose question is left when another one goes', async () => {
  const chat = createPhotoChat();
  const root = chat.root(anna);
  const { result, rerender } = renderHook(() => {
    const [thread] = photoPointPresentation(chat.entries).roots.values();
    return useThread({ chat: { publicKey: boris } as OpenChat, thread: thread! });
  });
  expect(result.current.isInvited).toBe(true);
  // One answer by anybody ends the invitation, because `isInvited` requires that no question has
  // comments.
  chat.comment(boris, root);
  rerender();
  expect(result.current.isInvited).toBe(false);

  chat.compare(anna, root);
  const point = { ...start, photo: 1 } as const;
  const second = chat.ask(anna, root, point);
  rerender();
  act(() => result.current.select(result.current.thread.questions[1]!));
  expect(result.current.slot).toBe(1);
  // The selected key is gone and one question remains, so `useThreadNews` moves to it and the slot
  // goes from 1 back to 0.
  chat.decide(anna, 'remove', root, second, point);
  rerender();
  expect(result.current).toMatchObject({ slot: 0, question: { entry: root } });
});

test('what came too late for the author is shown before the result', async () => {
  // Everything counts as unread, so an answer given before the end makes `missed` positive and
  // opens the thread with `hasMore`. Without an answer nothing was missed, and the author gets the
  // result.
  const isNew = vi.spyOn(seenEntries, 'isNew').mockReturnValue(true);
  attachmentData.mockRejectedValue(new Error(MEDIA_REMOVED));
  for (const [isAnswered, shown] of [
    [false, 'result'],
    [true, 'response'],
  ] as const) {
    const chat = createPhotoChat();
    const root = chat.root(anna);
    if (isAnswered) chat.comment(boris, root);
    chat.decide(anna, 'finish', root, root, start);
    render(sheetOf(anna, chat.entries));
    await screen.findByTestId(`photo-point-${shown}`);
    cleanup();
  }
  isNew.mockRestore();
});

test('without a photo that was removed from this device its questions can be read and ended', async () => {
  attachmentData.mockRejectedValue(new Error(MEDIA_REMOVED));
  const chat = createPhotoChat();
  chat.comment(boris, chat.root(anna));
  render(sheetOf(anna, chat.entries));
  await screen.findByText(t(MEDIA_REMOVED));
  // The steps stay disabled until the photo is reported gone for good, so the click is repeated
  // together with the check until the confirmation appears.
  await vi.waitFor(() => {
    fireEvent.click(screen.getByTestId('photo-point-finish'));
    screen.getByTestId('photo-point-agreement-overlay');
  });
  expect(screen.queryByTestId('photo-point-retry')).toBeNull();
});
