import { useLayoutEffect, useRef } from 'react';
import { View } from 'react-native';
import type { StreamViewProps } from './stream-view';

export function StreamView({ stream, isMirrored = false, fit = 'cover', isAbove = false, style }: StreamViewProps) {
  const video = useRef<HTMLVideoElement>(null);
  useLayoutEffect(() => {
    const element = video.current!;
    element.srcObject = stream as MediaStream;
    return () => {
      element.srcObject = null;
    };
  }, [stream]);
  return (
    <View style={[style, isAbove && { zIndex: 1 }]}>
      <video
        ref={video}
        autoPlay
        muted
        playsInline
        disablePictureInPicture
        style={{ width: '100%', height: '100%', objectFit: fit, transform: isMirrored ? 'scaleX(-1)' : undefined }}
      />
    </View>
  );
}
