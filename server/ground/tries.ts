import { Refusal } from './refusal';

/** Counts what may be guessed or flooded, in memory: a few tries for each thing within a time. */
export interface Tries {
  /** Counts one try, and refuses it when too many came before. */
  spend(what: string, most: number, withinMs: number): void;
  forget(what: string): void;
  sweep(): void;
}

export function createTries(now: () => number): Tries {
  const counted = new Map<string, { count: number; until: number }>();
  return {
    spend(what, most, withinMs) {
      const held = counted.get(what);
      const entry = held && held.until > now() ? held : { count: 0, until: now() + withinMs };
      if (entry.count >= most) throw new Refusal(429, 'Слишком много попыток. Попробуйте позже.');
      entry.count++;
      counted.set(what, entry);
    },
    forget: what => void counted.delete(what),
    sweep() {
      for (const [what, { until }] of counted) if (until <= now()) counted.delete(what);
    },
  };
}
