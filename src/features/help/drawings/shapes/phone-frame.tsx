/*
 * Draws the phone and passes its children through unmoved and unclipped, so they use the same
 * units as the frame: x from 75 to 199, y from 7 to 169, with the middle at 137.
 */
import type { ReactNode } from 'react';
import { Circle, Ellipse, Path, Rect } from 'react-native-svg';
import { colors } from '@/ui/theme/themed-styles';
import { Stroke } from './lines';

type PhoneProps = {
  /** With the upper edge of an open chat. */
  header?: boolean;
  children?: ReactNode;
};

/**
 * Children come last and paint over the frame and the header. With a header, the room for them
 * begins below its line at y 55.
 */
export function Phone({ header = false, children }: PhoneProps) {
  return (
    <>
      <Ellipse cx={137} cy={174} rx={79} ry={3} fill={colors.ink} fillOpacity={0.06} />
      <Rect x={75} y={7} width={124} height={162} rx={17} fill={colors.surface} stroke={colors.ink} strokeWidth={2.2} />
      <Stroke d="M124 15H150M125 161H149" />
      {header && (
        <>
          <Path d="M84 55H190" stroke={colors.line} strokeWidth={1.5} />
          <Stroke d="M90 36.500L85.5 41L90 45.5" />
          <Circle cx={106} cy={41} r={8} fill={colors.blueLight} stroke={colors.ink} strokeWidth={1.5} />
          <Stroke d="M119 37H144" />
          <Stroke d="M119 44H136" width={1.5} />
        </>
      )}
      {children}
    </>
  );
}

/** What the open page is called. */
export function Title() {
  return <Stroke d="M93 39H137" width={4.5} />;
}
