/*
 * Draws the letters as a mask over one wide gradient rectangle and slides that rectangle sideways.
 * `useFlow` decides whether it moves, `useSwing` turns that into an animated value, and this
 * becomes a shift in units of the drawing. The mask stands outside the moving group, so the
 * letters stay put while the colours pass.
 */
import type { ComponentType } from 'react';
import { Animated, Easing, type ViewProps } from 'react-native';
import { Defs, G, LinearGradient, Mask, Path, Rect, Stop, Svg } from 'react-native-svg';
import { useSwing } from '../../theme/use-swing';
import { useFlow } from './use-flow';
import { type Artwork, rivuBrandFlow, rivuBrandGradient, rivuBrandGradientLine } from './wordmark-artwork';

export type FlowingLettersProps = Pick<Artwork, 'box' | 'outline'> & {
  width: number;
  height: number;
};

/**
 * Slow at both ends, so that the turn from one direction to the other doesn't jerk.
 */
const easing = Easing.bezier(0.42, 0, 0.58, 1);
// The group takes the style of a view, though its type doesn't say so.
const MovingGroup = Animated.createAnimatedComponent(G as unknown as ComponentType<ViewProps>);

/** Letters cut out of a blue that flows behind them. Standing still they show its beginning. */
export function FlowingLetters({ box, outline, width, height }: FlowingLettersProps) {
  const way = useSwing(useFlow(), rivuBrandFlow.wayMs, easing);
  const [left, top, letters, tall] = box;
  // For Rivu 192.8 * 2.8 = 539.84 units. The shift ends at 192.8 - 539.84 = -347.04, where the
  // band's right end meets that of the letters: at no point between does a letter lose its colour.
  const band = letters * rivuBrandFlow.band;
  const translateX = way.interpolate({ inputRange: [0, 1], outputRange: [0, letters - band] });
  return (
    <Svg width={width} height={height} viewBox={box.join(' ')}>
      <Defs>
        <LinearGradient id="ownerRivuGradient" gradientUnits="userSpaceOnUse" {...rivuBrandGradientLine(box)}>
          {rivuBrandGradient.map(([offset, colour]) => (
            <Stop key={offset} offset={offset} stopColor={colour} />
          ))}
        </LinearGradient>
        <Mask id="letters">
          <Path d={outline} fill="#ffffff" fillRule="evenodd" />
        </Mask>
      </Defs>
      <G mask="url(#letters)">
        <MovingGroup style={{ transform: [{ translateX }] }}>
          <Rect x={left} y={top} width={band} height={tall} fill="url(#ownerRivuGradient)" />
        </MovingGroup>
      </G>
    </Svg>
  );
}
