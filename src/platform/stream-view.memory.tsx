import { View } from 'react-native';
import type { StreamViewProps } from './stream-view';

/** An empty view, named after the stream. */
export function StreamView({ stream, style }: StreamViewProps) {
  return <View testID={`stream ${stream.id}`} style={style} />;
}
