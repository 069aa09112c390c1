import type { ComponentType } from 'react';
import { Animated, Easing, type ViewProps } from 'react-native';
import { Defs, G, LinearGradient, Mask, Path, Rect, Stop, Svg } from 'react-native-svg';
import { useSwing } from '../../theme/use-swing';
import { type Artwork, rivuBrandFlow, rivuBrandGradient } from './wordmark-artwork';

export type FlowingLettersProps = Pick<Artwork, 'box' | 'outline'> & {
  width: number;
  height: number;
  isMoving: boolean;
};

const easing = Easing.bezier(0.42, 0, 0.58, 1);
// The group takes the style of a view, though its type doesn't say so.
const MovingGroup = Animated.createAnimatedComponent(G as unknown as ComponentType<ViewProps>);

/** Letters cut out of a blue that flows behind them. Standing still they show its beginning. */
export function FlowingLetters({ box, outline, width, height, isMoving }: FlowingLettersProps) {
  const way = useSwing(isMoving, rivuBrandFlow.wayMs, easing);
  const [left, top, letters, tall] = box;
  const band = letters * rivuBrandFlow.band;
  const angle = (rivuBrandFlow.angle * Math.PI) / 180;
  const [right, down] = [Math.sin(angle), -Math.cos(angle)];
  const half = (band * right + tall * down) / 2;
  const [middleX, middleY] = [left + band / 2, top + tall / 2];
  const translateX = way.interpolate({ inputRange: [0, 1], outputRange: [0, letters - band] });
  return (
    <Svg width={width} height={height} viewBox={box.join(' ')}>
      <Defs>
        <LinearGradient
          id="ownerRivuGradient"
          gradientUnits="userSpaceOnUse"
          x1={middleX - half * right}
          y1={middleY - half * down}
          x2={middleX + half * right}
          y2={middleY + half * down}
        >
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
