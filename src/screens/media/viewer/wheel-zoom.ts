import type { RefObject } from 'react';
import type { View } from 'react-native';
import type { Point } from './quick-zoom';

/** A wheel or a trackpad enlarges what lies under the pointer. A phone has neither. */
export function useWheelZoom(_stage: RefObject<View | null>, _onZoom: (factor: number, at: Point) => void): void {}
