/** How many letters the longest word of a text has, and one for a text without any. */
export function longestWord(text: string): number {
  return Math.max(1, ...text.split(/\s+/).map(word => [...word].length));
}
