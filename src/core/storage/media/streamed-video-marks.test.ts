/*
 * Signs a profile out with deletion and checks which streamed videos the native module is told to
 * remove. Marks are stored for two profiles beforehand, and `clearStreamedVideoOwner` is handed in
 * as the cleanup service, so the test covers the way from sign-out through the stored marks to the
 * module.
 */
import { expect, test, vi } from 'vitest';
import { resetDevice, somebody, startApp } from '@/core/crypto/profile/device.fixture';
import { provideProfileServices } from '@/core/crypto/profile/native-profile';
import { clearStreamedVideoOwner, markStreamedVideo } from './streamed-video-marks';

/**
 * Hoisted because `vi.mock` runs before the imports and its factory refers to this function.
 */
const removed = vi.hoisted(() => vi.fn(async () => {}));
vi.mock('@/native/streaming-video', () => ({
  streamingVideoModule: () => ({ mediaV2RemoveTransfer: removed }),
}));

test('the streamed videos of a deleted profile go, and those of another one stay', async () => {
  resetDevice();
  provideProfileServices({ lifecycle: {}, clearPreparedMediaOwner: clearStreamedVideoOwner });
  const [ada, boris] = [somebody('ada'), somebody('boris')];
  const store = await startApp();
  await store.commit(ada.identity, ada.login, ada.url, ada.values);
  const peer = 'c'.repeat(64);
  await markStreamedVideo(ada.identity, peer, 'me', '1'.repeat(32));
  await markStreamedVideo(ada.identity, peer, 'peer', '2'.repeat(32));
  await markStreamedVideo(boris.identity, peer, 'me', '3'.repeat(32));
  await store.signOut(true);
  // The sender in the mark decides the direction: "me" becomes "send", "peer" becomes "receive".
  // The mark of the other profile causes no call.
  expect(removed.mock.calls).toEqual([
    ['1'.repeat(32), 'send'],
    ['2'.repeat(32), 'receive'],
  ]);
});
