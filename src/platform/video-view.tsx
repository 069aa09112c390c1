import { useEffect } from 'react';

export type VideoViewProps = {
  /** Any video of the app, also one that still arrives. */
  uri: string;
  /** The device can't play it. */
  onFailure: () => void;
};

/** Plays a video, with the device's own controls. Android needs a player package for it, and has none yet. */
export function VideoView({ onFailure }: VideoViewProps) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: it fails once
  useEffect(onFailure, []);
  return null;
}
