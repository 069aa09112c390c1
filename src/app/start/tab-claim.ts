import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { singleTab } from '@/platform/single-tab';

let claim: Promise<boolean> | undefined;

/** Whether this page may use the profile, as it was answered at the start. */
export function claimTab(): Promise<boolean> {
  claim ??= singleTab.claim();
  return claim;
}

/** Begins what the first page waits for. The screens can load meanwhile. */
export function openEarly(): void {
  claimTab()
    .then(isGiven => (isGiven ? nativeProfile.initialize() : undefined))
    // Whoever draws the page does the same again, and shows what is wrong.
    .catch(() => {});
}
