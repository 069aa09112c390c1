import { type RefObject, useEffect } from 'react';
import type { View } from 'react-native';
import type { Point } from './quick-zoom';

/** For each unit that the wheel tells; a pinch on a trackpad tells few. */
const STEP = 0.0025;
const PINCH_STEP = 0.01;

export function useWheelZoom(stage: RefObject<View | null>, onZoom: (factor: number, at: Point) => void): void {
  useEffect(() => {
    const element = stage.current as unknown as HTMLElement;
    const turn = (event: WheelEvent) => {
      // Else the browser enlarges the whole page.
      event.preventDefault();
      const { left, top } = element.getBoundingClientRect();
      const factor = Math.exp(-event.deltaY * (event.ctrlKey ? PINCH_STEP : STEP));
      onZoom(factor, { x: event.clientX - left, y: event.clientY - top });
    };
    element.addEventListener('wheel', turn, { passive: false });
    return () => element.removeEventListener('wheel', turn);
  }, [stage, onZoom]);
}
