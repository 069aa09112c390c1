/** The entries of a list that is read page by page. One that comes again takes the place of its older state. */
export function mergePages<Item>(
  held: readonly Item[],
  next: readonly Item[],
  keyOf: (item: Item) => string | number,
): Item[] {
  const merged = new Map(held.map(item => [keyOf(item), item]));
  for (const item of next) merged.set(keyOf(item), item);
  return [...merged.values()];
}
