import { Refusal, TOO_MANY } from './refusal';

/** Counts what may be guessed or flooded, in memory: a few tries for each thing within a time. */
export type Tries = {
  /** Counts one try, and refuses it when too many came before. */
  spend(what: string, most: number, withinMs: number, refusal?: string): void;
  forget(what: string): void;
  sweep(): void;
};

export function createTries(now: () => number): Tries {
  const counted = new Map<string, { count: number; until: number }>();
  return {
    spend(what, most, withinMs, refusal = TOO_MANY) {
      const held = counted.get(what);
      const entry = held && held.until > now() ? held : { count: 0, until: now() + withinMs };
      if (entry.count >= most) throw new Refusal(429, refusal);
      entry.count++;
      counted.set(what, entry);
    },
    forget: what => void counted.delete(what),
    sweep() {
      for (const [what, { until }] of counted) if (until <= now()) counted.delete(what);
    },
  };
}
