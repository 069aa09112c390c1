import { expect, test } from 'vitest';
import { isForeignFile } from './copy-shared';

test.each([
  ['content://com.android.providers.media.documents/document/image%3A12', true],
  ['content://10@media/external/images/12', true],
  ['content://app.rivu.android.FileSystemFileProvider/expo_files/secret', false],
  ['content://0@app.rivu.android.SharingFileProvider/secret', false],
  ['content://app%2Erivu%2Eandroid.FileSystemFileProvider/expo_files/secret', false],
  ['content://x%40app.rivu.android.FileSystemFileProvider/expo_files/secret', false],
  ['file:///data/data/app.rivu.android/databases/RKStorage', false],
])('another app may share %s: %s', (address, isForeign) => {
  expect(isForeignFile(address)).toBe(isForeign);
});
