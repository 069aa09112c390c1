import { nativeSessionKeys, SETTINGS_KEY } from '@/core/crypto/profile/stored-keys';
import { keyValueStore } from '@/platform/key-value-store';
import { secrets } from '@/platform/secrets';
import { singleTab } from '@/platform/single-tab';
import { canKeepProfile } from '@/platform/storage-access';

/** Whether a profile can be kept here and there is none, not even one whose sign-in was cut short and ends at this start. */
async function isDeviceFree(): Promise<boolean> {
  const { session, pending, legacy, journal } = nativeSessionKeys;
  const [canKeep, stored, ...kept] = await Promise.all([
    canKeepProfile(),
    keyValueStore.multiGet([journal, SETTINGS_KEY]),
    ...[session, pending, legacy].map(key => secrets.get(key)),
  ]);
  return canKeep && [...stored.map(([, value]) => value), ...kept].every(value => value === null);
}

let ahead: Promise<boolean> | undefined;

/** Has the device read for the first `isSomebodyNew` before anybody waits for it. */
export function lookForProfileAhead(): void {
  ahead = isDeviceFree();
  // Whoever asks reports what is wrong.
  ahead.catch(() => {});
}

/** Whether the app would begin with the start menu: it has no profile here, and nothing stands in the way of one. */
export async function isSomebodyNew(): Promise<boolean> {
  const looking = ahead ?? isDeviceFree();
  ahead = undefined;
  const [isOnlyTab, isFree] = await Promise.all([singleTab.claim(), looking]);
  return isOnlyTab && isFree;
}
