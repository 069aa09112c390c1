import { useEffect, useState } from 'react';

/** Whoever has a message on screen has seen it by then. */
const UNNOTICED_MS = 1000;

/** The first message that came late and isn't on screen, by its key. `seen` are those that the user really sees. */
export function useMissed(late: readonly string[] = [], seen: ReadonlySet<string>): string | undefined {
  const missed = late.find(key => !seen.has(key));
  const [unnoticed, setUnnoticed] = useState<string>();
  useEffect(() => {
    const timer = setTimeout(setUnnoticed, UNNOTICED_MS, missed);
    return () => clearTimeout(timer);
  }, [missed]);
  return missed === unnoticed ? missed : undefined;
}
