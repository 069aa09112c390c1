import { fetch as expoFetch } from 'expo/fetch';
import { createFetch, type Fetch, withWholeReads } from './http-client';

export type { Fetch } from './http-client';

/** For replies that are read chunk by chunk from `response.body`. */
export const streamingFetch: Fetch = createFetch(withWholeReads(expoFetch as unknown as Fetch));

/** For replies that are read at once. The platform streams every reply, so both are one client; a test can still hand in two. */
export const plainFetch: Fetch = streamingFetch;
