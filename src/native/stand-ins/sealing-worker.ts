import { createSealingJobs } from './sealing-jobs';

// Runs inside a Web Worker: one message is one operation, answered under the same number.
const jobs = createSealingJobs() as unknown as { [operation: string]: (...args: unknown[]) => unknown };

self.onmessage = (message: MessageEvent<{ number: number; operation: string; args: unknown[] }>) => {
  const { number, operation, args } = message.data;
  try {
    self.postMessage({ number, result: jobs[operation]!(...args) });
  } catch (error) {
    self.postMessage({ number, failure: error instanceof Error ? error.message : 'Local crypto failed' });
  }
};
