import { createWorkerCalls } from '@/basics/worker-calls';
import { createInPlaceRunner, type RunSealing } from './sealing-in-place';
import { createSealingJobs, type SealingJobs } from './sealing-jobs';

/** One worker does all jobs in the order in which they come. */
export const runSealing: RunSealing =
  typeof Worker === 'undefined'
    ? createInPlaceRunner()
    : createWorkerCalls<SealingJobs>(
        () => new Worker(new URL('./sealing-worker', location.href)),
        'Local crypto worker failed',
        createSealingJobs(),
      );
