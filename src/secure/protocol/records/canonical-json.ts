import type { UnknownRecord } from '@/basics/record-checks';

/**
 * The one JSON text of a value (RFC 8785): members sorted by code units, no white space. What the secure protocol hashes,
 * measures or compares passes here. Fails for anything that JSON can't carry whole, instead of leaving it out.
 */
export function secureCanonical(value: unknown): string {
  if (value === null || typeof value === 'string' || typeof value === 'boolean' || Number.isFinite(value)) {
    return JSON.stringify(value);
  }
  // `Array.from` also visits holes, which then fail.
  if (Array.isArray(value)) return `[${Array.from(value, item => secureCanonical(item)).join(',')}]`;
  if (!isPlainRecord(value)) throw new Error('INVALID_SECURE_JSON');
  const members = Object.keys(value)
    .sort()
    .map(name => `${JSON.stringify(name)}:${secureCanonical(value[name])}`);
  return `{${members.join(',')}}`;
}

function isPlainRecord(value: unknown): value is UnknownRecord {
  if (typeof value !== 'object' || value === null) return false;
  const prototype = Object.getPrototypeOf(value);
  return prototype === null || Object.getPrototypeOf(prototype) === null;
}
