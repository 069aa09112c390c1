import { StyleSheet, View, type ViewStyle } from 'react-native';
import type { FlowingLettersProps } from './flowing-letters';
import { rivuBrandFlow, rivuBrandGradient } from './wordmark-artwork';

/** As on Android, with a mask and an animation of the browser, which runs both without the page's script. */
export function FlowingLetters({ box, outline, width, height, isMoving }: FlowingLettersProps) {
  const letters = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${box.join(' ')}"><path fill-rule="evenodd" d="${outline}"/></svg>`;
  const mask = { maskImage: `url("data:image/svg+xml,${encodeURIComponent(letters)}")`, maskSize: '100% 100%' };
  return (
    <View style={[{ width, height, overflow: 'hidden' }, mask as ViewStyle]}>
      <View style={[{ width: width * rivuBrandFlow.band, height }, styles.band, isMoving && styles.moving]} />
    </View>
  );
}

const { band, angle, wayMs } = rivuBrandFlow;
const stops = rivuBrandGradient.map(([offset, colour]) => `${colour} ${offset * 100}%`);
const styles = StyleSheet.create({
  band: { backgroundImage: `linear-gradient(${angle}deg, ${stops.join(', ')})` } as ViewStyle,
  moving: {
    animationKeyframes: {
      from: { transform: 'translateX(0)' },
      to: { transform: `translateX(${(100 * (1 - band)) / band}%)` },
    },
    animationDuration: `${wayMs}ms`,
    animationDirection: 'alternate',
    animationIterationCount: 'infinite',
    animationTimingFunction: 'cubic-bezier(0.42, 0, 0.58, 1)',
    willChange: 'transform',
  } as ViewStyle,
});
