import { Dimensions } from 'react-native';

export type WindowSize = { width: number; height: number };

/** For engines; what is drawn takes `useWindowSize`. */
export function windowSize(): WindowSize {
  const { width, height } = Dimensions.get('window');
  return { width, height };
}

/** Called after each change. Gives back the function that ends it. */
export function watchWindowSize(listener: (size: WindowSize) => void): () => void {
  const subscription = Dimensions.addEventListener('change', ({ window: { width, height } }) =>
    listener({ width, height }),
  );
  return () => subscription.remove();
}
