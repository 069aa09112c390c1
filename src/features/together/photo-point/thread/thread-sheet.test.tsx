import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { OpenChat } from '@/chat/open-chat';
import { photoPointPhotoCaption } from '@/core/formats/photo-point';
import type { ToolEntry } from '@/model/activities/packet-text';
import { anna, boris, createPhotoChat, start } from '@/model/activities/photo-point/chat.fixture';
import { photoPointPresentation } from '@/model/activities/photo-point/presentation';
import type { ChatMessage } from '@/model/messages/message-records';
import { PhotoPointSheet } from './thread-sheet';

afterEach(cleanup);

const nothing = () => {};

const attachmentData = vi.fn(async () => {
  throw new Error('No connection');
});
beforeEach(() => void attachmentData.mockClear());

function sheetOf(viewer: string, entries: readonly ToolEntry[]) {
  const chat = { publicKey: viewer, contextKey: '', messages: [], attachmentData } as unknown as OpenChat;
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
  await aMoment();
  expect(attachmentData).toHaveBeenCalledTimes(1);
  fireEvent.click(retry);
  await vi.waitFor(() => expect(attachmentData).toHaveBeenCalledTimes(2));
});

test('a photo that is still coming is waited for, and asked for once it is here', async () => {
  const { change } = openPhoto({ mediaDownload: 'pending' });
  await aMoment();
  expect(screen.queryByTestId('photo-point-retry')).toBeNull();
  const before = attachmentData.mock.calls.length;
  change({});
  await vi.waitFor(() => expect(attachmentData).toHaveBeenCalledTimes(before + 1));
});

test.each([
  ['agree', boris, 'photo-point-agreement-saved'],
  ['finish', anna, 'photo-point-result'],
] as const)('after “%s” a thread opens without the second photo, too', async (action, member, result) => {
  const chat = createPhotoChat();
  const root = chat.root(anna);
  const second = chat.compare(anna, root);
  const point = { ...start, photo: 1 } as const;
  chat.decide(member, action, root, chat.ask(anna, root, point), point);
  render(
    sheetOf(
      member,
      chat.entries.filter(entry => entry !== second),
    ),
  );
  await screen.findByTestId(result);
});
