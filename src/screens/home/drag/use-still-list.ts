import { type RefObject, useSyncExternalStore } from 'react';
import type { View } from 'react-native';
import type { VirtualContactDrag } from './contact-drag';

/** For a list whose `viewport` holds what is dragged: while that lasts, the finger doesn't scroll it. */
export function useStillList(_viewport: RefObject<View | null>, drag: VirtualContactDrag): { scrollEnabled?: boolean } {
  return { scrollEnabled: !useSyncExternalStore(drag.watch, drag.isDragging, drag.isDragging) };
}
