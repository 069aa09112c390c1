/**
 * The choices of a whole device that travel in its backups: looks, sounds, quality, and the hints that were seen. One that is no
 * longer made stays here: a backup with a key that nobody knows counts as damaged.
 */
export const backupPreferenceKeys: readonly string[] = [
  'roda.theme.v1',
  'roda.alert-preferences.v1',
  'roda.voice-quality.v1',
  'roda.video-quality.v1',
  'roda.chat-aura.v1',
  'roda.social-home.v1',
  'roda.tutorial.v1',
  'rivu.challenge-style.v1',
  'rivu.envelope-style.support.v1',
  'rivu.envelope-style.together.v1',
  'rivu.photo-point-style.v1',
  'rivu.surprise-style.v1',
];

export const LONGEST_PREFERENCE = 10_000;
