import { View } from 'react-native';
import type { VideoViewProps } from './video-view';

/** An empty view, named after the video. */
export function VideoView({ uri }: VideoViewProps) {
  return <View testID={`video ${uri}`} />;
}
