import { type RefObject, useEffect } from 'react';
import type { View } from 'react-native';
import type { VirtualContactDrag } from './contact-drag';
import type { HeldRecorder } from './use-still-list';

/** A browser scrolls unless the movement itself is refused. Switched off, a list would lose its scroll bar and jump. */
export function useStillList(
  viewport: RefObject<View | null>,
  drag: VirtualContactDrag,
  recorder: HeldRecorder,
): { scrollEnabled?: boolean } {
  useEffect(() => {
    const element = viewport.current as unknown as HTMLElement;
    const refuse = (event: TouchEvent) => {
      if (drag.isDragging() || recorder.isRecording()) event.preventDefault();
    };
    element.addEventListener('touchmove', refuse, { passive: false });
    return () => element.removeEventListener('touchmove', refuse);
  }, [viewport, drag, recorder]);
  return {};
}
