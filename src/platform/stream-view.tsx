import type { StyleProp, ViewStyle } from 'react-native';
import { RTCView } from 'react-native-webrtc';
import type { TrackStream } from './media-stream';

export type StreamViewProps = {
  stream: TrackStream;
  /** As people know themselves: for the own front camera. */
  isMirrored?: boolean;
  /** "cover" fills the view and cuts the edges off, "contain" shows all of the picture. */
  fit?: 'cover' | 'contain';
  /** Drawn above another stream that it overlaps. */
  isAbove?: boolean;
  style?: StyleProp<ViewStyle>;
};

/** Shows the picture of a stream, without its sound. */
export function StreamView({ stream, isMirrored = false, fit = 'cover', isAbove = false, style }: StreamViewProps) {
  return (
    <RTCView streamURL={stream.toURL?.()} mirror={isMirrored} objectFit={fit} zOrder={isAbove ? 1 : 0} style={style} />
  );
}
