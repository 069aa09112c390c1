/** The value, or the end of the range that it lies beyond. Where the range is empty, `most` holds. */
export function within(value: number, least: number, most: number): number {
  return Math.min(most, Math.max(least, value));
}
