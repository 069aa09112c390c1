/** Says whether the next start will find a profile: `public/ahead.js` looks there before any script of the app runs. */
export function expectProfile(hasProfile: boolean): void {
  try {
    if (hasProfile) localStorage.setItem('rivu.had-profile', '1');
    else localStorage.removeItem('rivu.had-profile');
  } catch {
    // Without it the next start takes a little longer.
  }
}
