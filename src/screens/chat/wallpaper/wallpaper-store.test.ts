/*
 * Checks which values pass as a wallpaper, and that a stored one can be read and changed only
 * while its owner is signed in.
 */
import { expect, test } from 'vitest';
import { signInSomebodyNew } from '@/net/test-server/signed-in-client';
import { readChatWallpaper, saveChatWallpaper, validateChatWallpaper, watchChatWallpapers } from './wallpaper-store';

const photo = 'data:image/jpeg;base64,/9j/AAA=';

// The size limit counts the whole text, prefix included: 400,000 characters pass and 400,001 do
// not. The "=" is replaced because padding would leave it in the middle.
test.each([
  ['none', '', true],
  ['a photo', photo, true],
  ['the largest photo', photo.padEnd(400_000, 'A').replace('=', 'A'), true],
  ['one that is too large', photo.padEnd(400_001, 'A').replace('=', 'A'), false],
  ['another kind of picture', photo.replace('jpeg', 'png'), false],
  ['something that only says it is a photo', photo.replace('/9j/', 'PHN2'), false],
  ['no text', null, false],
])('%s', (_, value, isValid) => {
  const check = () => validateChatWallpaper(value);
  if (isValid) expect(check()).toBe(value);
  else expect(check).toThrow('Неверные обои чата.');
});

test('a wallpaper belongs to one profile', async () => {
  const anna = await signInSomebodyNew();
  let changes = 0;
  watchChatWallpapers(() => {
    changes += 1;
  });
  await saveChatWallpaper(anna, 'default', photo);
  expect(await readChatWallpaper(anna, 'default')).toBe(photo);
  // Another profile is now the current one, so Anna's key no longer matches.
  await signInSomebodyNew();
  expect(await readChatWallpaper(anna, 'default')).toBe('');
  await expect(saveChatWallpaper(anna, 'default', '')).rejects.toThrow('Профиль изменился. Откройте чат снова.');
  // Only the first save counts: the refused one throws before it notifies.
  expect(changes).toBe(1);
});
