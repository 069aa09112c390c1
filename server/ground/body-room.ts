import { Refusal } from './refusal';

/** What unfinished requests may hold in memory, all together and those of one person or network. */
const MOST_BYTES = 2 ** 28;
const MOST_OF_ONE = 2 ** 26;

export interface BodyRoom {
  /** Counts bytes of a body, and refuses them when too many others are under way. */
  take(holder: string, bytes: number): void;
  free(holder: string, bytes: number): void;
}

export function createBodyRoom(): BodyRoom {
  const held = new Map<string, number>();
  let total = 0;
  return {
    take(holder, bytes) {
      const own = (held.get(holder) ?? 0) + bytes;
      if (own > MOST_OF_ONE || total + bytes > MOST_BYTES) {
        throw new Refusal(429, 'Слишком много попыток. Попробуйте позже.');
      }
      held.set(holder, own);
      total += bytes;
    },
    free(holder, bytes) {
      const own = (held.get(holder) ?? 0) - bytes;
      if (own > 0) held.set(holder, own);
      else held.delete(holder);
      total -= bytes;
    },
  };
}
