/** Every status lives exactly this long. */
export const STATUS_STORY_DURATION_MS = 86_400_000;
/** Live ones of one author at a time. */
export const MAX_STORIES = 15;
