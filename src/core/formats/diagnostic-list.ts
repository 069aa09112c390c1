import { parseJson } from '@/basics/json';
import { isExactRecord, isTextWithin } from '@/basics/record-checks';

/**
 * The entries in the text of a diagnostic list, or nothing when it isn't one. Such a text is ASCII, so its characters are
 * its bytes too. What an entry may hold is the caller's to check.
 */
export function readDiagnosticList(text: unknown, longest: number): unknown[] | undefined {
  if (!isTextWithin(text, 0, longest) || /[^\0-\x7f]/.test(text)) return undefined;
  const value = parseJson(text);
  return isExactRecord(value, ['v', 'entries']) && value.v === 1 && Array.isArray(value.entries)
    ? value.entries
    : undefined;
}
