import { isRecord, type UnknownRecord } from './record-checks';

/** Whether two values are the same, or plain records whose members are. */
export function hasSameMembers(one: unknown, other: unknown): boolean {
  if (Object.is(one, other)) return true;
  if (!isPlainRecord(one) || !isPlainRecord(other)) return false;
  const names = Object.keys(one);
  return (
    names.length === Object.keys(other).length &&
    names.every(name => Object.hasOwn(other, name) && Object.is(one[name], other[name]))
  );
}

function isPlainRecord(value: unknown): value is UnknownRecord {
  return isRecord(value) && Object.getPrototypeOf(value) === Object.prototype;
}
