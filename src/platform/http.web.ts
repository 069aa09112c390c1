import { isLeaving } from './app-leaving';
import { createFetch, type Fetch } from './http-client';

export type { Fetch } from './http-client';

// What is said last must outlive the page. Only little can be sent like that.
export const streamingFetch: Fetch = createFetch((url, options) =>
  fetch(url, isLeaving() ? { ...options, keepalive: true } : options),
);

export const plainFetch: Fetch = streamingFetch;
