import { CameraView as ExpoCamera } from 'expo-camera';
import { type Ref, useEffect, useImperativeHandle, useRef } from 'react';
import type { StyleProp, ViewStyle } from 'react-native';
import { CAMERA_BUSY, fromDevice } from './capture-failure';

export type CameraHandle = {
  /**
   * A JPEG without the place and the camera's data, smaller where the memory doesn't hold all its points. `quality` goes from
   * 0 to 1. The file is the caller's.
   */
  takePicture(quality: number): Promise<{ uri: string; width: number; height: number }>;
  /**
   * Resolves with the address of an MP4, or a WebM in some browsers, when the recording has ended: by `stopRecording`, at a
   * limit, or as the view went away. Nothing: no picture was recorded.
   */
  record(limits: { seconds: number; bytes: number }): Promise<string | undefined>;
  stopRecording(): void;
};

export type CameraViewProps = {
  ref?: Ref<CameraHandle>;
  mode: 'picture' | 'video';
  facing: 'front' | 'back';
  /** Shows people as a mirror does. */
  isMirrored?: boolean;
  /** From 0, all that the camera sees, to 1. */
  zoom?: number;
  videoQuality: '1080p' | '720p';
  bitsPerSecond: number;
  onReady(): void;
  /** The camera can't be used; with a text for the user. */
  onFailure(message: string): void;
  style?: StyleProp<ViewStyle>;
};

/** A phone says nothing when another app holds the camera. */
const LONGEST_OPENING = 8000;

/** What the camera sees, while this is shown. Camera and, for videos, microphone must be allowed already. */
export function CameraView({ ref, isMirrored, bitsPerSecond, onReady, onFailure, ...props }: CameraViewProps) {
  const camera = useRef<ExpoCamera>(null);
  const latest = useRef(onFailure);
  latest.current = onFailure;
  const opening = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => {
    opening.current = setTimeout(() => latest.current(CAMERA_BUSY), LONGEST_OPENING);
    return () => clearTimeout(opening.current);
  }, []);
  useImperativeHandle(ref, () => ({
    takePicture: quality =>
      fromDevice('camera', async () => {
        const { uri, width, height } = await camera.current!.takePictureAsync({
          quality,
          exif: false,
          maxDownsampling: 4,
        });
        return { uri, width, height };
      }),
    async record({ seconds, bytes }) {
      const limits = { maxDuration: seconds, maxFileSize: bytes, codec: 'avc1' } as const;
      // It fails in its own words when it was stopped before the first picture.
      const video = await camera.current!.recordAsync(limits).catch(() => undefined);
      return video?.uri;
    },
    stopRecording: () => camera.current?.stopRecording(),
  }));
  return (
    <ExpoCamera
      {...props}
      ref={camera}
      mirror={isMirrored}
      videoBitrate={bitsPerSecond}
      onCameraReady={() => {
        clearTimeout(opening.current);
        onReady();
      }}
      onMountError={() => onFailure(CAMERA_BUSY)}
    />
  );
}
