import { createFetch, type Fetch } from './http-client';

export type { Fetch } from './http-client';

export const streamingFetch: Fetch = createFetch((url, options) => fetch(url, options));

export const plainFetch: Fetch = streamingFetch;
