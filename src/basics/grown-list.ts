import { useMemo } from 'react';

/** How many items two lists have in common from their beginning on. */
export function sameStart(one: readonly unknown[], other: readonly unknown[]): number {
  const most = Math.min(one.length, other.length);
  let count = 0;
  while (count < most && one[count] === other[count]) count++;
  return count;
}

/**
 * What `make` makes of the items of a list, without those of which it makes nothing. With a list that begins as the last
 * one did, only the rest is made anew. It gives the same list as long as that holds the same.
 */
export function createGrownList<Item, Made>(make: (item: Item) => Made | undefined) {
  let last: readonly Item[] = [];
  let made: readonly Made[] = [];
  /** Of which items they are made. */
  let places: number[] = [];
  return (list: readonly Item[]): readonly Made[] => {
    // Whoever counts a long list may ask for each of its items.
    if (list === last) return made;
    const start = sameStart(last, list);
    last = list;
    let kept = places.length;
    while (kept && places[kept - 1]! >= start) kept--;
    const added: Made[] = [];
    places = places.slice(0, kept);
    for (let place = start; place < list.length; place++) {
      const item = make(list[place]!);
      if (item === undefined) continue;
      added.push(item);
      places.push(place);
    }
    if (kept < made.length || added.length) made = [...made.slice(0, kept), ...added];
    return made;
  };
}

/** The same for a component. Another `make` begins anew. */
export function useGrownList<Item, Made>(
  list: readonly Item[],
  make: (item: Item) => Made | undefined,
): readonly Made[] {
  const grow = useMemo(() => createGrownList(make), [make]);
  return useMemo(() => grow(list), [grow, list]);
}
