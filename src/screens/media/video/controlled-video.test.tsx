import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { createVideoPlayer } from '@/platform/video-player';
import { InsetsProvider } from '@/platform/window-frame';
import { ControlledVideo } from './controlled-video';

applyLanguage('ru');
afterEach(cleanup);

const frame = { x: 0, y: 0, width: 412, height: 915 };
const metrics = { frame, insets: { top: 0, right: 0, bottom: 0, left: 0 } };

test('a video fills the screen in a window of the app, muted as it was, and comes back to its place', async () => {
  const { container } = render(
    <InsetsProvider initialMetrics={metrics}>
      <ControlledVideo player={createVideoPlayer('file:///cache/a.mp4', 1)} fit="cover" />
    </InsetsProvider>,
  );
  // `findBy` fails where there are two: a player has one view at a time.
  const isInPlace = async () => container.contains(await screen.findByTestId('video'));
  fireEvent.click(screen.getByRole('button', { name: 'Выключить звук' }));
  fireEvent.click(screen.getByRole('button', { name: 'На весь экран' }));
  expect(await isInPlace()).toBe(false);
  fireEvent.click(screen.getByRole('button', { name: 'Включить звук' }));
  fireEvent.click(screen.getByRole('button', { name: 'Выйти из полноэкранного режима' }));
  expect(await isInPlace()).toBe(true);
});
