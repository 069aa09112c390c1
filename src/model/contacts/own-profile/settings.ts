import { sharedTime } from '@/basics/shared-time';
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
import { accountChanged } from '../account-listeners';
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

/** The settings of one device or copy, with the time of the photo that goes with them. */
type KnownProfile = { settings: AccountSettings; photoRevision: number | undefined };

/**
 * Joins the stored settings with others of the same profile: the latest name counts, of two as late that of the last. The
 * earlier ones stay known. `photoRevision` is that of the photo on this device.
 */
export async function joinSettings(others: readonly KnownProfile[], photoRevision?: number): Promise<void> {
  let isChanged = false;
  await socialLetterStorage.change(SETTINGS_KEY, stored => {
    const all = [...(stored === null ? [] : [{ settings: parseSettings(stored), photoRevision }]), ...others];
    const joined = JSON.stringify(joinedSettings(all));
    isChanged = joined !== stored;
    return joined;
  });
  if (isChanged) accountChanged();
}

function joinedSettings(all: readonly KnownProfile[]): AccountSettings {
  const revisionOf = ({ profileRevision = -1 }: AccountSettings) => profileRevision;
  const namedAt = (settings: AccountSettings) => settings.nameAt ?? revisionOf(settings);
  const isLater = (one: AccountSettings, other: AccountSettings) =>
    namedAt(one) === namedAt(other) ? revisionOf(one) >= revisionOf(other) : namedAt(one) > namedAt(other);
  const every = all.map(({ settings }) => settings);
  const latest = every.reduce((one, other) => (isLater(other, one) ? other : one));
  const { profilePreviousNames: known, ...joined } = latest;
  const { displayName } = joined;
  // Before the first change of the name nobody knows another one.
  if (!known) return latest;
  const names = every.flatMap(settings => [...(settings.profilePreviousNames ?? []), settings.displayName]);
  const forgotten = names.filter(name => name !== displayName && !known.includes(name) && isProfileName(name));

  // Contacts who were told of an earlier name or photo take the latest only under a later revision.
  const latestPhoto = Math.max(...all.map(({ photoRevision = -1 }) => photoRevision));
  const told = all.map(({ settings, photoRevision = latestPhoto }) =>
    settings.displayName === displayName && photoRevision === latestPhoto
      ? -1
      : Math.max(revisionOf(settings), photoRevision),
  );
  const toldLast = Math.max(...told);
  const isNews = toldLast >= Math.max(revisionOf(latest), latestPhoto);
  return {
    ...joined,
    ...(isNews && { profileRevision: toldLast + 1, nameAt: namedAt(latest) }),
    profilePreviousNames: [...new Set([...forgotten, ...known])].slice(-MOST_PREVIOUS_NAMES),
  };
}

function revisionAfter(previous: AccountSettings | null, name: string): number {
  const now = sharedTime();
  const revision = previous?.profileRevision ?? 0;
  return previous?.displayName === name && isProfileRevision(revision, now) ? revision : nextRevision(revision, now);
}
