import { plainTimers } from './plain-timers';
import type { SteadyTimers } from './steady-timers';

type Timer = { delayMs: number; repeats: boolean; run: () => void; end: () => void };

const isSeen = () => document.visibilityState === 'visible';

/**
 * After five minutes out of sight a page's own timers run once a minute. Those of a worker keep their pace: it is started
 * when the page goes out of sight for the first time.
 */
function createWorkerTimers(): SteadyTimers {
  const timers = new Set<Timer>();
  const inWorker = new Map<number, Timer>();
  let clock: Worker | undefined;
  let hasFailed = false;
  let count = 0;

  function start(): Worker {
    const started = new Worker(new URL('./steady-clock', location.href));
    started.onmessage = ({ data: number }: MessageEvent<number>) => inWorker.get(number)?.run();
    started.onerror = event => {
      // A page that is older than the server's files finds its worker gone. Slow timers are better than none.
      event.preventDefault();
      hasFailed = true;
      for (const timer of inWorker.values()) startPlain(timer);
      inWorker.clear();
    };
    return started;
  }

  function startPlain(timer: Timer): void {
    timer.end = plainTimers[timer.repeats ? 'every' : 'after'](timer.delayMs, timer.run);
  }

  function startInWorker(timer: Timer): void {
    const number = ++count;
    const { delayMs, repeats } = timer;
    clock ??= start();
    clock.postMessage({ number, delayMs, repeats });
    inWorker.set(number, timer);
    timer.end = () => {
      inWorker.delete(number);
      clock?.postMessage({ number });
    };
  }

  document.addEventListener('visibilitychange', () => {
    if (isSeen() || hasFailed) return;
    // To start one anew that is there already would put it off, each time that the page goes out of sight.
    const moved = new Set(inWorker.values());
    for (const timer of timers) {
      // What runs only once does so in time: five minutes are longer than any of them.
      if (!timer.repeats || moved.has(timer)) continue;
      timer.end();
      startInWorker(timer);
    }
  });

  function begin(delayMs: number, repeats: boolean, run: () => void): () => void {
    const end = () => {
      if (timers.delete(timer)) timer.end();
    };
    const timer: Timer = {
      delayMs,
      repeats,
      run() {
        if (!repeats) end();
        run();
      },
      end: () => {},
    };
    timers.add(timer);
    if (isSeen() || hasFailed) startPlain(timer);
    else startInWorker(timer);
    return end;
  }

  return {
    after: (delayMs, run) => begin(delayMs, false, run),
    every: (periodMs, run) => begin(periodMs, true, run),
  };
}

export const steadyTimers: SteadyTimers = typeof Worker === 'undefined' ? plainTimers : createWorkerTimers();
