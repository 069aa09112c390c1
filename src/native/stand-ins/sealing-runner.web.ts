import { createInPlaceRunner, type RunSealing } from './sealing-in-place';

type Answer = { number: number; result?: unknown; failure?: string };
type Waiting = { resolve: (result: never) => void; reject: (error: Error) => void };

/** One worker does all jobs in the order in which they come. A worker that breaks fails them all, and the next job starts a new one. */
function createWorkerRunner(): RunSealing {
  const waiting = new Map<number, Waiting>();
  let worker: Worker | undefined;
  let count = 0;

  function start(): Worker {
    const started = new Worker(new URL('./sealing-worker', location.href));
    started.onmessage = (message: MessageEvent<Answer>) => {
      const { number, result, failure } = message.data;
      const job = waiting.get(number);
      waiting.delete(number);
      if (failure === undefined) job?.resolve(result as never);
      else job?.reject(new Error(failure));
    };
    started.onerror = event => {
      event.preventDefault();
      started.terminate();
      worker = undefined;
      for (const job of waiting.values()) job.reject(new Error('Local crypto worker failed'));
      waiting.clear();
    };
    return started;
  }

  return (operation, ...args) =>
    new Promise((resolve, reject) => {
      worker ??= start();
      const number = ++count;
      waiting.set(number, { resolve, reject });
      worker.postMessage({ number, operation, args });
    });
}

export const runSealing: RunSealing = typeof Worker === 'undefined' ? createInPlaceRunner() : createWorkerRunner();
