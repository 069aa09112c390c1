import { View } from 'react-native';

export const CONTROLS_FILL_SCREEN = false;

export function VideoView() {
  return <View testID="video" />;
}
