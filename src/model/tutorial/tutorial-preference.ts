import { parseJsonRecord } from '@/basics/json';
import { isIntegerWithin, isRecord, type UnknownRecord } from '@/basics/record-checks';
import { within } from '@/basics/within';

/** Every hint that a record may count. Some have no card of their own any more. */
export const tutorialIds = [
  'invite',
  'story',
  'favorites',
  'contact',
  'home-together',
  'history',
  'missed',
  'create-group',
  'group',
  'themes',
  'profile',
  'security',
  'sound',
  'match',
  'support',
  'joint',
  'create-envelope',
  'ideas',
  'reel',
  'chat-actions',
  'left',
  'right',
  'hold',
  'call',
  'together',
] as const;
export type TutorialHintId = (typeof tutorialIds)[number];

/** What the device remembers of the hints, whoever is signed in. */
export type TutorialPreference = {
  /** Sessions begun, up to `MOST_LAUNCHES`. */
  launches: number;
  /** Whether the next session shows hints. */
  enabled: boolean;
  /** Somebody asked in the settings to see them again. */
  manual: boolean;
  /** How often each hint was shown. */
  counts?: { [id in TutorialHintId]?: number };
  cycle?: number;
  version?: 2;
  /** Sessions that the wish from the settings still covers. */
  replayRemaining?: number;
};

const MOST_LAUNCHES = 3;
const LAUNCHES_WITH_HINTS = 2;
export const MOST_SHOWINGS = 2;
const REPLAYS = 2;

export function validTutorialHint(id: unknown): id is TutorialHintId {
  return tutorialIds.some(known => known === id);
}

/** Reads what is stored; whatever is no such record counts as a fresh installation. */
export function tutorialPreference(text: string | null): TutorialPreference {
  const stored = parseJsonRecord(text);
  if (!stored || !Number.isFinite(stored.launches)) return { launches: 0, enabled: true, manual: false };
  const { cycle, version, manual } = stored;
  const counts = readCounts(stored.counts);
  return {
    launches: within(Math.floor(stored.launches as number), 0, MOST_LAUNCHES),
    enabled: stored.enabled !== false,
    manual: manual === true,
    ...(counts && { counts }),
    ...(isIntegerWithin(cycle, 0) && { cycle }),
    ...(version === 2 && { version }),
    ...(manual === true && { replayRemaining: readReplays(stored) }),
  };
}

function readCounts(stored: unknown): TutorialPreference['counts'] {
  if (!isRecord(stored)) return undefined;
  return Object.fromEntries(
    Object.entries(stored).filter(([id, count]) => validTutorialHint(id) && isIntegerWithin(count, 0, MOST_SHOWINGS)),
  );
}

function readReplays({ version, replayRemaining }: UnknownRecord): number {
  if (version !== 2) return REPLAYS;
  return Number.isInteger(replayRemaining) ? within(replayRemaining as number, 0, REPLAYS) : 0;
}

export function nextTutorialLaunch(record: TutorialPreference): TutorialPreference {
  return { ...record, launches: Math.min(MOST_LAUNCHES, record.launches + 1) };
}

export function tutorialEnabled({ enabled, manual, launches }: TutorialPreference): boolean {
  return enabled && (manual || launches <= LAUNCHES_WITH_HINTS);
}

/** Numbers that only grow, also when the clock was set back and from one process to the next. */
export function nextTutorialCycle(previous: unknown, now: unknown): number {
  const usable = (value: unknown) => (isIntegerWithin(value, 0, Number.MAX_SAFE_INTEGER - 1) ? value : 0);
  return Math.max(usable(now), usable(previous) + 1);
}

export type TutorialOpening = { preference: TutorialPreference; show: boolean; replay: boolean };

/** Begins a session: the first two show hints, and so do two after a wish from the settings. */
export function startTutorialOpening(record: TutorialPreference, now: number): TutorialOpening {
  const next: TutorialPreference = {
    ...nextTutorialLaunch(record),
    manual: false,
    version: 2,
    cycle: nextTutorialCycle(record.cycle, now),
    replayRemaining: 0,
  };
  if (!record.enabled) return { preference: next, show: false, replay: false };
  if (!record.manual) {
    const enabled = tutorialEnabled(next);
    return { preference: { ...next, enabled }, show: enabled, replay: false };
  }
  const remaining = record.replayRemaining ?? REPLAYS;
  const left = Math.max(0, remaining - 1);
  const show = remaining > 0;
  return { preference: { ...next, enabled: left > 0, manual: left > 0, replayRemaining: left }, show, replay: show };
}

/** The record after the switch was used. In a session that runs, the hints that show at once are one of the two. */
export function switchedTutorial(
  record: TutorialPreference,
  enabled: boolean,
  cycle: number,
  isInSession: boolean,
): TutorialPreference {
  return {
    ...record,
    version: 2,
    enabled,
    manual: enabled,
    counts: {},
    cycle: nextTutorialCycle(record.cycle, cycle),
    replayRemaining: enabled ? REPLAYS - (isInSession ? 1 : 0) : 0,
  };
}
