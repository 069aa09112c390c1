import type { KeyValueStore } from '@/platform/key-value-store';

/** Counts the writes of each key from the first question on, those of other windows too. */
export function countWrites(store: Pick<KeyValueStore, 'watch'>): (key: string) => number {
  let counts: Map<string, number> | undefined;
  return key => {
    if (!counts) {
      const known = new Map<string, number>();
      counts = known;
      store.watch(keys => {
        for (const written of keys) known.set(written, (known.get(written) ?? 0) + 1);
      });
    }
    return counts.get(key) ?? 0;
  };
}
