import { createWorkerCalls } from '@/basics/worker-calls';
import { type SealedSegment, segmentJobs } from './segment-sealing';

const call = createWorkerCalls<typeof segmentJobs>(
  () => new Worker(new URL('./segment-worker', location.href)),
  'The video segment worker failed',
  segmentJobs,
);

// On a thread of its own: a segment takes so long that the page would stumble, and the encoder wait for it.

export const sealSegment = (...args: Parameters<typeof segmentJobs.sealSegment>) => call('sealSegment', ...args);

/** What travels to a worker takes all the memory along that it is a view into: here a whole download. */
export const openSegment = (key: Uint8Array, { index, nonce, ciphertext }: SealedSegment) =>
  call('openSegment', key, { index, nonce: nonce.slice(), ciphertext: ciphertext.slice() });
