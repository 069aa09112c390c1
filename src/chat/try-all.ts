/** Does `work` for each item in turn. One that fails doesn't stop the others: the first failure is thrown in the end. */
export async function tryAll<Item>(items: Iterable<Item>, work: (item: Item) => Promise<unknown>): Promise<void> {
  const failures: unknown[] = [];
  for (const item of items) {
    try {
      await work(item);
    } catch (failure) {
      failures.push(failure);
    }
  }
  if (failures.length > 0) throw failures[0];
}

/** The first of what waits, again and again, but each item once. `waiting` is asked anew each time. */
export function* eachOnce<Item>(waiting: () => readonly Item[], nameOf: (item: Item) => string): Iterable<Item> {
  const seen = new Set<string>();
  for (;;) {
    const item = waiting().find(candidate => !seen.has(nameOf(candidate)));
    if (item === undefined) return;
    seen.add(nameOf(item));
    yield item;
  }
}
