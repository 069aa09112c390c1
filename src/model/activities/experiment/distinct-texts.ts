import { isCleanText } from '../packet-text';

/** `fewest` to `most` texts of one line, no two of them the same but for capital letters. */
export function isDistinctTexts(value: unknown, fewest: number, most: number, longest: number): value is string[] {
  return (
    Array.isArray(value) &&
    value.length >= fewest &&
    value.length <= most &&
    value.every(text => isCleanText(text, 1, longest)) &&
    new Set(value.map((text: string) => text.toLowerCase())).size === value.length
  );
}
