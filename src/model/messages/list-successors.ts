/*
 * A chat makes its list anew with every change. Whoever still has an earlier one learns here up to where the two are the same:
 * to look for it takes as long as the chat is. Only for lists that nobody changes any more.
 */

type List = readonly unknown[];

/** A list that another one came of, the same up to `start`; the first is that list itself. */
type Origin = { readonly id: number; readonly start: number };

const MOST_ORIGINS = 8;

const known = new WeakMap<List, readonly Origin[]>();
let lists = 0;

function originsOf(list: List): readonly Origin[] {
  let origins = known.get(list);
  if (!origins) {
    origins = [{ id: ++lists, start: Number.POSITIVE_INFINITY }];
    known.set(list, origins);
  }
  return origins;
}

/** Notes that `after` was made of `before`, and is the same up to the place `start`. */
export function noteSuccessor(before: List, after: List, start: number): void {
  const origins = originsOf(before).slice(0, MOST_ORIGINS - 1);
  known.set(after, [
    { id: ++lists, start: Number.POSITIVE_INFINITY },
    ...origins.map(origin => ({ id: origin.id, start: Math.min(origin.start, start) })),
  ]);
}

/** A place before which two lists are the same, as far behind as is known without looking long. */
export function sameUpTo(one: List, other: List): number {
  const shorter = Math.min(one.length, other.length);
  const origins = known.get(other) ?? [];
  for (const { id, start } of known.get(one) ?? []) {
    const common = origins.find(origin => origin.id === id);
    if (common) return Math.min(start, common.start, shorter);
  }
  let place = 0;
  while (place < shorter && one[place] === other[place]) place++;
  return place;
}
