/*
 * Renders a message bubble with several photos of one album and checks what they share and what
 * stays separate: captions, the place of a missing photo, reactions and opening. The photos are
 * built by one helper whose index serves as id, time, digest and place in the album.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import type { ChatMessage } from '@/model/messages/message-records';
import { MessageBubble } from '../bubble/message-bubble';

applyLanguage('ru');
afterEach(cleanup);

const album = { id: 'f'.repeat(32), count: 3 };
const photo = (index: number, caption?: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
  id: `${index}`,
  from: 'me',
  text: '',
  time: index,
  status: 'delivered',
  attachment: {
    name: `${index}.jpg`,
    mime: 'image/jpeg',
    bytes: 1,
    parts: 1,
    digest: `${index}`,
    kind: 'image',
    album: { ...album, index },
    ...(caption && { caption }),
  },
  ...more,
});

const captionsOf = (...captions: (string | undefined)[]) => {
  const messages = captions.map((caption, index) => photo(index, caption));
  const { container } = render(<MessageBubble message={messages[0]!} imageAlbum={messages} />);
  return container.textContent;
};

test('what was written with each photo is said once', () => {
  // The pattern refuses a second "The lake" after the first and a number before it: a single
  // caption isn't counted.
  expect(captionsOf('The lake', undefined, 'The lake')).toMatch(/(?<!\. )The lake(?!.*The lake)/);
  // The third photo repeats the first caption, so there are two numbers, not three.
  expect(captionsOf('The lake', 'The boat', 'The lake')).toMatch(/1\. The lake2\. The boat/);
});

test('a photo that never comes leaves no gap for longer than a minute', () => {
  // The faked clock also drives `Date.now()`, so the times of the messages and the timer of the
  // album move together.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // Places 0 and 2 of three: the one in the middle is missing.
  const messages = [photo(0), photo(2)].map(message => ({ ...message, time: Date.now() }));
  const albumTileProps = () => ({ onOpen() {} });
  render(<MessageBubble message={messages[1]!} imageAlbum={messages} albumTileProps={albumTileProps} />);
  // Climbs from the first photo to the nearest element that also holds the last one. That is their
  // row, and its children are the places, a free one included.
  const places = () => {
    const [first, last] = screen.getAllByRole('button', { name: 'Открыть фото' });
    let row = first!.parentElement!;
    while (!row.contains(last!)) row = row.parentElement!;
    return row.children.length;
  };
  expect(places()).toBe(3);
  act(() => void vi.advanceTimersByTime(60_000));
  expect(places()).toBe(2);
});

test('every photo of an album is a message of its own', () => {
  const reactions = { me: { emoji: '❤️', time: 1, id: '1' }, peer: { emoji: '❤️', time: 1, id: '2' } } as const;
  const messages = [photo(0), photo(1, undefined, { status: 'sent' }), photo(2, undefined, { reactions })];
  const onOpen = vi.fn();
  render(
    <MessageBubble
      message={messages[2]!}
      imageAlbum={messages}
      albumTileProps={({ id }) => ({ onOpen: () => onOpen(id) })}
    />,
  );
  // Both people chose the same emoji, on the last photo only, so one label stands for the two.
  expect(screen.getAllByLabelText(/^❤️/)).toHaveLength(1);
  // The album has come as far as its last photo.
  expect(screen.getByRole('img', { name: 'Получено сервером, не доставлено' })).toBeTruthy();
  // The event is given its pointer type by hand, to pass for a click of a mouse.
  const rightClick = Object.assign(new MouseEvent('contextmenu', { bubbles: true }), { pointerType: 'mouse' });
  fireEvent(screen.getAllByRole('button', { name: 'Открыть фото' })[1]!, rightClick);
  // Only the photo that was clicked is opened, by its own id.
  expect(onOpen.mock.calls).toEqual([['1']]);
});
