import { useEffect, useImperativeHandle, useRef } from 'react';
import type { CameraViewProps } from './camera-view';
import { files } from './files';

/** A test's camera: `fails` with that text, or is ready at once. `end` ends the recording, with a file unless it is told not to. */
export const camera: { fails: string; end: (hasFile?: boolean) => void } = { fails: '', end: () => {} };

export function CameraView(props: CameraViewProps) {
  const latest = useRef(props);
  latest.current = props;
  useEffect(() => {
    if (camera.fails) latest.current.onFailure(camera.fails);
    else latest.current.onReady();
    return () => camera.end();
  }, []);
  useImperativeHandle(props.ref, () => ({
    async takePicture() {
      const uri = `${files.cache}photo.jpg`;
      await files.write(uri, 'photo');
      return { uri, width: 1200, height: 1600 };
    },
    async record() {
      const hasFile = await new Promise<boolean>(resolve => {
        camera.end = (hasFile = true) => resolve(hasFile);
      });
      const uri = `${files.cache}video.mp4`;
      if (hasFile) await files.write(uri, 'video');
      return hasFile ? uri : undefined;
    },
    stopRecording: () => camera.end(),
  }));
  return null;
}
