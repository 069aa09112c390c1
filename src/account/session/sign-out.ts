import { settlesWithin } from '@/basics/settles-within';
import { retainedMessenger } from '@/chat/personal/messenger/messenger-runtime';
import { nativeProfile } from '@/core/crypto/profile/native-profile';

const LONGEST_FAREWELL_MS = 3000;

/** Closes the profile on this device. Its secure device is retired first, and a failure of that keeps it signed in. */
export async function signOutAccount(): Promise<void> {
  await settlesWithin(endSharing(), LONGEST_FAREWELL_MS);
  await nativeProfile.signOut();
}

/** Nobody follows a phone that no longer says where it is. Without a network they hear of it after the next sign-in. */
async function endSharing(): Promise<void> {
  const dialogs = [...(retainedMessenger()?.dialogs.values() ?? [])];
  const ends = dialogs.map(async ({ initialized, conversation: { locations } }) => {
    if (!initialized) return;
    await locations.stopAll();
    await locations.flushLocations();
  });
  await Promise.allSettled(ends);
}
