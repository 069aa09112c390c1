/*
 * Reads what the native module noted of the last receptions and builds a new record of it from
 * checked parts only. Events and status are asked for side by side and then go through the
 * sanitizer, which expects nothing of their shape. It cuts the list to a count, checks event by
 * event, picks the known flags, and at last drops the oldest events until the text fits.
 */
import { isIntegerWithin, isRecord } from '@/basics/record-checks';
import { androidRuntime, type NativeNotificationStatus } from '@/native/android-runtime';
import { receptionStages } from './stages';

/**
 * 48 hours in milliseconds. An older event is dropped, not set to this age.
 */
export const RECEPTION_DIAGNOSTIC_MAX_AGE = 172_800_000;
export const RECEPTION_DIAGNOSTIC_MAX_EVENTS = 192;
/** Characters of the record as it stands in the report. They are all ASCII, so its bytes too. */
export const RECEPTION_DIAGNOSTIC_MAX_BYTES = 16_384;

/**
 * The upper bound of sentAgeMs, 24 hours in milliseconds.
 */
const LONGEST_DELIVERY = 86_400_000;

const STATUS = [
  'permission',
  'fullScreen',
  'callsVisible',
  'batteryUnrestricted',
  'backgroundRestricted',
  'appForeground',
] as const satisfies (keyof NativeNotificationStatus)[];

type Push = { originalPriority: number; effectivePriority: number; sentAgeMs: number; idle: boolean };
type ReceptionEvent = { ageMs: number; stage: string } & Partial<Push>;

/** How the phone received calls and messages of late, the oldest first, and what it allows now. */
export type ReceptionDiagnostics = {
  version: 1;
  events: ReceptionEvent[];
  current?: Partial<Record<(typeof STATUS)[number], boolean>>;
};

/** Nothing when the phone has nothing to tell. */
export async function readReceptionDiagnostics(): Promise<ReceptionDiagnostics | undefined> {
  const runtime = androidRuntime();
  // Settled one by one, so that a failing status doesn't cost the events, nor the other way round.
  // A module without receptionDiagnostics gives undefined, which later counts as no events.
  const [events, status] = await Promise.allSettled([runtime.receptionDiagnostics?.(), runtime.notificationStatus()]);
  return sanitizeReceptionDiagnostics(settledValue(events), settledValue(status));
}

export async function clearReceptionDiagnostics(): Promise<void> {
  await androidRuntime().clearReceptionDiagnostics?.();
}

/** Takes over what is known to tell nothing about people, and drops all else. */
export function sanitizeReceptionDiagnostics(native: unknown, status: unknown): ReceptionDiagnostics | undefined {
  const record: ReceptionDiagnostics = { version: 1, events: [] };
  if (isRecord(native) && native.version === 1 && Array.isArray(native.events)) {
    const latest = native.events.slice(-RECEPTION_DIAGNOSTIC_MAX_EVENTS);
    record.events = latest.map(parseEvent).filter(event => event !== undefined);
  }
  if (isRecord(status)) {
    // Tests the type and not the value, because a false tells as much as a true.
    const known = STATUS.filter(name => typeof status[name] === 'boolean').map(name => [name, status[name]]);
    if (known.length) record.current = Object.fromEntries(known);
  }
  if (!record.events.length && !record.current) return undefined;
  // The oldest stand at the front and go first, and the text is measured anew after each. The
  // flags stay.
  while (record.events.length && JSON.stringify(record, undefined, 2).length > RECEPTION_DIAGNOSTIC_MAX_BYTES) {
    record.events.shift();
  }
  return record;
}

function parseEvent(event: unknown): ReceptionEvent | undefined {
  if (!isRecord(event) || !receptionStages.has(event.stage)) return undefined;
  if (!isIntegerWithin(event.ageMs, 0, RECEPTION_DIAGNOSTIC_MAX_AGE)) return undefined;
  const { ageMs } = event;
  // The set holds nothing but strings, so a stage found in it is one.
  const stage = event.stage as string;
  // Other stages keep just these two members, even if push values came with them.
  if (stage !== 'push-received') return { ageMs, stage };
  const { originalPriority, effectivePriority, sentAgeMs, idle } = event;
  // One bad member drops the whole push. For sentAgeMs -1 still passes, -2 doesn't.
  if (
    !isIntegerWithin(originalPriority, 0, 2) ||
    !isIntegerWithin(effectivePriority, 0, 2) ||
    !isIntegerWithin(sentAgeMs, -1, LONGEST_DELIVERY) ||
    typeof idle !== 'boolean'
  ) {
    return undefined;
  }
  return { ageMs, stage, originalPriority, effectivePriority, sentAgeMs, idle };
}

function settledValue(result: PromiseSettledResult<unknown>): unknown {
  return result.status === 'fulfilled' ? result.value : undefined;
}
