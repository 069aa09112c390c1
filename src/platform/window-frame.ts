import { createContext, useContext } from 'react';
import { useWindowDimensions } from 'react-native';
import { type EdgeInsets, initialWindowMetrics, SafeAreaInsetsContext } from 'react-native-safe-area-context';
import type { WindowSize } from './window-size';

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

/** What is covered of the whole screen, for what stands in a window that lies between the bars. */
export const ScreenInsetsContext = createContext<EdgeInsets | undefined>(undefined);

/** For whoever opens a window over the whole screen. */
export function useScreenInsets(): EdgeInsets {
  const insets = useContext(SafeAreaInsetsContext);
  return useContext(ScreenInsetsContext) ?? insets ?? initialInsets.insets;
}

/** For the outermost provider, which otherwise draws nothing until it has measured. A browser starts without insets and tells them a moment later. */
export const initialInsets = initialWindowMetrics ?? {
  frame: { x: 0, y: 0, width: 0, height: 0 },
  insets: { top: 0, right: 0, bottom: 0, left: 0 },
};
