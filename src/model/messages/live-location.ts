import { isHex, isIntegerWithin, isRecord } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { within } from '@/basics/within';

const SHORTEST_MS = 60_000;
export const MAX_LOCATION_DURATION_MS = 8 * 60 * 60_000;
/** How far a time may lie ahead of the own clock, and a point before the start. */
export const LOCATION_CLOCK_TOLERANCE_MS = 5 * 60_000;
/** How long an ended location stays visible. */
export const LOCATION_HIDE_DELAY_MS = 10 * 60_000;

// Every parser takes `now` to refuse times ahead of the clock. What is read back from a history was checked when it came:
// it is parsed with `Infinity`, or a phone whose clock went back can't read its own messages.

// untranslated: it travels, and both sides know it by its letters
/** Stands for no text with a live location. */
export const LOCATION_TEXT = '📍 Геопозиция';

/** What somebody has written with a place, from the text of its message. */
export const locationWords = (text: string) => (text.trim() === LOCATION_TEXT ? '' : text);

/** `accuracy` in metres, `updatedAt` the time of the fix. */
export type GeoPoint = { latitude: number; longitude: number; accuracy: number; updatedAt: number };

/** `sequence` grows with every update and stop of the sender. */
export type SharedLocation = GeoPoint & {
  startedAt: number;
  expiresAt: number;
  sequence: number;
  stoppedAt?: number;
};

/** Names the location that it stops by its start and expiry. */
export type LocationStop = { startedAt: number; expiresAt: number; stoppedAt: number; sequence: number };

export type LocationChange =
  | { location: SharedLocation; stop?: undefined }
  | { stop: LocationStop; location?: undefined };

/** A change as it travels to the peer. */
export type LocationUpdate = { messageId: string } & LocationChange;

/** A change of an own location that waits to be sent under the packet id `id`. */
export type PendingLocationChange = { id: string; time: number } & LocationChange;

function invalid(): Error {
  return new Error('Неверные геоданные.');
}

function isTimestamp(value: unknown, latest?: number): value is number {
  return isIntegerWithin(value, 1, latest);
}

function isWithin(value: unknown, lowest: number, highest: number): value is number {
  return typeof value === 'number' && value >= lowest && value <= highest;
}

export function parseGeoPoint(value: unknown, now = sharedTime()): GeoPoint {
  if (
    !isRecord(value) ||
    !isWithin(value.latitude, -90, 90) ||
    !isWithin(value.longitude, -180, 180) ||
    !isWithin(value.accuracy, 0, 20_000_000) ||
    !isTimestamp(value.updatedAt, now + LOCATION_CLOCK_TOLERANCE_MS)
  ) {
    throw invalid();
  }
  const { latitude, longitude, accuracy, updatedAt } = value;
  return { latitude, longitude, accuracy, updatedAt };
}

/** Start and expiry that belong together, as a location and its stop both carry them. */
function parseSpan(value: { readonly [member: string]: unknown }, now: number) {
  const { startedAt, expiresAt, sequence } = value;
  if (
    !isTimestamp(startedAt, now + LOCATION_CLOCK_TOLERANCE_MS) ||
    !isTimestamp(expiresAt, startedAt + MAX_LOCATION_DURATION_MS) ||
    expiresAt <= startedAt ||
    !isIntegerWithin(sequence, 0)
  ) {
    throw invalid();
  }
  return { startedAt, expiresAt, sequence };
}

function parseStoppedAt(value: unknown, span: { startedAt: number; expiresAt: number }, now: number): number {
  if (!isTimestamp(value, now + LOCATION_CLOCK_TOLERANCE_MS) || value < span.startedAt || value > span.expiresAt) {
    throw invalid();
  }
  return value;
}

export function parseSharedLocation(value: unknown, now = sharedTime()): SharedLocation {
  if (!isRecord(value)) throw invalid();
  const point = parseGeoPoint(value, now);
  const span = parseSpan(value, now);
  if (point.updatedAt < span.startedAt - LOCATION_CLOCK_TOLERANCE_MS || point.updatedAt > span.expiresAt) {
    throw invalid();
  }
  const location: SharedLocation = { ...point, ...span };
  if (value.stoppedAt !== undefined) location.stoppedAt = parseStoppedAt(value.stoppedAt, span, now);
  return location;
}

