import { isHex, isRecord } from '@/basics/record-checks';
import { t } from '@/core/i18n/language';
import { isLocalHistoryKey, readLocalHistory } from '@/core/storage/history/history-envelope';
import type { Identity } from '../identity';
import { decryptLocal } from '../local-sealing';
import type { ProfileState } from './profile-state';
import { namesOwner } from './session-records';
import { serverAccessKey } from './stored-keys';

type Reason = 'server-origin' | 'active-session' | 'draft-data';

/** The areas of a profile's data, in the order in which the code of a refusal names them. */
const AREA_LETTERS: ReadonlyMap<string, string> = new Map([
  ['other', 'X'],
  ['roda.account.v1', 'U'],
  ['roda.auth.v1', 'A'],
  ['roda.blocked.v1', 'B'],
  ['roda.calls.v1', 'D'],
  ['roda.contact-code.v1', 'I'],
  ['roda.contacts.v1', 'C'],
  ['roda.groups.v1', 'G'],
  ['roda.history.v1', 'H'],
  ['roda.invitation-progress.v1', 'P'],
  ['roda.server-access.v1', 'S'],
  ['roda.social-letters.v1', 'L'],
  ['roda.status-limit.v1', 'T'],
  ['roda.story-removals.v1', 'R'],
  ['roda.story-views.v1', 'V'],
]);

const isEmptyList = (value: unknown) => Array.isArray(value) && value.length === 0;
const isEmptyRecord = (value: unknown) => isRecord(value) && Object.keys(value).length === 0;

/** What the app stores by itself before anyone did anything. All other data is someone's. */
const EMPTY_VALUES: ReadonlyMap<string, (value: unknown) => boolean> = new Map([
  ['roda.contact-code.v1', value => isHex(value, 32)],
  ['roda.calls.v1', emptyCallJournal],
  ['roda.contacts.v1', isEmptyList],
  ['roda.blocked.v1', isEmptyList],
  ['roda.invitation-progress.v1', isEmptyList],
  ['roda.social-letters.v1', isEmptyList],
  ['roda.story-views.v1', isEmptyList],
  ['roda.story-removals.v1', isEmptyList],
  ['roda.status-limit.v1', isEmptyList],
]);

/** Refuses a sign-in to another server than that of the active profile. */
export function refuseOtherServer(): never {
  warn({ reason: 'server-origin' });
  throw otherProfile('N1');
}

/**
 * Refuses a new profile while the device's current one is signed in or holds anything that a person made. Otherwise tells
 * whether the current identity has left any entries: it is archived then.
 */
export async function refuseOtherProfile(state: ProfileState, current: Identity): Promise<{ archive: boolean }> {
  const { disk, media } = state.device;
  const stored = [...(await disk.getAllKeys()), ...((await media?.keys()) ?? [])];
  const keys = stored.filter(key => namesOwner(key, current.publicKey));
  const categories: { [area: string]: number } = {};
  for (const key of keys) {
    const area = areaOf(key);
    categories[area] = (categories[area] ?? 0) + 1;
  }
  const active = state.session?.state === 'active';
  if (active || !(await allEmpty(state, keys, current))) {
    warn({ reason: active ? 'active-session' : 'draft-data', categories });
    const letters = [...AREA_LETTERS].map(([area, letter]) => (categories[area] ? letter : '')).join('');
    throw otherProfile(`${active ? 'N2' : 'N3'}-${letters}`);
  }
  return { archive: keys.length > 0 };
}

/** `code` lets support tell from a picture of the screen what stood in the way. */
function otherProfile(code: string): Error {
  return new Error(t('На устройстве уже есть другой профиль. Данные не заменены. [{0}]', [code]));
}

async function allEmpty(state: ProfileState, keys: string[], identity: Identity): Promise<boolean> {
  for (const key of keys) if (!(await isEmpty(state, key, identity))) return false;
  return true;
}

async function isEmpty(state: ProfileState, key: string, identity: Identity): Promise<boolean> {
  const { publicKey } = identity;
  if (key.startsWith(`roda.auth.v1:${publicKey}:`) || key === serverAccessKey(publicKey)) return true;
  const area = areaOf(key);
  const isEmptyValue = EMPTY_VALUES.get(area);
  if (!isEmptyValue || key !== `${area}:${publicKey}`) return false;
  try {
    const text = await state.device.disk.getItem(key);
    if (text === null) return false;
    return isEmptyValue(
      isLocalHistoryKey(key, publicKey) ? readLocalHistory(key, text, identity) : decryptLocal(text, identity),
    );
  } catch {
    // What can't be read may be anything, so it counts as someone's data.
    return false;
  }
}

/** A record of calls in which nothing was called, missed or dismissed: only the times at which the screen was looked at. */
export function emptyCallJournal(value: unknown): boolean {
  if (!isRecord(value) || !isEmptyList(value.logs)) return false;
  return Object.entries(value).every(([member, held]) => {
    switch (member) {
      case 'logs':
        return true;
      case 'reads':
      case 'dismissedCallFailures':
      case 'homePeerSeenAt':
      case 'homeVoiceSeenAt':
      case 'homeMessageAlerts':
      case 'matchNoticeSeen':
      case 'matchHomeSeen':
        return isEmptyRecord(held);
      case 'homeAlertsSeenAt':
      case 'homeCallAlertsSeenAt':
        return Number.isFinite(held) && (held as number) >= 0;
      default:
        return false;
    }
  });
}

function areaOf(key: string): string {
  const first = key.slice(0, key.indexOf(':'));
  return AREA_LETTERS.has(first) ? first : 'other';
}

/** Says which kinds of data stood in the way and how many, never whose or what. */
function warn(details: { reason: Reason; categories?: { [area: string]: number } }): void {
  console.warn('RIVU_PROFILE_GUARD', JSON.stringify(details));
}
