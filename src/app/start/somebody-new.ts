import { nativeSessionKeys, SETTINGS_KEY } from '@/core/crypto/profile/stored-keys';
import { keyValueStore } from '@/platform/key-value-store';
import { secrets } from '@/platform/secrets';
import { singleTab } from '@/platform/single-tab';
import { canKeepProfile } from '@/platform/storage-access';

/** Whether the app would begin with the start menu: it has no profile here, and nothing stands in the way of one. */
export async function isSomebodyNew(): Promise<boolean> {
  const [isOnlyTab, canKeep, session, settings] = await Promise.all([
    singleTab.claim(),
    canKeepProfile(),
    secrets.get(nativeSessionKeys.session),
    keyValueStore.getItem(SETTINGS_KEY),
  ]);
  return isOnlyTab && canKeep && session === null && settings === null;
}