function parseLocationStop(value: unknown, now: number): LocationStop {
  if (!isRecord(value)) throw invalid();
  const { startedAt, expiresAt, sequence } = parseSpan(value, now);
  const stoppedAt = parseStoppedAt(value.stoppedAt, { startedAt, expiresAt }, now);
  return { startedAt, expiresAt, stoppedAt, sequence };
}

function parseLocationChange(value: { readonly [member: string]: unknown }, now: number): LocationChange {
  if ((value.location === undefined) === (value.stop === undefined)) throw invalid();
  return value.location !== undefined
    ? { location: parseSharedLocation(value.location, now) }
    : { stop: parseLocationStop(value.stop, now) };
}

export function parseLocationUpdate(value: unknown, now = sharedTime()): LocationUpdate {
  if (!isRecord(value) || !isHex(value.messageId, 32)) throw invalid();
  return { messageId: value.messageId, ...parseLocationChange(value, now) };
}

export function parsePendingLocation(value: unknown, now = sharedTime()): PendingLocationChange {
  if (!isRecord(value) || !isHex(value.id, 32) || !isTimestamp(value.time, now + LOCATION_CLOCK_TOLERANCE_MS)) {
    throw invalid();
  }
  return { id: value.id, time: value.time, ...parseLocationChange(value, now) };
}

/** Starts a location that runs for one minute to eight hours. */
export function createSharedLocation(point: GeoPoint, durationMs: number, startedAt = sharedTime()): SharedLocation {
  if (!isIntegerWithin(durationMs, SHORTEST_MS, MAX_LOCATION_DURATION_MS)) throw invalid();
  return parseSharedLocation(
    { ...parseGeoPoint(point, startedAt), startedAt, expiresAt: startedAt + durationMs, sequence: 0 },
    startedAt,
  );
}

export function locationActive(location: SharedLocation | undefined, now = sharedTime()): boolean {
  return location !== undefined && location.stoppedAt === undefined && location.expiresAt > now;
}

/** Whether a message is still shown as far as its location goes. Only the open chat keeps stopped ones for a while. */
export function locationVisible(
  location: SharedLocation | undefined,
  now = sharedTime(),
  keepStopped = false,
): boolean {
  if (!location) return true;
  if (location.stoppedAt === undefined) return now < location.expiresAt + LOCATION_HIDE_DELAY_MS;
  return keepStopped && now < location.stoppedAt + LOCATION_HIDE_DELAY_MS;
}

export function locationStop(location: SharedLocation, now = sharedTime()): LocationStop {
  const { startedAt, expiresAt, sequence } = location;
  return {
    startedAt,
    expiresAt,
    stoppedAt: within(now, startedAt, expiresAt),
    sequence: sequence + 1,
  };
}

/** Gives back `current` itself when the update is older, belongs to another location or comes after the end. */
export function applyLocationUpdate(current: SharedLocation, incoming: unknown, now = sharedTime()): SharedLocation {
  const next = parseSharedLocation(incoming, now);
  if (next.stoppedAt !== undefined) return stopLocation(current, { ...next, stoppedAt: next.stoppedAt });
  const follows =
    next.startedAt === current.startedAt &&
    next.expiresAt === current.expiresAt &&
    locationActive(current, now) &&
    next.sequence > current.sequence &&
    next.updatedAt >= current.updatedAt;
  return follows ? next : current;
}

/** Like an update; a stop counts even after the location expired. */
export function applyLocationChange(
  current: SharedLocation,
  change: LocationChange,
  now = sharedTime(),
): SharedLocation {
  return change.location !== undefined
    ? applyLocationUpdate(current, change.location, now)
    : stopLocation(current, parseLocationStop(change.stop, now));
}

function stopLocation(current: SharedLocation, stop: LocationStop): SharedLocation {
  if (current.stoppedAt !== undefined || stop.startedAt !== current.startedAt || stop.expiresAt !== current.expiresAt) {
    return current;
  }
  return { ...current, sequence: Math.max(current.sequence, stop.sequence), stoppedAt: stop.stoppedAt };
}
