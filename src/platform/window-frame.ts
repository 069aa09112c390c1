import { useWindowDimensions } from 'react-native';
import type { WindowSize } from './window-size';

export function useWindowSize(): WindowSize {
  const { width, height } = useWindowDimensions();
  return { width, height };
}

/** The parts of the window that cameras, bars and rounded corners cover. `InsetsProvider` stands once, around the whole app. */
export { SafeAreaProvider as InsetsProvider, useSafeAreaInsets as useInsets } from 'react-native-safe-area-context';
