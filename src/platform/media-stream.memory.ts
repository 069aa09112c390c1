import type { CameraPicture, MediaTrack, TrackStream } from './media-stream';

export type MemoryTrack = MediaTrack & {
  /** The device goes away. */
  end(): void;
  /** The system takes the device away for now, or gives it back. */
  mute(muted: boolean): void;
};

export type MemoryStream = TrackStream & { isReleased: boolean };

/** A test's microphone and camera: what they gave, the newest last, and what they fail with. */
export const captureDevice = {
  opened: [] as MemoryStream[],
  failure: undefined as Error | undefined,
};

let count = 0;

export function createMemoryTrack(kind: 'audio' | 'video', settings: Partial<CameraPicture> = {}): MemoryTrack {
  const events = new EventTarget();
  let muted = false;
  let readyState = 'live';
  let current = settings;
  return {
    id: `${kind} ${++count}`,
    kind,
    enabled: true,
    get muted() {
      return muted;
    },
    get readyState() {
      return readyState;
    },
    stop() {
      readyState = 'ended';
    },
    getSettings: () => current,
    async applyConstraints(picture) {
      current = picture;
    },
    addEventListener: (event, listener) => events.addEventListener(event, listener),
    removeEventListener: (event, listener) => events.removeEventListener(event, listener),
    end() {
      if (readyState === 'ended') return;
      readyState = 'ended';
      events.dispatchEvent(new Event('ended'));
    },
    mute(next) {
      muted = next;
      events.dispatchEvent(new Event(next ? 'mute' : 'unmute'));
    },
  };
}

export function createMemoryStream(tracks: MediaTrack[]): MemoryStream {
  const id = `stream ${++count}`;
  return {
    id,
    isReleased: false,
    getTracks: () => tracks,
    getAudioTracks: () => tracks.filter(({ kind }) => kind === 'audio'),
    getVideoTracks: () => tracks.filter(({ kind }) => kind === 'video'),
    toURL: () => id,
    release() {
      this.isReleased = true;
    },
  };
}

export const openMicrophone = () => open(createMemoryTrack('audio'));

export const openCamera = (picture: CameraPicture) => open(createMemoryTrack('video', picture));

export const streamForTrack = (track: MediaTrack): TrackStream => createMemoryStream([track]);

async function open(track: MediaTrack): Promise<TrackStream> {
  if (captureDevice.failure) throw captureDevice.failure;
  const stream = createMemoryStream([track]);
  captureDevice.opened.push(stream);
  return stream;
}
