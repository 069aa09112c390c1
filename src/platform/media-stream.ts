import { MediaStream, mediaDevices } from 'react-native-webrtc';

/** The sound or the picture of one device: the own microphone or camera, or what a connection brings. */
export type MediaTrack = {
  readonly id: string;
  readonly kind: string;
  /** False keeps the device, yet sends silence or black. */
  enabled: boolean;
  /** Nothing comes: the system took the device away for now, or the other side sends nothing. */
  readonly muted: boolean;
  readonly readyState: string;
  /** Frees the device. "ended" isn't told then, only when a track ends by itself: unplugged, or no longer allowed. */
  stop(): void;
  getSettings(): Partial<CameraPicture>;
  applyConstraints(picture: CameraPicture): Promise<void>;
  addEventListener(event: MediaTrackEvent, listener: () => void): void;
  removeEventListener(event: MediaTrackEvent, listener: () => void): void;
};

export type MediaTrackEvent = 'ended' | 'mute' | 'unmute';

/** Tracks that belong together. What is optional only Android's streams have, and need. */
export type TrackStream = {
  readonly id: string;
  getTracks(): MediaTrack[];
  getAudioTracks(): MediaTrack[];
  getVideoTracks(): MediaTrack[];
  /** The name under which native views find the stream. */
  toURL?(): string;
  /** Frees what the stream holds; false leaves the tracks to others. */
  release?(releaseTracks?: boolean): void;
};

export type CameraFacing = 'user' | 'environment';

/** What is asked of a camera. It gives what comes nearest. */
export type CameraPicture = { facingMode: string; width: number; height: number; frameRate: number };

/** Fails when the device is missing, busy or not allowed: ask for the permission before. */
export function openMicrophone(): Promise<TrackStream> {
  return mediaDevices.getUserMedia({ audio: true, video: false });
}

/** Fails like `openMicrophone`. */
export function openCamera(picture: CameraPicture): Promise<TrackStream> {
  return mediaDevices.getUserMedia({ audio: false, video: picture });
}

/** A new stream with that track alone. */
export function streamForTrack(track: MediaTrack): TrackStream {
  return new MediaStream([track as never]);
}
