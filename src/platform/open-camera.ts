import { abortError } from '@/basics/abort';
import type { CameraHandle, CameraViewProps } from './camera-view';
import { CAMERA_BUSY } from './capture-failure';
import { canonicalAddress } from './file-address';
import { borrowed } from './file-content';
import { reportLossOf } from './microphone-loss.web';
import { newCacheFile } from './new-cache-file';

/** A browser's camera between opening and closing. */
export type OpenCamera = Omit<CameraHandle, 'takePicture'> & {
  showIn(view: HTMLVideoElement): Promise<void>;
  takePicture(quality: number, isMirrored: boolean): ReturnType<CameraHandle['takePicture']>;
  setZoom(zoom: number): void;
  close(): void;
};

const SIZES = { '1080p': { width: 1920, height: 1080 }, '720p': { width: 1280, height: 720 } };
/** Photos are taken from the moving picture: as large as the camera can move it. */
const PHOTO = { width: 4096, height: 3072 };
/**
 * The first that the browser records: MPEG-4, and WebM in Firefox. Safari before 26 can't decode sound to encode it anew, and
 * must record the AAC that the film keeps.
 */
const VIDEO_FORMATS = [
  ...('AudioDecoder' in globalThis ? ['video/mp4;codecs=avc1.42E028,opus'] : []),
  'video/mp4;codecs=avc1.42E028,mp4a.40.2',
  'video/mp4',
  'video/webm',
];
/** In milliseconds. */
const PIECE = 1000;

/** Resolves when nobody here holds a camera. Opened beside another one, it would record in that one's size. */
let free: Promise<void> = Promise.resolve();

/** `left`: nobody wants this camera any more. `onLoss`: somebody took it away, with a text for the user. */
export async function openCamera(
  {
    mode,
    facing,
    videoQuality,
    bitsPerSecond,
  }: Pick<CameraViewProps, 'mode' | 'facing' | 'videoQuality' | 'bitsPerSecond'>,
  left: AbortSignal,
  onLoss: (message: string) => void,
): Promise<OpenCamera> {
  const { width, height } = mode === 'picture' ? PHOTO : SIZES[videoQuality];
  const before = free;
  let leave = () => {};
  free = new Promise(resolve => {
    leave = resolve;
  });
  await before;
  if (left.aborted) {
    leave();
    throw abortError('The camera was left');
  }
  const stream = await navigator.mediaDevices
    .getUserMedia({
      video: {
        facingMode: facing === 'front' ? 'user' : 'environment',
        width: { ideal: width },
        height: { ideal: height },
      },
      audio: mode === 'video',
    })
    .catch((error: DOMException) => {
      leave();
      const isRefused = error.name === 'NotAllowedError';
      throw new Error(isRefused ? 'Разрешите доступ к камере и микрофону для видеосообщения.' : CAMERA_BUSY);
    });
  reportLossOf(stream);
  const track = stream.getVideoTracks()[0]!;
  track.addEventListener('ended', () => onLoss(CAMERA_BUSY));
  let view: HTMLVideoElement | undefined;
  let recorder: MediaRecorder | undefined;

  const stopRecording = () => {
    if (recorder && recorder.state !== 'inactive') recorder.stop();
  };

  return {
    async showIn(element) {
      view = element;
      element.srcObject = stream;
      await element.play().catch(() => {
        throw new Error(CAMERA_BUSY);
      });
    },
    async takePicture(quality, isMirrored) {
      const { videoWidth: width, videoHeight: height } = view!;
      const canvas = new OffscreenCanvas(width, height);
      const pen = canvas.getContext('2d', { alpha: false })!;
      if (isMirrored) pen.setTransform(-1, 0, 0, 1, width, 0);
      pen.drawImage(view!, 0, 0);
      const content = await canvas.convertToBlob({ type: 'image/jpeg', quality });
      return { uri: hold(content, '.jpg'), width, height };
    },
    async record({ seconds, bytes }) {
      const mimeType = VIDEO_FORMATS.find(type => MediaRecorder.isTypeSupported(type));
      const recording = new MediaRecorder(stream, {
        mimeType,
        videoBitsPerSecond: bitsPerSecond,
        audioBitsPerSecond: 96_000,
        // The browser hands out whole groups of pictures only.
        videoKeyFrameIntervalDuration: PIECE,
      } as MediaRecorderOptions);
      recorder = recording;
      const pieces: Blob[] = [];
      let size = 0;
      let largest = 0;
      const ended = new Promise((resolve, reject) => {
        recording.addEventListener('stop', resolve);
        recording.addEventListener('error', () => reject(new Error('Не удалось записать видео. Попробуйте ещё раз.')));
      });
      recording.addEventListener('dataavailable', ({ data }) => {
        pieces.push(data);
        size += data.size;
        // The piece under way and the last one must fit, too.
        largest = Math.max(largest, data.size);
        if (size + 2 * largest > bytes) stopRecording();
      });
      recording.start(PIECE);
      const timer = setTimeout(stopRecording, seconds * 1000);
      await ended.finally(() => clearTimeout(timer));
      return size ? hold(new Blob(pieces), mimeType?.startsWith('video/webm') ? '.webm' : '.mp4') : undefined;
    },
    stopRecording,
    setZoom(zoom) {
      const range = (track.getCapabilities() as { zoom?: { min: number; max: number } }).zoom;
      if (!range) return;
      const value = range.min + (range.max - range.min) * zoom;
      void track.applyConstraints({ advanced: [{ zoom: value } as MediaTrackConstraintSet] }).catch(() => {});
    },
    close() {
      stopRecording();
      for (const held of stream.getTracks()) held.stop();
      if (view) view.srcObject = null;
      leave();
    },
  };
}

/** What was taken is never written: a full disk can't lose it, and nothing of it is left when the page ends. */
function hold(content: Blob, ending: string): string {
  const uri = newCacheFile(ending);
  borrowed.set(canonicalAddress(uri), content);
  return uri;
}
