/** What a player says of its video. Times in seconds. */
export type VideoStatus = {
  /** There is a picture, and it can be played. */
  readonly isReady: boolean;
  readonly hasFailed: boolean;
  readonly isPlaying: boolean;
  /** It was played to its end, and hasn't been moved since. */
  readonly hasEnded: boolean;
  readonly position: number;
  /** 0 until it's known. */
  readonly duration: number;
  /** Width by height as it is seen, where the player knows it. */
  readonly ratio: number | undefined;
};

export const NEW_VIDEO: VideoStatus = {
  isReady: false,
  hasFailed: false,
  isPlaying: false,
  hasEnded: false,
  position: 0,
  duration: 0,
  ratio: undefined,
};
