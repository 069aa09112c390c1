import { Refusal, TOO_MANY } from './refusal';

/** What unfinished requests may hold in memory with their bodies and answers, all together and those of one person or network. */
const MOST_BYTES = 2 ** 28;
const MOST_OF_ONE = 2 ** 26;
/** For so little there is always a place: a text gets through whoever else never ends what they send. */
const LONGEST_TEXT = 2 ** 16;

export type BodyRoom = {
  /** Counts bytes of a body, and refuses them when too many others are under way: nobody has more than is left for them. */
  take(holder: string, bytes: number): void;
  free(holder: string, bytes: number): void;
  /** Counts an answer until the function that it gives back is called. Nothing more is taken of who reads none. */
  keep(holder: string, bytes: number): () => void;
};

export function createBodyRoom(): BodyRoom {
  const held = new Map<string, number>();
  let total = 0;
  const count = (holder: string, bytes: number) => {
    const own = (held.get(holder) ?? 0) + bytes;
    if (own > 0) held.set(holder, own);
    else held.delete(holder);
  };
  return {
    take(holder, bytes) {
      const own = (held.get(holder) ?? 0) + bytes;
      if (own > Math.max(LONGEST_TEXT, Math.min(MOST_OF_ONE, MOST_BYTES - total))) throw new Refusal(429, TOO_MANY);
      count(holder, bytes);
      total += bytes;
    },
    free(holder, bytes) {
      count(holder, -bytes);
      total -= bytes;
    },
    keep(holder, bytes) {
      count(holder, bytes);
      return () => count(holder, -bytes);
    },
  };
}
