import { followSignals, raceAbort } from '@/basics/abort';
import { parseJson } from '@/basics/json';
import { isOutage } from '@/basics/outage';
import { leaseProfile, type ProfileLease } from '@/core/crypto/profile/profile-lease';
import { accessClient, loadAccess } from '@/net/api/access/access-client';
import { serverOrigin } from '@/net/api/access/server-access';
import { isSignedOut, requireSignedIn } from '@/net/api/access/session';
import { ServerRequestError } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import { type MediaQualitySettings, parseMediaQualitySettings } from '@/net/api/records/media-quality';
import { keyValueStore } from '@/platform/key-value-store';

/** What is known of one profile at one server. */
type Entry = {
  settings?: MediaQualitySettings | undefined;
  /** When the server said last that they hold. */
  confirmedAt: number;
  attemptedAt: number;
  flight?: Promise<MediaQualitySettings> | undefined;
};

const ABORTED = 'Aborted';
const INVALID = 'Неверные настройки качества фото и видео.';
const USABLE_MS = 300_000;
const FRESH_MS = 30_000;
const PAUSE_MS = 30_000;
/** What a server said last to this device, also in an earlier run. */
const LAST_KNOWN = 'rivu.media-quality.v1';

/** By the signal of a session: what was learned in it goes with it. */
const sessions = new WeakMap<AbortSignal, Map<string, Entry>>();

/**
 * The quality in which the server wants photos and videos of the signed-in profile. There is no default: what it said last
 * serves for some minutes, and for as long as it can't be reached. An abort ends the caller's wait, not that of others.
 */
export async function fetchMediaQualitySettings(signal?: AbortSignal): Promise<MediaQualitySettings> {
  requireSignedIn();
  const profile = leaseProfile();
  const { controller, close } = followSignals(signal, profile.signal);
  try {
    return { ...(await raceAbort(currentSettings(profile), controller.signal, ABORTED)) };
  } finally {
    close();
  }
}

/** Asks ahead of time, so that the first photo needn't wait. It never fails. */
export function warmMediaQualitySettings(owner: string, client: ServerClient): void {
  if (isSignedOut()) return;
  const profile = leaseProfile();
  const entry = entryOf(profile, owner, client.origin);
  refreshBehind(entry, profile, () => client.getMediaPolicy(profile.signal));
}

async function currentSettings(profile: ProfileLease): Promise<MediaQualitySettings> {
  const { publicKey } = await profile.identity();
  const access = await profile.wait(loadAccess());
  if (!access) throw new Error('Войдите в аккаунт на этом сервере.');
  const entry = entryOf(profile, publicKey, serverOrigin(access.url));
  const ask = async () => {
    const client = await accessClient(access.url, 'vps-relay');
    try {
      return await client.getMediaPolicy(profile.signal);
    } finally {
      client.close();
    }
  };
  const { settings } = entry;
  if (!settings || ageOf(entry) >= USABLE_MS) return refresh(entry, profile, ask).catch(lastKnown);
  refreshBehind(entry, profile, ask);
  return settings;
}

/** For whoever is cut off from the server: what they have just picked or taken needn't wait for it. */
async function lastKnown(failure: unknown): Promise<MediaQualitySettings> {
  const stored = isOutage(failure) && parseJson(await keyValueStore.getItem(LAST_KNOWN));
  if (!stored) throw failure;
  return parseMediaQualitySettings(stored);
}

function entryOf({ signal }: ProfileLease, owner: string, origin: string): Entry {
  const entries = sessions.get(signal) ?? new Map<string, Entry>();
  sessions.set(signal, entries);
  const key = `${owner}:${origin}`;
  const entry = entries.get(key) ?? { confirmedAt: 0, attemptedAt: 0 };
  entries.set(key, entry);
  return entry;
}

const ageOf = ({ confirmedAt }: Entry) => Math.max(0, Date.now() - confirmedAt);

type Ask = () => Promise<MediaQualitySettings>;

/** For an entry that still serves: nobody waits for the answer. */
function refreshBehind(entry: Entry, profile: ProfileLease, ask: Ask): void {
  const isFresh = entry.settings !== undefined && ageOf(entry) < FRESH_MS;
  if (isFresh || entry.flight || Date.now() - entry.attemptedAt < PAUSE_MS) return;
  refresh(entry, profile, ask).catch(() => {});
}

/** One request for all who need it. */
function refresh(entry: Entry, profile: ProfileLease, ask: Ask): Promise<MediaQualitySettings> {
  entry.flight ??= learn(entry, profile, ask).finally(() => {
    entry.attemptedAt = Date.now();
    entry.flight = undefined;
  });
  return entry.flight;
}

async function learn(entry: Entry, profile: ProfileLease, ask: Ask): Promise<MediaQualitySettings> {
  let answer: MediaQualitySettings;
  try {
    answer = await profile.wait(ask());
  } catch (error) {
    if (isRefusal(error)) entry.settings = undefined;
    throw error;
  }
  const { settings = answer } = entry;
  // A server that was set back must not bring back what an administrator has changed since.
  if (settings.revision > answer.revision) {
    if (ageOf(entry) >= USABLE_MS) throw new Error(INVALID);
    return settings;
  }
  if (entry.settings?.revision !== answer.revision) {
    entry.settings = answer;
    keyValueStore.setItem(LAST_KNOWN, JSON.stringify(answer)).catch(() => {});
  }
  entry.confirmedAt = Date.now();
  return entry.settings;
}

/** The server has no settings for this profile any more, or none that make sense. */
function isRefusal(error: unknown): boolean {
  if (error instanceof ServerRequestError) return error.status === 401 || error.status === 403;
  return error instanceof Error && error.message === INVALID;
}
