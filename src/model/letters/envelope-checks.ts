/*
 * Guards that narrow unknown record fields to a type; isOptional wraps another guard, so a missing
 * field passes while null is still put to that guard.
 */
import { isIntegerWithin, LATEST_TIME } from '@/basics/record-checks';

/** Milliseconds since the epoch. */
export function isEpochTime(value: unknown): value is number {
  return isIntegerWithin(value, 1, LATEST_TIME);
}

export function isBoolean(value: unknown): value is boolean {
  return typeof value === 'boolean';
}

export function isOptional<Value>(value: unknown, is: (value: unknown) => value is Value): value is Value | undefined {
  return value === undefined || is(value);
}
