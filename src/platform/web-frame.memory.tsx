import { View } from 'react-native';
import type { WebFrameProps } from './web-frame';

/** No page comes, and none fails. */
export function WebFrame({ title }: WebFrameProps) {
  return <View aria-label={title} />;
}
