/** A JSON object as a parser meets it: nothing is known of its members yet. */
export type UnknownRecord = { readonly [member: string]: unknown };

export function isRecord(value: unknown): value is UnknownRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** True for an object whose own members are all of `required`, any of `optional`, and nothing else. */
export function isExactRecord(
  value: unknown,
  required: readonly string[],
  optional: readonly string[] = [],
): value is UnknownRecord {
  if (!isRecord(value)) return false;
  const keys = Object.keys(value);
  if (keys.length < required.length || keys.length > required.length + optional.length) return false;
  return (
    required.every(key => Object.hasOwn(value, key)) &&
    keys.every(key => required.includes(key) || optional.includes(key))
  );
}

/** Lower-case hex of exactly `length` characters. */
export function isHex(value: unknown, length: number): value is string {
  return typeof value === 'string' && value.length === length && !/[^0-9a-f]/.test(value);
}

/** Hex of `length` characters that names something: an identifier of zeros only is never valid. */
export function isIdentifier(value: unknown, length: number): value is string {
  return isHex(value, length) && /[^0]/.test(value);
}

/** A safe integer from `lowest` to `highest`, both included. */
export function isIntegerWithin(
  value: unknown,
  lowest: number,
  highest: number = Number.MAX_SAFE_INTEGER,
): value is number {
  return Number.isSafeInteger(value) && (value as number) >= lowest && (value as number) <= highest;
}

/** The last moment that `Date` can hold, in milliseconds since 1970. */
export const LATEST_TIME = 8.64e15;

/** Whether `Date` can hold a time that came from outside. One that it can't would stop every screen that shows it. */
export function isTime(value: unknown): value is number {
  return typeof value === 'number' && Math.abs(value) <= LATEST_TIME;
}

/** A text of `shortest` to `longest` UTF-16 code units. For limits in characters as people count them, see `codePointLength`. */
export function isTextWithin(value: unknown, shortest: number, longest: number): value is string {
  return typeof value === 'string' && value.length >= shortest && value.length <= longest;
}

export function isOneOf<Choice>(value: unknown, choices: readonly Choice[]): value is Choice {
  return choices.includes(value as Choice);
}

export function areDistinct(values: readonly unknown[]): boolean {
  return new Set(values).size === values.length;
}

/** The length of a text in code points: an emoji outside the basic plane counts once, not twice. */
export function codePointLength(text: string): number {
  let length = 0;
  for (const _ of text) length++;
  return length;
}
