import { resultWithin } from '@/basics/settles-within';
import type { PeriodicWork } from './periodic-work';

let work: (() => Promise<void>) | undefined;

/** A test's phone: `pass` is a quarter of an hour with a connection. */
export const periodicWork: PeriodicWork & { isStarted: boolean; pass(): Promise<void> } = {
  isStarted: false,
  async pass() {
    if (periodicWork.isStarted) await work?.();
  },
  define(longestMs, run) {
    work = () => resultWithin(run(), longestMs);
  },
  async start() {
    periodicWork.isStarted = work !== undefined;
  },
  async stop() {
    periodicWork.isStarted = false;
  },
};
