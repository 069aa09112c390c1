import { createListeners } from '@/basics/listeners';
import { appState } from '@/platform/app-state';
import { network } from '@/platform/network-state';
import { steadyTimers } from '@/platform/steady-timers';

/**
 * The server is asked for a sign of life after so long: first when a page shows what it lacks, and so waits for it; then again and
 * again, while somebody looks, and else.
 */
const PAUSE_MS = { first: 500, seen: 2000, unseen: 7000 };

const returns = createListeners();
/** Origins: of a profile's own server, and of the one that keeps the accounts. */
const away = new Set<string>();
const sought = new Set<string>();
/** What asks for a sign of life where a request had no answer, and none has come since. */
const unanswered = new Map<string, () => Promise<unknown>>();

/**
 * Calls `goOn` whenever there is a way to the server again: it answers after it was away, or the device has a network again.
 * What was cut off then goes on. Gives the function that ends it.
 */
export function watchServerReturn(goOn: () => void): () => void {
  // Nobody says how it was before the first report.
  let isLost = true;
  const ends = [
    returns.add(goOn),
    network.watch(({ connected }) => {
      const isBack = connected && isLost;
      isLost = !connected;
      if (isBack) goOn();
    }),
  ];
  // A slow page shows only now what it lacks.
  for (const [origin, ask] of unanswered) void seekServer(origin, ask);
  return () => {
    for (const end of ends) end();
  };
}

/** To be called with each answer of the server at `origin`, whatever it says. */
export function noteAnswer(origin: string): void {
  unanswered.delete(origin);
  if (away.delete(origin)) returns.notify();
}

/**
 * To be called when a request had no answer. That may have been its own fault: the server is away once `ask` fails as well, which
 * asks for a sign of life. As long as anybody waits for the server, it is asked again and again.
 */
export async function seekServer(origin: string, ask: () => Promise<unknown>): Promise<void> {
  unanswered.set(origin, ask);
  if (sought.has(origin)) return;
  sought.add(origin);
  await pause(PAUSE_MS.first);
  while (returns.size > 0) {
    if (await hasAnswer(ask)) {
      noteAnswer(origin);
      break;
    }
    away.add(origin);
    await pause(PAUSE_MS[appState.current === 'active' ? 'seen' : 'unseen']);
  }
  sought.delete(origin);
}

const pause = (milliseconds: number) => new Promise<void>(resolve => void steadyTimers.after(milliseconds, resolve));

const hasAnswer = (ask: () => Promise<unknown>) =>
  ask().then(
    () => true,
    () => false,
  );
