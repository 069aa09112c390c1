import type { ImageSourcePropType } from 'react-native';
import { View } from 'react-native';
import { covered, coveredStyle } from '@/ui/kit/windows/covered';
import { Plate } from '../plate';

type JointImageProps = {
  source: ImageSourcePropType;
  /** Its width by its height. */
  ratio: number;
  mode?: 'stretch' | 'cover';
};

/** A picture as wide as its parent. */
export function JointImage({ source, ratio, mode = 'stretch' }: JointImageProps) {
  return (
    <View {...covered} style={[coveredStyle, { width: '100%', aspectRatio: ratio }]}>
      <Plate source={source} mode={mode} />
    </View>
  );
}
