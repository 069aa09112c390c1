/*
 * Opens a photo during an active call and then lets a call come in, with a messenger source that
 * the test changes by hand. The photo must outlast the first state and close by itself in the
 * second.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { applyLanguage } from '@/core/i18n/language';
import { createMessengerSource, MessengerProvider } from '@/screens/shell/messenger-context';
import { TogetherImage } from './letter-picture';

afterEach(cleanup);

test('a photo stays open while people talk about it, and gives way to a call that rings below it', () => {
  applyLanguage('ru');
  const messenger = createMessengerSource();
  // The hub holds only the phase, hence the cast.
  const inCall = (phase: string) =>
    act(() => messenger.change({ hub: { calls: { current: { phase } } } as unknown as Messenger }));
  render(
    <MessengerProvider value={messenger}>
      <TogetherImage
        item={{ name: 'sea.jpg', mime: 'image/jpeg', kind: 'image', uri: 'sea', bytes: 9 }}
        suspended={false}
      />
    </MessengerProvider>,
  );
  // The closing button exists only in the full view, so it tells whether that is open.
  const isOpen = () => screen.queryByRole('button', { name: 'Закрыть' }) !== null;
  inCall('active');
  fireEvent.click(screen.getByRole('button', { name: 'Просмотр фото' }));
  expect(isOpen()).toBe(true);
  inCall('incoming');
  expect(isOpen()).toBe(false);
});
