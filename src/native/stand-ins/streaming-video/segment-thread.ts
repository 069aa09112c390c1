import { segmentJobs } from './segment-sealing';

// A phone's cipher is native, and quick enough to stay where it is.

export const sealSegment = async (...args: Parameters<typeof segmentJobs.sealSegment>) =>
  segmentJobs.sealSegment(...args);

export const openSegment = async (...args: Parameters<typeof segmentJobs.openSegment>) =>
  segmentJobs.openSegment(...args);
