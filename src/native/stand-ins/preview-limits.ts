export const LONGEST_PREVIEW_SIDE = 960;
/** A stranger's photo may be small as a file and still fill the memory. */
export const MOST_PREVIEWED_PIXELS = 100_000_000;
