import { secureArchiveKey } from '@/core/crypto/archive/archive-keys';

/**
 * All that the key-value store keeps of a profile, by what its keys begin with; the public key follows. What is stored newly
 * belongs into one of these lists: a test fails on a name that none of them has. What is no longer stored stays in them, since
 * older backups have it.
 */
const SEALED = [
  'roda.own-profile-photo.v1',
  'roda.blocked.v1',
  'roda.contacts.v1',
  'roda.history.v1',
  'roda.groups.v1',
  'roda.group-history.v1',
  'roda.server-access.v1',
  'roda.auth.v1',
  'roda.calls.v1',
  'roda.pending-invitation.v1',
  'roda.account.v1',
];

/** Some of these are sealed, and some are not. */
const OTHERS = [
  'rivu.support-draft.v1',
  'rivu.together-draft.v1',
  'roda.account-copies.v1',
  'roda.challenge-draft.v1',
  'roda.chat-cleared.v1',
  'roda.chat-wallpaper.v1',
  'roda.composer-draft.v1',
  'roda.contact-code.v1',
  'roda.contact-removal.v1',
  'roda.envelope-celebration.v1',
  'roda.envelope-withdrawals.v1',
  'roda.group-activity.v1',
  'roda.group-together-create.v1',
  'roda.group-wallpaper.v1',
  'roda.invitation-progress.v1',
  'roda.media-removed.v1',
  'roda.personal-withdrawal.v1',
  'roda.photo-point-seen.v1',
  'roda.profile-cover.v1',
  'roda.status-limit.v1',
  'roda.story-removals.v1',
  'roda.story-views.v1',
];

/** Belongs to this device, and means nothing on another one. */
export const DEVICE_RECORDS = [
  // Of the secure engine, whose state never travels: a copy would use its keys twice.
  'roda.secure-activation.v3',
  'roda.secure-group-creation.v3',
  'roda.group-secure-removal.v3',
  'roda.group-lifecycle.v3',
  // Of what is under way here: live locations, notices, uploads, photos being taken, what other apps have shared, the last
  // backup, the end of the account.
  'rivu.shared-here.v1',
  'rivu.taking-photo.v1',
  'roda.badge-deliveries.v1',
  'roda.backup-created.v1',
  'roda.group-video-stage.v1',
  'roda.shared-in.v1',
  'roda.delete-request.v1',
  'roda.temporary-cache-warning.v1',
];

/** What the key of a record of `owner` begins with; nothing when it doesn't travel in copies of the profile. */
export function profileRecordName(key: string, owner: string): string | undefined {
  const at = key.indexOf(`:${owner}`);
  const name = key.slice(0, at);
  const end = key[at + owner.length + 1];
  const isOwn = at > 0 && (end === undefined || end === ':');
  return isOwn && (SEALED.includes(name) || OTHERS.includes(name)) ? name : undefined;
}

export function isSealedRecord(key: string, text: string, owner: string): boolean {
  const name = profileRecordName(key, owner) ?? '';
  return SEALED.includes(name) || secureArchiveKey(key, owner, 'ledger') || text.startsWith('{"nonce":"');
}

export const travellingRecords: readonly string[] = [...SEALED, ...OTHERS];
