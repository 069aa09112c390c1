import { useId } from 'react';
import { Defs, LinearGradient, Rect, Stop } from 'react-native-svg';
import { BackgroundDrawing } from '@/ui/theme/background-drawing';

/** Fills its container with a shade that grows towards one edge, so that words there can be read on any picture. */
export function Scrim({ edge }: { edge: 'top' | 'bottom' }) {
  // A reference inside a drawing may hold no colon.
  const id = `scrim-${useId().replace(/\W/g, '')}`;
  const [from, to] = edge === 'top' ? [0, 1] : [1, 0];
  return (
    <BackgroundDrawing>
      <Defs>
        <LinearGradient id={id} x1={0} x2={0} y1={from} y2={to}>
          <Stop offset={0} stopColor="#000000" stopOpacity={0.62} />
          <Stop offset={1} stopColor="#000000" stopOpacity={0} />
        </LinearGradient>
      </Defs>
      <Rect width="100%" height="100%" fill={`url(#${id})`} />
    </BackgroundDrawing>
  );
}
