import { useEffect, useRef } from 'react';
import { Easing, StyleSheet, View, type ViewStyle } from 'react-native';
import type { FlowingLettersProps } from './flowing-letters';
import { rivuBrandFlow, rivuBrandGradient } from './wordmark-artwork';

/** Units of the drawing below the letters: on a part of a pixel, the browser cuts whatever ends right at the edge. */
const ROOM = 3;
/**
 * The colours move by a pixel or two in this time, which no eye tells from a steady flow. An animation of the browser
 * draws letters and gradient anew 60 times a second, as long as the page is open, and takes three times as much of the
 * processor as this timer.
 */
const PICTURE_MS = 150;

const { band, angle, wayMs } = rivuBrandFlow;
const easing = Easing.bezier(0.42, 0, 0.58, 1);

/** As on Android, though with a mask over a background. */
export function FlowingLetters({ box, outline, width, height, isMoving }: FlowingLettersProps) {
  const view = useRef<View>(null);
  useEffect(() => {
    if (!isMoving) return;
    const { style } = view.current as unknown as HTMLElement;
    const start = performance.now();
    const timer = setInterval(() => {
      const ways = ((performance.now() - start) / wayMs) % 2;
      style.backgroundPositionX = `${100 * easing(ways < 1 ? ways : 2 - ways)}%`;
    }, PICTURE_MS);
    return () => {
      clearInterval(timer);
      style.backgroundPositionX = '0%';
    };
  }, [isMoving]);

  const [left, top, wide, tall] = box;
  const seen = [left, top, wide, tall + ROOM].join(' ');
  const letters = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${seen}"><path fill-rule="evenodd" d="${outline}"/></svg>`;
  const room = (height * ROOM) / tall;
  const mask = { maskImage: `url("data:image/svg+xml,${encodeURIComponent(letters)}")`, maskSize: '100% 100%' };
  return (
    <View ref={view} style={[styles.band, { width, height: height + room, marginBottom: -room }, mask as ViewStyle]} />
  );
}

const stops = rivuBrandGradient.map(([offset, colour]) => `${colour} ${offset * 100}%`);
const styles = StyleSheet.create({
  band: {
    backgroundImage: `linear-gradient(${angle}deg, ${stops.join(', ')})`,
    backgroundSize: `${100 * band}% 100%`,
  } as ViewStyle,
});
