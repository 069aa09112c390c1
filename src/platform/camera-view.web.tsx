import { useEffect, useImperativeHandle, useRef } from 'react';
import { StyleSheet, View } from 'react-native';
import type { CameraViewProps } from './camera-view';
import { type OpenCamera, openCamera } from './open-camera';

export function CameraView(props: CameraViewProps) {
  const { ref, mode, facing, isMirrored = false, zoom = 0, videoQuality, bitsPerSecond, style } = props;
  const picture = useRef<HTMLVideoElement>(null);
  const camera = useRef<OpenCamera>(null);
  const latest = useRef(props);
  latest.current = props;

  useEffect(() => {
    const leaving = new AbortController();
    const fail = (message: string) => {
      if (!leaving.signal.aborted) latest.current.onFailure(message);
    };
    const opening = openCamera({ mode, facing, videoQuality, bitsPerSecond }, leaving.signal, fail);
    opening
      .then(async opened => {
        if (leaving.signal.aborted) return;
        camera.current = opened;
        await opened.showIn(picture.current!);
        opened.setZoom(latest.current.zoom ?? 0);
        if (!leaving.signal.aborted) latest.current.onReady();
      })
      .catch((error: Error) => fail(error.message));
    return () => {
      leaving.abort();
      camera.current = null;
      opening.then(
        opened => opened.close(),
        () => {},
      );
    };
  }, [mode, facing, videoQuality, bitsPerSecond]);

  useEffect(() => void camera.current?.setZoom(zoom), [zoom]);

  useImperativeHandle(ref, () => ({
    takePicture: quality => camera.current!.takePicture(quality, latest.current.isMirrored ?? false),
    record: limits => camera.current!.record(limits),
    stopRecording: () => camera.current?.stopRecording(),
  }));

  return (
    <View style={[{ overflow: 'hidden' }, style]}>
      <video
        ref={picture}
        muted
        playsInline
        style={{
          ...StyleSheet.flatten(StyleSheet.absoluteFill),
          width: '100%',
          height: '100%',
          objectFit: 'cover',
          transform: isMirrored ? 'scaleX(-1)' : undefined,
        }}
      />
    </View>
  );
}
