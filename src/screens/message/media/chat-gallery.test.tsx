/*
 * Drives the chat gallery through rendered bubbles, with a media source whose loads are settled by
 * hand through `settle`, so each test decides when a photo arrives or fails. The first test walks
 * from photo to photo, through a failed load and a message that leaves the chat; the second opens
 * a photo and a video while a call is on. Buttons are found by their Russian labels, which is why
 * the language is set before anything renders.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { applyLanguage } from '@/core/i18n/language';
import type { ChatMessage } from '@/model/messages/message-records';
import { InsetsProvider } from '@/platform/window-frame';
import { heldMedia, photo } from '@/screens/media/resource/held-media.fixture';
import { createMessengerSource, MessengerProvider } from '@/screens/shell/messenger-context';
import { MessageBubble } from '../bubble/message-bubble';
import { ChatMediaGallery } from './chat-gallery';

applyLanguage('ru');
afterEach(cleanup);

const frame = { x: 0, y: 0, width: 412, height: 915 };
const metrics = { frame, insets: { top: 0, right: 0, bottom: 0, left: 0 } };
const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }));

test('from one photo the user goes on to the next, one at a time', async () => {
  const { source, settle } = heldMedia();
  const onDelete = vi.fn();
  const chat = (messages: ChatMessage[]) => (
    <InsetsProvider initialMetrics={metrics}>
      <ChatMediaGallery
        messages={messages}
        author={({ id }) => `Author ${id}`}
        source={source}
        peerKey={undefined}
        onDelete={onDelete}
      >
        <MessageBubble message={messages[0]!} mediaSource={source} />
      </ChatMediaGallery>
    </InsetsProvider>
  );
  const photos = ['1', '2', '3'].map(photo);
  const { rerender } = render(chat(photos));
  const opener = await screen.findByRole('button', { name: 'Открыть фото' });
  // The button is there before its photo has come, but it is marked as disabled until then.
  expect(opener.getAttribute('aria-disabled')).toBe('true');
  await settle('1', 'arrive');
  await vi.waitFor(() => expect(opener.getAttribute('aria-disabled')).toBeNull());
  press('Открыть фото');
  await screen.findByText('Author 1');

  // Photo 1 stays shown until photo 2 has loaded, so both presses mean photo 2, and the second one
  // starts nothing new.
  press('Далее');
  press('Далее');
  await settle('2', 'fail');
  await screen.findByText('Медиа больше недоступно.');
  // A failed load leaves the photo before it on the screen, from where the same button tries
  // again.
  expect(screen.queryByText('Author 1')).toBeTruthy();
  press('Далее');
  await settle('2', 'arrive');
  await screen.findByText('Author 2');
  // Deleting is offered only for the message the window was opened from, and that is photo 1.
  expect(screen.queryByRole('button', { name: 'Удалить' })).toBeNull();

  // Photo 2 leaves the chat while it is on the screen: it has no place among the messages any
  // more, and the window closes.
  rerender(chat([photos[0]!, photos[2]!]));
  await vi.waitFor(() => expect(screen.queryByText('Author 2')).toBeNull());

  press('Открыть фото');
  await screen.findByText('Author 1');
  press('Удалить');
  expect(onDelete.mock.calls).toEqual([[photos[0]]]);
  // The mock removes nothing from the chat, so it is the press that closes the window here, not a
  // missing message.
  await vi.waitFor(() => expect(screen.queryByText('Author 1')).toBeNull());
});

test('during a call photos open, and a video says when it can be seen', async () => {
  const { source, settle } = heldMedia();
  const calling = createMessengerSource({ hub: { calls: { isCalling: true } } as Messenger });
  const lake = photo('2');
  // Keeps the id of photo 2, so settling '2' answers for the video.
  const video: ChatMessage = { ...lake, attachment: { ...lake.attachment!, mime: 'video/mp4', kind: 'video' } };
  render(
    <MessengerProvider value={calling}>
      <InsetsProvider initialMetrics={metrics}>
        <ChatMediaGallery
          messages={[photo('1'), video]}
          author={({ id }) => `Author ${id}`}
          source={source}
          peerKey={undefined}
          onDelete={() => {}}
        >
          <MessageBubble message={photo('1')} mediaSource={source} />
          <MessageBubble message={video} mediaSource={source} />
        </ChatMediaGallery>
      </InsetsProvider>
    </MessengerProvider>,
  );
  await settle('1', 'arrive');
  await settle('2', 'arrive');
  press('Открыть фото');
  await screen.findByText('Author 1');
  press('Закрыть просмотр');
  await vi.waitFor(() => expect(screen.queryByText('Author 1')).toBeNull());
  // During a call the button in the row opens the window instead of playing in place, and the
  // window gives the reason.
  press('Воспроизвести видео');
  await screen.findByText('Видео можно посмотреть после звонка.');
});
