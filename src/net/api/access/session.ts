import { nativeProfile } from '@/core/crypto/profile/native-profile';

/** Whether somebody is signed in: asked before everything that meets the server. */
export const {
  isSignedOut,
  /** Fails with a text for the user when nobody is. */
  requireOpen: requireSignedIn,
  signedOutProfile,
  watch: watchSession,
  changed: sessionChanged,
} = nativeProfile;
