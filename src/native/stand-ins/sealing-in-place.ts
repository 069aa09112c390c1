import { createSealingJobs, type SealingJobs } from './sealing-jobs';

export type RunSealing = <Name extends keyof SealingJobs>(
  operation: Name,
  ...args: Parameters<SealingJobs[Name]>
) => Promise<ReturnType<SealingJobs[Name]>>;

/** Does the work on the calling thread. */
export function createInPlaceRunner(): RunSealing {
  const jobs = createSealingJobs();
  return async (operation, ...args) => {
    const work = jobs[operation] as (...args: unknown[]) => ReturnType<SealingJobs[typeof operation]>;
    return work(...args);
  };
}
