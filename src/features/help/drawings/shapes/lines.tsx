import { Path } from 'react-native-svg';
import { colors } from '@/ui/theme/themed-styles';

type StrokeProps = { d: string; accent?: boolean; width?: number };

export function Stroke({ d, accent = false, width = 2 }: StrokeProps) {
  return (
    <Path
      d={d}
      fill="none"
      stroke={accent ? colors.blue : colors.ink}
      strokeWidth={width}
      strokeLinecap="round"
      strokeLinejoin="round"
    />
  );
}

/** `d` holds the shaft and the two strokes of the head. */
export function Arrow({ d }: { d: string }) {
  return <Stroke d={d} accent width={2.3} />;
}
