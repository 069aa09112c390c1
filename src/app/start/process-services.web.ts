import { nativeSessionKeys } from '@/core/crypto/profile/stored-keys';
import { secrets } from '@/platform/secrets';
import { canKeepProfile } from '@/platform/storage-access';

/**
 * A browser does nothing for the app while it isn't open: the services come with the whole app. It opens its stores,
 * though, while the rest of the script still begins: the first page waits for them.
 */
export function provideProcessServices(): void {
  void canKeepProfile();
  // Whoever needs it asks again, and reports what is wrong.
  secrets.get(nativeSessionKeys.session).catch(() => {});
}
