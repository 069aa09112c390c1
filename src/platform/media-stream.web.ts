import type { CameraPicture, MediaTrack, TrackStream } from './media-stream';

export const openMicrophone = () => open({ audio: true });

export const openCamera = (picture: CameraPicture) => open({ video: picture });

export function streamForTrack(track: MediaTrack): TrackStream {
  return new MediaStream([track as MediaStreamTrack]);
}

async function open(wanted: MediaStreamConstraints): Promise<TrackStream> {
  return await navigator.mediaDevices.getUserMedia(wanted);
}
