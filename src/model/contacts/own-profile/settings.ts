import { SETTINGS_KEY } from '@/core/crypto/profile/stored-keys';
import {
  type AccountSettings,
  createSettings,
  MOST_PREVIOUS_NAMES,
  parseSettings,
} from '@/core/formats/account-settings';
import { isProfileName } from '@/core/formats/profile-fields';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { keyValueStore } from '@/platform/key-value-store';
import { accountChanged } from '../account-changes';
import { isProfileRevision } from '../published-profile';
import { nextRevision } from './next-revision';

/** Null before the user gave a name. A record of an older form is stored anew in the present one. */
export async function loadSettings(): Promise<AccountSettings | null> {
  const stored = await keyValueStore.getItem(SETTINGS_KEY);
  if (stored === null) return null;
  const settings = parseSettings(stored);
  if (JSON.stringify(settings) !== stored) {
    await socialLetterStorage.change(SETTINGS_KEY, text =>
      text === null ? null : JSON.stringify(parseSettings(text)),
    );
  }
  return settings;
}

/** Stores the display name. Contacts learn earlier names with it, so that they know the person under each of them. */
export async function saveSettings({
  displayName,
  mode,
}: Pick<AccountSettings, 'displayName' | 'mode'>): Promise<void> {
  const settings = createSettings(displayName, mode);
  await socialLetterStorage.change(SETTINGS_KEY, stored => {
    const previous = stored === null ? null : parseSettings(stored);
    const names = previous ? [...(previous.profilePreviousNames ?? []), previous.displayName] : [];
    // No contact ever took a name that isn't one to them, and with it in the list they would refuse all later ones.
    const published = names.filter(isProfileName);
    return JSON.stringify({
      ...settings,
      profileRevision: revisionAfter(previous, settings.displayName),
      profilePreviousNames: [...new Set(published)].slice(-MOST_PREVIOUS_NAMES),
    } satisfies AccountSettings);
  });
  accountChanged();
}

function revisionAfter(previous: AccountSettings | null, name: string): number {
  const now = Date.now();
  const revision = previous?.profileRevision ?? 0;
  return previous?.displayName === name && isProfileRevision(revision, now) ? revision : nextRevision(revision, now);
}
