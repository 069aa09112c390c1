/** What both sides and the server hold to. */
export const SEAL_BYTES = 16;
export const SEGMENT_MAX_BYTES = 1_048_576;
export const CLEAR_SEGMENT_MAX_BYTES = SEGMENT_MAX_BYTES - SEAL_BYTES;
export const MAX_SEGMENTS = 4096;
export const BATCH_MAX_SEGMENTS = 8;
export const BATCH_MAX_BYTES = 4_194_304;
export const SOURCE_MAX_BYTES = 2_147_483_648;
export const VIDEO_MAX_BYTES = 104_857_600;
