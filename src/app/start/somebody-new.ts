import { nativeSessionKeys, SETTINGS_KEY } from '@/core/crypto/profile/stored-keys';
import { keyValueStore } from '@/platform/key-value-store';
import { secrets } from '@/platform/secrets';
import { singleTab } from '@/platform/single-tab';
import { canKeepProfile } from '@/platform/storage-access';

/**
 * Whether the app would begin with the start menu: it has no profile here, not even one whose sign-in was cut short and
 * ends at this start, and nothing stands in the way of one.
 */
export async function isSomebodyNew(): Promise<boolean> {
  const { session, pending, legacy, journal } = nativeSessionKeys;
  const [isOnlyTab, canKeep, stored, ...kept] = await Promise.all([
    singleTab.claim(),
    canKeepProfile(),
    keyValueStore.multiGet([journal, SETTINGS_KEY]),
    ...[session, pending, legacy].map(key => secrets.get(key)),
  ]);
  return isOnlyTab && canKeep && [...stored.map(([, value]) => value), ...kept].every(value => value === null);
}
