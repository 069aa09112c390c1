import { Dimensions } from 'react-native';

export type WindowSize = { width: number; height: number };

/** For engines; what is drawn takes `useWindowSize`. */
export function windowSize(): WindowSize {
  const { width, height } = Dimensions.get('window');
  return { width, height };
}

/** Of the window as it is on a phone that is held upright. */
export function uprightWidth(): number {
  const screen = Dimensions.get('screen');
  return Math.min(windowSize().width, screen.width, screen.height);
}

/** Called after each change. Gives back the function that ends it. */
export function watchWindowSize(listener: (size: WindowSize) => void): () => void {
  const subscription = Dimensions.addEventListener('change', ({ window: { width, height } }) =>
    listener({ width, height }),
  );
  return () => subscription.remove();
}
