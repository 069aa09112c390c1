import { StyleSheet, View, type ViewStyle } from 'react-native';
import type { FlowingLettersProps } from './flowing-letters';
import { rivuBrandFlow, rivuBrandGradient } from './wordmark-artwork';

/** Units of the drawing below the letters: on a part of a pixel, the browser cuts whatever ends right at the edge. */
const ROOM = 3;

/** As on Android, with a mask and an animation of the browser, which runs both without the page's script. */
export function FlowingLetters({ box, outline, width, height, isMoving }: FlowingLettersProps) {
  const [left, top, wide, tall] = box;
  const seen = [left, top, wide, tall + ROOM].join(' ');
  const letters = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${seen}"><path fill-rule="evenodd" d="${outline}"/></svg>`;
  const room = (height * ROOM) / tall;
  const mask = { maskImage: `url("data:image/svg+xml,${encodeURIComponent(letters)}")`, maskSize: '100% 100%' };
  return (
    <View style={[{ width, height: height + room, marginBottom: -room, overflow: 'hidden' }, mask as ViewStyle]}>
      <View
        style={[{ width: width * rivuBrandFlow.band, height: height + room }, styles.band, isMoving && styles.moving]}
      />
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
