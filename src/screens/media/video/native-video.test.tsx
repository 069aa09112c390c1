import { act, cleanup, render } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { videos } from '@/platform/video-player.memory';
import { createMessengerSource, MessengerProvider } from '@/screens/shell/messenger-context';
import { NativeVideo, type VideoViewerPlayback } from './native-video';

vi.mock('@/chat/media/prepare/native-video', () => ({
  inspectNativeVideo: async () => ({ duration: 60, width: 640, height: 360 }),
}));
afterEach(cleanup);

test('a film of which the player cannot tell how long it is can be moved all the same', async () => {
  let shown: VideoViewerPlayback | undefined;
  const follow = (playback: VideoViewerPlayback) => {
    shown = playback;
  };
  render(
    <MessengerProvider value={createMessengerSource({ hub: undefined })}>
      <NativeVideo uri="file:///cache/a.mp4" viewerPlayback={follow} />
    </MessengerProvider>,
  );
  const [player] = videos.slice(-1);
  await act(async () => player!.tell({ isReady: true }));
  await act(async () => shown!.seek(40));
  expect(shown).toMatchObject({ duration: 60, position: 40 });
  await act(async () => player!.tell({ hasEnded: true, position: 0 }));
  expect(shown).toMatchObject({ position: 60 });
});
