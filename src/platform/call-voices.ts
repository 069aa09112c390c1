import { setVoiceAtEar } from './audio-player';
import type { TrackStream } from './media-stream';

/** The sound of the others in a call. A phone plays it by itself. */
export type IncomingSound = {
  /** Lets a stream be heard. Gives back the function that ends it. */
  play(stream: TrackStream): () => void;
  /** Whether all that plays and will play is for one ear alone, or aloud. */
  setAtEar(isAtEar: boolean): void;
  /** An iPhone lets no page choose how loud it is: there all plays aloud. */
  readonly canBeAtEar: boolean;
  /** A browser refuses sound on a page that nobody has touched yet. It plays at the first touch. */
  readonly isRefused: boolean;
  /** Plays anew what was refused or interrupted. */
  retry(): void;
  /** Called after each change of `isRefused`. */
  watch(listener: () => void): () => void;
};

export const incomingSound: IncomingSound = {
  play: () => () => {},
  setAtEar: isAtEar => void setVoiceAtEar(isAtEar).catch(() => {}),
  canBeAtEar: true,
  isRefused: false,
  retry: () => {},
  watch: () => () => {},
};
