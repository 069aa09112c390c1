import { Easing, StyleSheet, type ViewStyle } from 'react-native';
import { PlainView } from '../light/plain-view';
import type { FlowingLettersProps } from './flowing-letters';
import { useFlow } from './use-flow';
import { rivuBrandFlow, rivuBrandGradient } from './wordmark-artwork';

/** Units of the drawing below the letters: on a part of a pixel, the browser cuts whatever ends right at the edge. */
const ROOM = 3;

/** As on Android, with a mask and an animation of the browser, which runs both without the page's script. */
export function MaskedLetters({ box, outline, width, height }: FlowingLettersProps) {
  const isMoving = useFlow();
  const [left, top, wide, tall] = box;
  const seen = [left, top, wide, tall + ROOM].join(' ');
  const letters = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${seen}"><path fill-rule="evenodd" d="${outline}"/></svg>`;
  const room = (height * ROOM) / tall;
  const mask = { maskImage: `url("data:image/svg+xml,${encodeURIComponent(letters)}")`, maskSize: '100% 100%' };
  return (
    <PlainView style={[{ width, height: height + room, marginBottom: -room, overflow: 'hidden' }, mask as ViewStyle]}>
      <PlainView
        style={[{ width: width * rivuBrandFlow.band, height: height + room }, styles.band, isMoving && styles.moving]}
      />
    </PlainView>
  );
}

const { band, angle, wayMs } = rivuBrandFlow;
const easing = Easing.bezier(0.42, 0, 0.58, 1);
/**
 * The colours move by a pixel or two each time, six times a second. No eye tells that from a steady flow, and the browser
 * needn't draw the letters anew for each picture of the screen, as long as the page is open.
 */
const [PARTS, STEPS] = [10, 9];
const way = Array.from({ length: PARTS + 1 }, (_, part) => {
  const left = (100 * (1 - band) * easing(part / PARTS)) / band;
  return [`${(100 * part) / PARTS}%`, { transform: `translateX(${left}%)` }];
});

const stops = rivuBrandGradient.map(([offset, colour]) => `${colour} ${offset * 100}%`);
const styles = StyleSheet.create({
  band: { backgroundImage: `linear-gradient(${angle}deg, ${stops.join(', ')})` } as ViewStyle,
  moving: {
    animationKeyframes: Object.fromEntries(way),
    animationDuration: `${wayMs}ms`,
    animationDirection: 'alternate',
    animationIterationCount: 'infinite',
    animationTimingFunction: `steps(${STEPS})`,
    willChange: 'transform',
  } as ViewStyle,
});
