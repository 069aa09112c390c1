import { codePointLength, isIntegerWithin, isRecord } from '@/basics/record-checks';
import { type ConnectionMode, isMode } from '@/core/formats/connection-mode';

export type AccountSettings = {
  version: 1;
  displayName: string;
  mode: 'vps-relay';
  /** Counts the changes of the published name; earlier names come with it. */
  profileRevision?: number;
  profilePreviousNames?: string[];
};

export type ServerAction = 'vps-signaling' | 'stun' | 'relay-content' | 'server-queue';

/** What a user can choose. The older modes are still read, yet allow nothing. */
export const MODES: readonly ConnectionMode[] = ['vps-relay'];

/** How this client names itself to the server. */
export const clientPlatform = 'android';

const ALLOWED: Readonly<Record<ConnectionMode, readonly ServerAction[]>> = {
  'vps-relay': ['vps-signaling', 'stun', 'relay-content', 'server-queue'],
  'p2p-vps': [],
  'p2p-offline': [],
};

const MOST_PREVIOUS_NAMES = 32;
const LONGEST_PREVIOUS_NAME = 80;
const UNKNOWN_FORMAT = 'Неизвестный формат настроек.';

export function allowsAction(mode: unknown, action: ServerAction): boolean {
  return isMode(mode) && ALLOWED[mode].includes(action);
}

export function assertActionAllowed(mode: unknown, action: ServerAction): void {
  if (!allowsAction(mode, action)) throw new Error('Действие запрещено выбранным режимом связи.');
}

/** Whatever known mode is given, new settings have the current one. */
export function createSettings(name: string, mode: unknown): AccountSettings {
  const displayName = name.trim();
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
  const { profileRevision, profilePreviousNames } = stored;
  if (profileRevision === undefined) return settings;
  if (!isIntegerWithin(profileRevision, 0) || !arePreviousNames(profilePreviousNames)) throw new Error(UNKNOWN_FORMAT);
  return { ...settings, profileRevision, profilePreviousNames: [...profilePreviousNames] };
}

function arePreviousNames(value: unknown): value is string[] {
  return (
    Array.isArray(value) &&
    value.length <= MOST_PREVIOUS_NAMES &&
    value.every(name => typeof name === 'string' && name.trim() !== '' && name.length <= LONGEST_PREVIOUS_NAME)
  );
}
