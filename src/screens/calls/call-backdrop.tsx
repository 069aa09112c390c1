import { useId } from 'react';
import { Defs, RadialGradient, Rect, Stop } from 'react-native-svg';
import { BackgroundDrawing } from '@/ui/theme/background-drawing';
import { memo } from '@/ui/theme/look';
import { callColors } from './call-look';

const WIDTH = 360;
const HEIGHT = 780;

type Light = { x: number; y: number; width: number; height: number; inner: string; outer: string; opacity: number };

/** Where they stand and how far they reach, as parts of the picture. */
const lights: readonly Light[] = [
  { x: 0, y: 0, width: 1, height: 0.8, inner: '#477baa', outer: '#294363', opacity: 1 },
  { x: 1, y: 0.6, width: 0.9, height: 0.7, inner: '#965d8d', outer: '#573d68', opacity: 0.85 },
  { x: 0.1, y: 1, width: 0.9, height: 0.6, inner: '#9b7852', outer: '#5c426a', opacity: 0.7 },
];

/** The evening behind a call. It fills its container. */
export const CallBackdrop = memo(function CallBackdrop() {
  // A reference inside a drawing may hold no colon.
  const id = `evening-${useId().replace(/\W/g, '')}`;
  return (
    <BackgroundDrawing viewBox={`0 0 ${WIDTH} ${HEIGHT}`} preserveAspectRatio="xMidYMid slice">
      <Defs>
        {lights.map(({ x, y, width, height, inner, outer, opacity }, index) => (
          <RadialGradient
            key={inner}
            id={`${id}-${index}`}
            gradientUnits="userSpaceOnUse"
            cx={0}
            cy={0}
            r={1}
            // The only way for browsers to a light that isn't round.
            gradientTransform={`translate(${x * WIDTH} ${y * HEIGHT}) scale(${width * WIDTH} ${height * HEIGHT})`}
          >
            <Stop offset={0} stopColor={inner} stopOpacity={opacity} />
            <Stop offset={1} stopColor={outer} stopOpacity={0} />
          </RadialGradient>
        ))}
      </Defs>
      <Rect width={WIDTH} height={HEIGHT} fill={callColors.scene} />
      {lights.map(({ inner }, index) => (
        <Rect key={inner} width={WIDTH} height={HEIGHT} fill={`url(#${id}-${index})`} />
      ))}
    </BackgroundDrawing>
  );
});
