import { codePointLength, isIntegerWithin, isRecord } from '@/basics/record-checks';
import { isMode } from './connection-mode';
import { plainName } from './plain-name';

/** What the user set for the own profile. One record serves the device, whoever is signed in. */
export type AccountSettings = {
  version: 1;
  displayName: string;
  mode: 'vps-relay';
  /** Counts the changes of the published name; earlier names come with it. */
  profileRevision?: number;
  /** When the name was given, where contacts needed a later revision than that. */
  nameAt?: number;
  profilePreviousNames?: string[];
};

export const MOST_PREVIOUS_NAMES = 32;
const LONGEST_PREVIOUS_NAME = 80;
const UNKNOWN_FORMAT = 'Неизвестный формат настроек.';

/** Whatever known mode is given, new settings have the current one. */
export function createSettings(name: string, mode: unknown): AccountSettings {
  const displayName = plainName(name);
  if (!displayName || codePointLength(displayName) > 40 || /[\0-\x1f\x7f]/.test(displayName)) {
    throw new Error('Введите имя от 1 до 40 символов без управляющих знаков.');
  }
  if (!isMode(mode)) throw new Error('Выберите способ связи.');
  return { version: 1, displayName, mode: 'vps-relay' };
}

export function parseSettings(text: string): AccountSettings {
  const stored: unknown = JSON.parse(text);
  if (!isRecord(stored) || stored.version !== 1 || typeof stored.displayName !== 'string' || !('mode' in stored)) {
    throw new Error(UNKNOWN_FORMAT);
  }
  const settings = createSettings(stored.displayName, stored.mode);
  const { profileRevision, nameAt, profilePreviousNames } = stored;
  if (profileRevision === undefined) return settings;
  if (!isIntegerWithin(profileRevision, 0) || !arePreviousNames(profilePreviousNames)) throw new Error(UNKNOWN_FORMAT);
  return {
    ...settings,
    profileRevision,
    ...(isIntegerWithin(nameAt, 0) && { nameAt }),
    profilePreviousNames: [...profilePreviousNames],
  };
}

function arePreviousNames(value: unknown): value is string[] {
  return (
    Array.isArray(value) &&
    value.length <= MOST_PREVIOUS_NAMES &&
    value.every(name => typeof name === 'string' && name.trim() !== '' && name.length <= LONGEST_PREVIOUS_NAME)
  );
}
