/** `candidate` must be at least `wanted` times as fast as `baseline`. Both do one and the same piece of work. */
export type Contest = {
  wanted: number;
  baseline: () => unknown;
  candidate: () => unknown;
};

export type Outcome = {
  name: string;
  wanted: number;
  /** How many times as fast the candidate is. */
  ratio: number;
  /** The time of one piece of work in milliseconds. */
  baseline: number;
  candidate: number;
};

const ROUNDS = 21;
const ROUND_MILLISECONDS = 15;
/** After so long an engine has compiled what it runs again and again. */
const WARM_UP_MILLISECONDS = 100;

export const outcomes: Outcome[] = [];

/**
 * Measures two ways to do the same. They take turns in short rounds, and the fastest round of each counts: a machine that does
 * something else, a late compiler or garbage of the other way only ever slow a round down.
 */
export async function compare(name: string, { wanted, baseline, candidate }: Contest): Promise<void> {
  const ways = [baseline, candidate];
  const clock = await clockFor(ways);
  const repeats = [await repeatsPerRound(baseline, clock), await repeatsPerRound(candidate, clock)];
  const times: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round++) {
    for (const way of round % 2 ? [1, 0] : [0, 1]) {
      times[way as 0 | 1].push((await time(ways[way]!, repeats[way]!, clock)) / repeats[way]!);
    }
  }
  const [fastest, fastestCandidate] = [Math.min(...times[0]), Math.min(...times[1])];
  const ratio = fastest / fastestCandidate;
  outcomes.push({ name, wanted, ratio, baseline: fastest, candidate: fastestCandidate });
}

/** The same for a piece of work that measures itself, once in each round: the median of all rounds counts. */
export function judge(
  name: string,
  wanted: number,
  rounds: readonly (readonly [baseline: number, candidate: number])[],
): void {
  outcomes.push({
    name,
    wanted,
    ratio: median(rounds.map(([baseline, candidate]) => baseline / candidate)),
    baseline: median(rounds.map(([baseline]) => baseline)),
    candidate: median(rounds.map(([, candidate]) => candidate)),
  });
}

type Clock = () => number;

const wallClock: Clock = () => performance.now();

/**
 * How long this process has worked. It stands still while the machine does something else; but helpers that wait for each
 * other would still count, so `npm run bench` has garbage collected by one thread alone.
 */
function processorClock(): number {
  const { user, system } = process.cpuUsage();
  return (user + system) / 1000;
}

/** What waits for nothing but the processor is measured by its work alone. */
async function clockFor(ways: readonly (() => unknown)[]): Promise<Clock> {
  let clock: Clock = processorClock;
  for (const way of ways) {
    const result = way();
    if (result instanceof Promise) clock = wallClock;
    await result;
  }
  return clock;
}

/** So many that a whole round takes long enough. Also warms the code up. */
async function repeatsPerRound(work: () => unknown, clock: Clock): Promise<number> {
  const start = clock();
  while (clock() - start < WARM_UP_MILLISECONDS) await work();
  for (let repeats = 1; ; repeats *= 2) {
    if ((await time(work, repeats, clock)) >= ROUND_MILLISECONDS) return repeats;
  }
}

async function time(work: () => unknown, repeats: number, clock: Clock): Promise<number> {
  const start = clock();
  for (let done = 0; done < repeats; done++) {
    const result = work();
    // Waiting for what is already there would cost more than most work that is measured.
    if (result instanceof Promise) await result;
  }
  return clock() - start;
}

export function median(values: readonly number[]): number {
  return [...values].sort((a, b) => a - b)[values.length >> 1]!;
}
