import type { StreamingVideoModule } from '../streaming-video';

/** A phone encodes video in its native module only. */
export const streamingVideoStandIn: StreamingVideoModule | null = null;
