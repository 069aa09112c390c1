import {
  isExactRecord,
  isIdentifier,
  isIntegerWithin,
  isRecord,
  isTextWithin,
  type UnknownRecord,
} from '@/basics/record-checks';
import { ORDINARY_FILE_MAX_BYTES } from '@/core/formats/attachment-limits';
import {
  isPhotoQuality,
  isVideoQuality,
  type MediaQualitySettings,
  type PhotoQuality,
  parseMediaQualitySettings,
  type VideoQuality,
} from './media-quality';

/** The largest file that may be sent. */
export type FilePolicy = { version: 1; revision: number; maxFileBytes: number };

/** What differs for one user. Null where the server's own setting holds. */
export type UserPolicyOverrides = {
  photo: PhotoQuality | null;
  video: VideoQuality | null;
  maxFileBytes: number | null;
};

type Policies = { media: MediaQualitySettings; files: FilePolicy };

export type UserPolicies = {
  version: 1;
  publicKey: string;
  /** Of the overrides. */
  revision: number;
  overrides: UserPolicyOverrides;
  defaults: Policies;
  /** What holds for this user. */
  effective: Policies;
  customized: boolean;
};

export type PersonalizedUser = { publicKey: string; login: string; revision: number; overrides: UserPolicyOverrides };

export const MAX_FILE_POLICY_BYTES = ORDINARY_FILE_MAX_BYTES;

export function parseFilePolicy(value: unknown): FilePolicy {
  if (!isExactRecord(value, ['version', 'revision', 'maxFileBytes'])) throw invalidPolicies();
  const { version, revision, maxFileBytes } = value;
  if (version !== 1 || !isIntegerWithin(revision, 1) || !isFileLimit(maxFileBytes)) throw invalidPolicies();
  return { version, revision, maxFileBytes };
}

export function parseUserPolicyOverrides(value: unknown): UserPolicyOverrides {
  if (!isExactRecord(value, ['photo', 'video', 'maxFileBytes'])) throw invalidPolicies();
  const { photo, video, maxFileBytes } = value;
  if (photo !== null && !isPhotoQuality(photo)) throw invalidPolicies();
  if (video !== null && !isVideoQuality(video)) throw invalidPolicies();
  if (maxFileBytes !== null && !isFileLimit(maxFileBytes)) throw invalidPolicies();
  return { photo, video, maxFileBytes };
}

/** Fails too when the parts don't agree: what holds must be the defaults with the overrides on top. */
export function parseUserPolicies(value: unknown): UserPolicies {
  if (!isRecord(value)) throw invalidPolicies();
  const { version, publicKey, revision, customized } = value;
  if (version !== 1 || !isIdentifier(publicKey, 64) || !isIntegerWithin(revision, 0)) throw invalidPolicies();
  const overrides = parseUserPolicyOverrides(value.overrides);
  const defaults = parsePolicies(value.defaults);
  const effective = parsePolicies(value.effective);
  if (
    customized !== isCustomized(overrides) ||
    !isRaisedBy(revision, defaults.media, effective.media) ||
    !isRaisedBy(revision, defaults.files, effective.files) ||
    effective.media.photo !== (overrides.photo ?? defaults.media.photo) ||
    effective.media.video !== (overrides.video ?? defaults.media.video) ||
    effective.files.maxFileBytes !== (overrides.maxFileBytes ?? defaults.files.maxFileBytes)
  ) {
    throw invalidPolicies();
  }
  return { version, publicKey, revision, overrides, defaults, effective, customized };
}

/** The users for whom something differs. */
export function parsePersonalizedUsers(value: unknown): { items: PersonalizedUser[] } {
  if (!isRecord(value) || !Array.isArray(value.items)) throw invalidPolicies();
  const items = value.items.map(parsePersonalizedUser);
  if (new Set(items.map(({ publicKey }) => publicKey)).size < items.length) throw invalidPolicies();
  return { items };
}

function parsePersonalizedUser(value: unknown): PersonalizedUser {
  const { publicKey, login, revision, overrides: given }: UnknownRecord = isRecord(value) ? value : {};
  const overrides = parseUserPolicyOverrides(given);
  if (
    !isIdentifier(publicKey, 64) ||
    !isTextWithin(login, 1, Number.POSITIVE_INFINITY) ||
    !isIntegerWithin(revision, 1) ||
    !isCustomized(overrides)
  ) {
    throw invalidPolicies();
  }
  return { publicKey, login, revision, overrides };
}

function parsePolicies(value: unknown): Policies {
  if (!isRecord(value)) throw invalidPolicies();
  return { media: parseMediaQualitySettings(value.media), files: parseFilePolicy(value.files) };
}

function isFileLimit(value: unknown): value is number {
  return isIntegerWithin(value, 1, MAX_FILE_POLICY_BYTES);
}

function isCustomized({ photo, video, maxFileBytes }: UserPolicyOverrides): boolean {
  return photo !== null || video !== null || maxFileBytes !== null;
}

function isRaisedBy(revision: number, from: { revision: number }, to: { revision: number }): boolean {
  const sum = from.revision + revision;
  return Number.isSafeInteger(sum) && to.revision === sum;
}

function invalidPolicies(): Error {
  return new Error('Неверные персональные настройки пользователя.');
}
