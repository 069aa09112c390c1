import type { Page } from 'playwright-core';

/** What the page needs of a part of React's tree. `flags` tells with its first bit whether the part was drawn anew. */
type Part = {
  tag: number;
  flags: number;
  memoizedProps: { row?: { key?: string }; file?: { key?: string } } | null;
  child: Part | null;
  sibling: Part | null;
  alternate: Part | null;
};

/** Opens the page again, and counts from then on which rows of a chat, and which of its files, are drawn. */
export async function watchDrawnRows(page: Page): Promise<void> {
  await page.addInitScript(() => {
    const MEMO = 15;
    const drawn: string[] = [];
    const visit = (part: Part, before: Part | null) => {
      const { row, file } = part.memoizedProps ?? {};
      const key = row?.key ?? file?.key;
      if (part.tag === MEMO && key && (!before || part.flags & 1)) drawn.push(key);
      // What React has left alone is the very same object.
      if (part.child === before?.child) return;
      for (let child = part.child; child; child = child.sibling) visit(child, child.alternate);
    };
    Object.assign(window, {
      drawnRows: drawn,
      __REACT_DEVTOOLS_GLOBAL_HOOK__: {
        supportsFiber: true,
        inject: () => 1,
        onCommitFiberRoot: (_: number, { current }: { current: Part }) => visit(current, current.alternate),
        onCommitFiberUnmount() {},
        onPostCommitFiberRoot() {},
      },
    });
  });
  await page.reload();
}

/** The rows that were drawn since this was asked last, each once. */
export async function drawnRows(page: Page): Promise<string[]> {
  const keys = await page.evaluate(() => (window as unknown as { drawnRows: string[] }).drawnRows.splice(0));
  return [...new Set(keys)];
}

/** The same, once none has been drawn for a while: receipts may come late. */
export async function restOfRows(page: Page): Promise<string[]> {
  const all = new Set<string>();
  for (let latest = ['']; latest.length; ) {
    // Two seconds of the page's own: one that is busy takes longer.
    await page.evaluate(async () => {
      for (let tick = 0; tick < 20; tick++) await new Promise(next => setTimeout(next, 100));
    });
    latest = await drawnRows(page);
    for (const key of latest) all.add(key);
  }
  return [...all];
}
