/** A small seeded generator for tests that try many orders: a failure comes back with its seed. */
export function createSeededRandom(seed: number) {
  let state = seed >>> 0 || 1;
  const next = () => {
    state ^= state << 13;
    state ^= state >>> 17;
    state ^= state << 5;
    state >>>= 0;
    return state / 2 ** 32;
  };
  const below = (limit: number) => Math.floor(next() * limit);
  return {
    below,
    pick: <Item>(items: readonly Item[]): Item => items[below(items.length)]!,
    /** All items in another order, some of them several times. */
    shuffledWithRepeats<Item>(items: readonly Item[]): Item[] {
      const result = [...items, ...items.filter(() => next() < 0.3)];
      for (let at = result.length - 1; at > 0; at--) {
        const other = below(at + 1);
        [result[at], result[other]] = [result[other]!, result[at]!];
      }
      return result;
    },
  };
}
