import {
  MEDIA_V2_BATCH_MAX_BYTES,
  MEDIA_V2_BATCH_MAX_SEGMENTS,
  MEDIA_V2_BINARY_FORMAT,
  MEDIA_V2_SEGMENT_MAX_BYTES,
  type MediaV2BatchPolicy,
} from '@/net/api/frames/media-v2-records';

/** What one media segment should last, and what it must last at least. Our own encoder has the first itself. */
export const MEDIA_V2_TARGET_FRAGMENT_MS = 2000;
export const MEDIA_V2_MIN_FRAGMENT_MS = 500;
/** How long an upload waits for more segments that can go with it. */
export const MEDIA_V2_BATCH_FLUSH_MS = 400;
export const MEDIA_V2_MAX_IN_FLIGHT_BATCHES = 2;
export const MEDIA_V2_START_MAX_ATTEMPTS = 3;
export const MEDIA_V2_UPLOAD_MAX_ATTEMPTS = 3;
export const MEDIA_V2_UPLOAD_RETRY_DELAYS_MS: readonly number[] = [150, 500];
export const MEDIA_V2_TERMINAL_CANCEL_TIMEOUT_MS = 10_000;
export const MEDIA_V2_DEFAULT_RECEIVE_TIMEOUT_MS = 21_600_000;

/** A segment batch: 24 bytes, and for each segment 32 bytes and what is sealed. */
export const BATCH_HEAD_BYTES = 24;
export const SEGMENT_HEAD_BYTES = 32;

/** As many of the first segments as fit into one batch, at least one. */
export function fittingSegments<Segment>(
  segments: readonly Segment[],
  wireBytes: (segment: Segment) => number,
  limit: number,
): readonly Segment[] {
  let size = BATCH_HEAD_BYTES;
  const end = segments.findIndex((segment, place) => {
    size += SEGMENT_HEAD_BYTES + wireBytes(segment);
    return place > 0 && size > limit;
  });
  return end === -1 ? segments : segments.slice(0, end);
}

/** The segment batches that this side speaks. */
export const mediaV2SegmentCapability: MediaV2BatchPolicy = {
  v: 2,
  format: MEDIA_V2_BINARY_FORMAT,
  maxSegments: MEDIA_V2_BATCH_MAX_SEGMENTS,
  maxBodyBytes: MEDIA_V2_BATCH_MAX_BYTES,
  maxSegmentBytes: MEDIA_V2_SEGMENT_MAX_BYTES,
};
