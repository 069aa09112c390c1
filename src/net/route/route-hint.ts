/*
 * Keeps one small record of the address that answered last and decides whether a stored one may
 * still be used. Reading gives the raw text, which `parseHint` must check before anyone relies on
 * it; writing checks the record itself.
 */
import { parseJson } from '@/basics/json';
import { isExactRecord, isIntegerWithin, isOneOf, isTextWithin } from '@/basics/record-checks';
import { createSerialQueue } from '@/basics/serial-queue';
import { keyValueStore } from '@/platform/key-value-store';
import { RIVU_LOGICAL_ORIGINS } from '../deployment';

/** Which address of the server answered last: after a start it is probed without delay. */
export type ServerRouteHint = { v: 1; origin: string; savedAt: number };

export type ServerRouteHintStore = {
  read(): Promise<string | null>;
  write(hint: ServerRouteHint | null): Promise<void>;
};

/**
 * Six hours. A hint is refused at exactly this age, and so is one saved later than `now`, as after
 * the clock was set back.
 */
export const ROUTE_HINT_TTL_MS = 21_600_000;
const KEY = 'rivu.transport-route-hint.v1';
const LONGEST_TEXT = 192;

export function parseHint(text: unknown, now: number): ServerRouteHint | undefined {
  if (!isTextWithin(text, 1, LONGEST_TEXT) || !isIntegerWithin(now, 0)) return undefined;
  const hint = parseJson(text);
  if (!isHint(hint) || hint.savedAt > now || now - hint.savedAt >= ROUTE_HINT_TTL_MS) return undefined;
  return { v: 1, origin: hint.origin, savedAt: hint.savedAt };
}

/**
 * Callers don't wait for their writes, so a removal and a later save share one queue to keep their
 * order.
 */
const writes = createSerialQueue();

export const serverRouteHintStore: ServerRouteHintStore = {
  read: () => keyValueStore.getItem(KEY),
  write: hint =>
    writes.run(KEY, async () => {
      // Null removes the record, while a hint that fails the check leaves the stored one as it is.
      if (hint === null) await keyValueStore.removeItem(KEY);
      else if (isHint(hint)) {
        await keyValueStore.setItem(KEY, JSON.stringify({ v: 1, origin: hint.origin, savedAt: hint.savedAt }));
      }
    }),
};

/**
 * An additional key is enough to refuse the record, and so is an origin that isn't among the known
 * ones.
 */
function isHint(value: unknown): value is ServerRouteHint {
  return (
    isExactRecord(value, ['v', 'origin', 'savedAt']) &&
    value.v === 1 &&
    isOneOf(value.origin, RIVU_LOGICAL_ORIGINS) &&
    isIntegerWithin(value.savedAt, 0)
  );
}
