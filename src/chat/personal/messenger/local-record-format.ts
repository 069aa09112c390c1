import { isHex, isIntegerWithin, isOneOf, isRecord, isTextWithin, type UnknownRecord } from '@/basics/record-checks';
import type { CallLogEntry } from '@/calls/state/call-log-entry';

/** The unread messages that the home screen last showed for a contact, in the pairing that they came in. */
export type HomeMessageAlert = { readonly text: number; readonly voice: number; readonly epoch?: string | undefined };

/** Times by a contact's key, or by another id. */
export type Times = Map<string, number>;

/** What the messenger knows of itself at the next start. Its members are fields of the hub or of its parts. */
export type LocalRecord = {
  logs: readonly CallLogEntry[];
  reads: Times;
  dismissedCallFailures: Times;
  homeAlertsSeenAt: number;
  homeCallAlertsSeenAt: number;
  homePeerSeenAt: Times;
  homeVoiceSeenAt: Times;
  homeMessageAlerts: Map<string, HomeMessageAlert>;
  matchNoticeSeen: Times;
  matchHomeSeen: Times;
  goneContacts: Map<string, string>;
};

export const MOST_CALLS = 100;
const LONGEST_NAME = 200;

/** Members and entries that make no sense are left out: the rest still counts. */
export function parseLocalRecord(value: unknown): LocalRecord {
  const record = isRecord(value) ? value : {};
  return {
    logs: Array.isArray(record.logs) ? record.logs.filter(isCall).slice(0, MOST_CALLS).map(parseCall) : [],
    reads: parseMap(record.reads, 64, parseTime),
    dismissedCallFailures: parseMap(record.dismissedCallFailures, 64, parseTime),
    homeAlertsSeenAt: parseTime(record.homeAlertsSeenAt) ?? 0,
    homeCallAlertsSeenAt: parseTime(record.homeCallAlertsSeenAt) ?? 0,
    homePeerSeenAt: parseMap(record.homePeerSeenAt, 64, parseTime),
    homeVoiceSeenAt: parseMap(record.homeVoiceSeenAt, 64, parseTime),
    homeMessageAlerts: parseMap(record.homeMessageAlerts, 64, parseAlert),
    matchNoticeSeen: parseMap(record.matchNoticeSeen, 32, parseTime),
    matchHomeSeen: parseMap(record.matchHomeSeen, 32, parseTime),
    // An earlier version stored a list of the names.
    goneContacts: new Map(
      Object.entries(record.goneContacts ?? {}).filter(([, name]) => isTextWithin(name, 1, LONGEST_NAME)),
    ),
  };
}

/** The record as it is stored, without the calls and marks of contacts for whom `isKept` says no. */
export function storedLocalRecord(record: LocalRecord, isKept: (peer: string) => boolean): object {
  const kept = <Value>(map: ReadonlyMap<string, Value>) =>
    Object.fromEntries([...map].filter(([peer]) => isKept(peer)));
  return {
    logs: record.logs.filter(({ peer }) => isKept(peer)),
    reads: kept(record.reads),
    dismissedCallFailures: kept(record.dismissedCallFailures),
    homeAlertsSeenAt: record.homeAlertsSeenAt,
    homeCallAlertsSeenAt: record.homeCallAlertsSeenAt,
    homePeerSeenAt: kept(record.homePeerSeenAt),
    homeVoiceSeenAt: kept(record.homeVoiceSeenAt),
    homeMessageAlerts: kept(record.homeMessageAlerts),
    matchNoticeSeen: Object.fromEntries(record.matchNoticeSeen),
    matchHomeSeen: Object.fromEntries(record.matchHomeSeen),
    ...(record.goneContacts.size > 0 && { goneContacts: Object.fromEntries(record.goneContacts) }),
  };
}

function parseMap<Value>(
  value: unknown,
  keyLength: number,
  parse: (entry: unknown) => Value | undefined,
): Map<string, Value> {
  const entries = new Map<string, Value>();
  if (!isRecord(value)) return entries;
  for (const [key, entry] of Object.entries(value)) {
    const parsed = parse(entry);
    if (isHex(key, keyLength) && parsed !== undefined) entries.set(key, parsed);
  }
  return entries;
}

function parseTime(value: unknown): number | undefined {
  return Number.isFinite(value) && (value as number) >= 0 ? (value as number) : undefined;
}

function parseAlert(value: unknown): HomeMessageAlert | undefined {
  if (!isRecord(value)) return undefined;
  const { text, voice, epoch } = value;
  if (!isIntegerWithin(text, 0) || !isIntegerWithin(voice, 0)) return undefined;
  if (epoch === undefined) return { text, voice };
  return isHex(epoch, 32) ? { text, voice, epoch } : undefined;
}

function isCall(value: unknown): value is UnknownRecord {
  return (
    isRecord(value) && typeof value.id === 'string' && isHex(value.peer, 64) && parseTime(value.time) !== undefined
  );
}

function parseCall(call: UnknownRecord): CallLogEntry {
  return {
    id: call.id as string,
    peer: call.peer as string,
    name: typeof call.name === 'string' ? call.name : '',
    time: call.time as number,
    incoming: call.incoming === true,
    video: call.video === true,
    reason: typeof call.reason === 'string' ? call.reason : '',
    duration: parseTime(call.duration) ?? 0,
    ...(isOneOf(call.untold, ['ended', 'missed'] as const) && { untold: call.untold }),
  };
}
