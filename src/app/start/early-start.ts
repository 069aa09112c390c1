import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { loadLanguagePreference } from '@/core/i18n/language-preference';
import { singleTab } from '@/platform/single-tab';

let claim: Promise<boolean> | undefined;

/** Begins what the first page waits for, before the screens are loaded: both take their time, and go well together. */
export function startEarly(): void {
  void loadLanguagePreference();
  claimTab()
    .then(isGiven => isGiven && nativeProfile.initialize())
    .catch(() => {});
}

export function claimTab(): Promise<boolean> {
  claim ??= singleTab.claim();
  return claim;
}
