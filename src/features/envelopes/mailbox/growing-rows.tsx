import { type ReactNode, useEffect, useState } from 'react';

const STEP = 12;

type GrowingRowsProps<Item> = { items: readonly Item[]; draw: (item: Item, place: number) => ReactNode };

/**
 * All rows of a list: the first at once, the others a few at a time right behind them, so that a long list opens as quickly as
 * a short one. Give another list another key.
 */
export function GrowingRows<Item>({ items, draw }: GrowingRowsProps<Item>) {
  const [count, setCount] = useState(STEP);
  const isWhole = count >= items.length;
  useEffect(() => {
    if (isWhole) return;
    const timer = setTimeout(() => setCount(count + STEP));
    return () => clearTimeout(timer);
  }, [count, isWhole]);
  return items.slice(0, count).map(draw);
}
