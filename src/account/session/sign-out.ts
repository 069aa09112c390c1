import { nativeProfile } from '@/core/crypto/profile/native-profile';

/** Closes the profile on this device. Its secure device is retired first, and a failure of that keeps it signed in. */
export async function signOutAccount(): Promise<void> {
  await nativeProfile.signOut();
}
