import { abortError } from '@/basics/abort';

/** Starts `task` when there is room for its cost, in the order of the calls. An abort while it waits takes it out. */
export type ArchiveReadQueue = <Result>(
  cost: number,
  task: () => Promise<Result>,
  signal: AbortSignal,
) => Promise<Result>;

/** The costs of all running tasks stay within `budget`. A task that is dearer than that runs alone. */
export function createArchiveReadQueue(budget: number): ArchiveReadQueue {
  const waiting: { cost: number; start: () => void }[] = [];
  let running = 0;
  let spent = 0;

  function admit() {
    while (waiting.length > 0 && (running === 0 || spent + waiting[0]!.cost <= budget)) waiting.shift()!.start();
  }

  return (cost, task, signal) =>
    new Promise((resolve, reject) => {
      const leave = () => {
        waiting.splice(waiting.indexOf(place), 1);
        reject(abortError('Операция отменена.'));
        admit();
      };
      const place = {
        cost,
        start() {
          signal.removeEventListener('abort', leave);
          running++;
          spent += cost;
          const end = () => {
            running--;
            spent -= cost;
            admit();
          };
          const run = task();
          run.then(end, end);
          resolve(run);
        },
      };
      waiting.push(place);
      if (signal.aborted) leave();
      else signal.addEventListener('abort', leave, { once: true });
      admit();
    });
}
