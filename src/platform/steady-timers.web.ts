import { plainTimers } from './plain-timers';
import type { SteadyTimers } from './steady-timers';

type Timer = { delayMs: number; repeats: boolean; run: () => void; end: () => void };

const startPlain = ({ delayMs, repeats, run }: Timer) => plainTimers[repeats ? 'every' : 'after'](delayMs, run);

// After five minutes out of sight a page's own timers run once a minute. Those of a worker keep their pace.
function createWorkerTimers(): SteadyTimers {
  const timers = new Map<number, Timer>();
  let clock: Worker | undefined;
  let hasFailed = false;
  let count = 0;

  function start(): Worker {
    const started = new Worker(new URL('./steady-clock', location.href));
    started.onmessage = ({ data: number }: MessageEvent<number>) => timers.get(number)?.run();
    started.onerror = event => {
      // A page that is older than the server's files finds its worker gone. Slow timers are better than none.
      event.preventDefault();
      hasFailed = true;
      for (const timer of timers.values()) timer.end = startPlain(timer);
    };
    return started;
  }

  function begin(delayMs: number, repeats: boolean, run: () => void): () => void {
    const number = ++count;
    const timer: Timer = {
      delayMs,
      repeats,
      run() {
        if (!repeats) timers.delete(number);
        run();
      },
      end: () => clock?.postMessage({ number }),
    };
    timers.set(number, timer);
    if (hasFailed) timer.end = startPlain(timer);
    else {
      clock ??= start();
      clock.postMessage({ number, delayMs, repeats });
    }
    return () => {
      if (timers.delete(number)) timer.end();
    };
  }

  return {
    after: (delayMs, run) => begin(delayMs, false, run),
    every: (periodMs, run) => begin(periodMs, true, run),
  };
}

export const steadyTimers: SteadyTimers = typeof Worker === 'undefined' ? plainTimers : createWorkerTimers();
