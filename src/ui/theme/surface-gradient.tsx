import { useId } from 'react';
import { Defs, LinearGradient, RadialGradient, Rect, Stop } from 'react-native-svg';
import { BackgroundDrawing } from './background-drawing';
import { memo } from './look';
import { colors } from './themed-styles';

type SurfaceGradientProps = {
  from?: string;
  /** Only for the straight one; a radial gradient fades out. */
  to?: string;
  radial?: boolean;
  /** The glow comes from the top right corner. */
  social?: boolean;
};

/** Fills its container, below the content that follows it. */
export const SurfaceGradient = memo(function SurfaceGradient(props: SurfaceGradientProps) {
  const { from, to, radial = false, social = false } = props;
  // A reference inside a drawing may hold no colon.
  const id = `surface-${useId().replace(/\W/g, '')}`;
  const inner = from ?? colors.blueLight;
  const outer = social ? (from ?? colors.background) : colors.background;
  // Browsers know no radius of its own for each direction: the glow is flattened instead, around its centre at the top.
  const glow = social
    ? { cx: '95%', cy: '0%', r: '100%', gradientTransform: 'scale(1 0.52)' }
    : { cx: '50%', cy: '25%', r: '60%' };
  return (
    <BackgroundDrawing>
      <Defs>
        {radial ? (
          <RadialGradient id={id} {...glow}>
            <Stop offset={0} stopColor={inner} />
            <Stop offset={1} stopColor={outer} stopOpacity={0} />
          </RadialGradient>
        ) : (
          <LinearGradient id={id} x1="0%" y1="0%" x2="100%" y2="100%">
            <Stop offset={0} stopColor={inner} />
            <Stop offset={1} stopColor={to ?? colors.surface} />
          </LinearGradient>
        )}
      </Defs>
      <Rect width="100%" height="100%" fill={`url(#${id})`} />
    </BackgroundDrawing>
  );
});
