import { type Fetch, streamingFetch } from '@/platform/http';

/** For requests whose replies are read under a limit. Without it they are read like any other. */
export const fetchServerControl: Fetch | undefined = undefined;

/** For replies that may be so long that a slow network takes its time for them. */
export const fetchLongReply: Fetch = streamingFetch;

export const fetchGroupPartUpload: Fetch = streamingFetch;

/** For the connection speed test; without it the test goes the way of all requests. */
export const connectionSpeedFetch: Fetch | undefined = undefined;
