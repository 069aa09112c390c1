import type { TrackStream } from './media-stream';

/** The sound of the others in a call. A phone plays it by itself, through the outputs of its own call service. */
export type IncomingSound = {
  /** Lets a stream be heard. Gives back the function that ends it. */
  play(stream: TrackStream): () => void;
  /** From 0 to 1, for all that plays and will play. */
  setVolume(volume: number): void;
  /** A browser refuses sound on a page that nobody has touched yet. It plays at the first touch. */
  readonly isRefused: boolean;
  /** Plays anew what was refused or interrupted. */
  retry(): void;
  /** Called after each change of `isRefused`. */
  watch(listener: () => void): () => void;
};

export const incomingSound: IncomingSound = {
  play: () => () => {},
  setVolume: () => {},
  isRefused: false,
  retry: () => {},
  watch: () => () => {},
};
