import { View } from 'react-native';

export function VideoView() {
  return <View testID="video" />;
}
