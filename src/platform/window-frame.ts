import { useContext } from 'react';
import { useWindowDimensions } from 'react-native';
import { type EdgeInsets, initialWindowMetrics, SafeAreaInsetsContext } from 'react-native-safe-area-context';
import { type WindowSize, windowSize } from './window-size';

export function useWindowSize(): WindowSize {
  const { width, height } = useWindowDimensions();
  return { width, height };
}

/** The parts of the window that cameras, bars and rounded corners cover. `InsetsProvider` stands around the whole app, and in each window above it. */
export {
  /** For a part of the window that none of them reaches. */
  SafeAreaInsetsContext as InsetsContext,
  SafeAreaProvider as InsetsProvider,
  useSafeAreaInsets as useInsets,
} from 'react-native-safe-area-context';

/** As `useInsets`, also where nothing measures them. */
export function useScreenInsets(): EdgeInsets {
  return useContext(SafeAreaInsetsContext) ?? initialInsets.insets;
}

/** For the outermost provider, which otherwise draws nothing until it has measured. A browser starts without insets and tells them a moment later. */
export const initialInsets = initialWindowMetrics ?? {
  frame: { x: 0, y: 0, ...windowSize() },
  insets: { top: 0, right: 0, bottom: 0, left: 0 },
};
