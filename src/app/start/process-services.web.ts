import { nativeSessionKeys, SETTINGS_KEY } from '@/core/crypto/profile/stored-keys';
import { isApplePhone } from '@/platform/apple-phone.web';
import { keyValueStore } from '@/platform/key-value-store';
import { fetchMissedPictures } from '@/platform/missed-pictures.web';
import { secrets } from '@/platform/secrets';
import { canKeepProfile } from '@/platform/storage-access';
import { loadStoredLook } from './stored-look';

/**
 * A browser does nothing for the app while it isn't open: the services come with the whole app. It opens its stores,
 * though, and reads what the first page waits for, while the rest of the script still begins.
 */
export function provideProcessServices(): void {
  fetchMissedPictures();
  // For a field with small letters it would enlarge the page, and leave it so. People's fingers still can.
  if (isApplePhone()) document.querySelector<HTMLMetaElement>('meta[name=viewport]')!.content += ', maximum-scale=1';
  void canKeepProfile();
  void loadStoredLook();
  // Whoever needs them asks again, and reports what is wrong.
  keyValueStore.multiGet([nativeSessionKeys.journal, SETTINGS_KEY]).catch(() => {});
  secrets.get(nativeSessionKeys.session).catch(() => {});
}
