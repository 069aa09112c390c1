import { act, fireEvent, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import type { OpenChat } from '@/chat/open-chat';
import { anna, boris, createPhotoChat } from '@/model/activities/photo-point/chat.fixture';
import { photoPointPresentation } from '@/model/activities/photo-point/presentation';
import { PhotoPointSheet } from './thread-sheet';

test('a photo that can’t be had is asked for once, and again when the user wants that', async () => {
  const { entries, root } = createPhotoChat();
  root(anna);
  const [thread] = photoPointPresentation(entries).roots.values();
  const attachmentData = vi.fn(async () => {
    throw new Error('No connection');
  });
  const chat = { publicKey: boris, contextKey: '', messages: [], attachmentData } as unknown as OpenChat;
  const nothing = () => {};
  render(
    <PhotoPointSheet
      chat={chat}
      thread={thread!}
      company={{ people: [], nameOf: () => 'Anna' }}
      onReadEntries={nothing}
      onForwardPhoto={nothing}
      onClose={nothing}
    />,
  );
  const retry = await screen.findByTestId('photo-point-retry');
  await act(() => new Promise(resolve => setTimeout(resolve, 100)));
  expect(attachmentData).toHaveBeenCalledTimes(1);
  fireEvent.click(retry);
  await vi.waitFor(() => expect(attachmentData).toHaveBeenCalledTimes(2));
});
