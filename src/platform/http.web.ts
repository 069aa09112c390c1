import { watchLeaving } from './app-leaving';
import { createFetch, type Fetch } from './http-client';

export type { Fetch } from './http-client';

// What is said last must outlive the page. Only little can be sent like that.
let keepalive = false;
watchLeaving(() => {
  keepalive = true;
  // For a page that comes back.
  setTimeout(() => {
    keepalive = false;
  });
});

export const streamingFetch: Fetch = createFetch((url, options) =>
  fetch(url, keepalive ? { ...options, keepalive } : options),
);

export const plainFetch: Fetch = streamingFetch;
