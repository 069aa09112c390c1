/*
 * Feeds the browser's growing video by hand and reads its pieces as a player would, with the live
 * playback mocked.
 */
import { expect, test, vi } from 'vitest';
import { offerLiveVideo } from '@/native/stand-ins/streaming-video/live-playback';
import type { WatchGrowth } from './growing-video';
import { openGrowingVideo } from './growing-video.web';

vi.mock('@/native/stand-ins/streaming-video/live-playback');

test('a video is played whole, also what came before the player asked and after another attempt', async () => {
  vi.mocked(offerLiveVideo).mockReturnValue({ uri: 'live', close() {} });
  const film = new Uint8Array(9).map((_, at) => at);
  let take: Parameters<WatchGrowth>[0] = () => {};
  await openGrowingVideo(film.length, next => {
    take = next;
    return () => {};
  });
  take(film.subarray(0, 5));
  // Another attempt begins anew with less. It is ignored, else bytes already offered would be
  // lost.
  take(film.subarray(0, 2));
  const pieces = vi.mocked(offerLiveVideo).mock.lastCall![0].content(new AbortController().signal);
  expect((await pieces.next()).value).toEqual(film.subarray(0, 5));
  // Asked for before it is there: the reader waits until `take` brings bytes 5 to 8.
  const rest = pieces.next();
  take(film);
  expect([(await rest).value, (await pieces.next()).done]).toEqual([film.subarray(5), true]);
});
