/*
 * Draws the arrow in two layers of equal size that share the coordinates of the placement. The
 * curve stands still, while the head lies in an animated view of its own, so that it can move and
 * fade without the path being computed again.
 */
import { Animated, Easing, StyleSheet, View } from 'react-native';
import { Path, Svg } from 'react-native-svg';
import { useReducedMotion } from '@/ui/theme/reduced-motion';
import { useSwing } from '@/ui/theme/use-swing';
import type { TutorialPlacement } from './placement';

const WAY_MS = 1050;
const easing = Easing.inOut(Easing.sin);

type TutorialArrowProps = {
  placement: TutorialPlacement;
  /** Of the layer that it is drawn over. */
  width: number;
  height: number;
  color: string;
};

/** Leads from a hint's card to what it speaks of; its head beckons. */
export function TutorialArrow({ placement, width, height, color }: TutorialArrowProps) {
  const isStill = useReducedMotion();
  const way = useSwing(!isStill, WAY_MS, easing);
  const { direction, curve, head } = placement;
  // `direction` has length 1, so the head moves 4 units at most. Pointing straight up, (0, -1), it
  // shifts from 0 to -4 vertically; as the tip starts 5 from the target, it stops 1 short.
  const shift = (length: number) => way.interpolate({ inputRange: [0, 1], outputRange: [0, 4 * length] });
  const opacity = way.interpolate({ inputRange: [0, 1], outputRange: [0.7, 1] });
  const transform = [{ translateX: shift(direction.x) }, { translateY: shift(direction.y) }];
  const line = { fill: 'none', stroke: color, strokeWidth: 1.8, strokeLinecap: 'round' } as const;
  return (
    <View aria-hidden style={styles.layer}>
      <Svg width={width} height={height}>
        <Path d={curve} {...line} opacity={0.75} />
      </Svg>
      <Animated.View style={[styles.layer, { opacity, transform }]}>
        <Svg width={width} height={height}>
          <Path d={head} {...line} strokeLinejoin="round" />
        </Svg>
      </Animated.View>
    </View>
  );
}

const styles = StyleSheet.create({
  layer: { position: 'absolute', top: 0, left: 0, pointerEvents: 'none' },
});
