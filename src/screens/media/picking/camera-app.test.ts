/*
 * Follows the note that `takeFor` keeps for a place while the camera app is open, and that
 * `takenMeanwhile` uses up. `takenSince` has a photo to give every time here, so an empty list
 * means that no note was found.
 */
import { expect, test, vi } from 'vitest';
import { keyValueStore } from '@/platform/key-value-store';
import { mediaPicker } from '@/platform/media-picker';
import { takeFor, takenMeanwhile } from './camera-app';

test('what was taken while the app was gone is there once, and only for what it was taken for', async () => {
  const photo = { uri: 'file:///photo.jpg', name: 'photo.jpg' };
  vi.spyOn(mediaPicker, 'takenSince').mockResolvedValue([photo]);
  vi.spyOn(mediaPicker, 'takePhoto').mockResolvedValueOnce([photo]);
  // The first note can't be removed and stays. The photo is returned all the same, and the next
  // `takeFor` writes over that note and removes it.
  vi.spyOn(keyValueStore, 'removeItem').mockRejectedValueOnce(new Error('The disk is full'));
  expect(await takeFor('letter')).toEqual([photo]);

  vi.spyOn(mediaPicker, 'takePhoto').mockResolvedValueOnce([photo]);
  expect(await takeFor('letter')).toEqual([photo]);
  expect(await takenMeanwhile('letter')).toEqual([]);

  // This time the app is killed.
  vi.spyOn(mediaPicker, 'takePhoto').mockReturnValueOnce(new Promise(() => {}));
  // This promise never settles, so the `finally` that removes the note isn't reached, just as when
  // the app is killed.
  void takeFor('letter');
  expect(await takenMeanwhile('step')).toEqual([]);
  expect(await takenMeanwhile('letter')).toEqual([photo]);
  expect(await takenMeanwhile('letter')).toEqual([]);
});
