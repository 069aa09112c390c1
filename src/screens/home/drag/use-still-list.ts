import { type RefObject, useSyncExternalStore } from 'react';
import type { View } from 'react-native';
import type { VirtualContactDrag } from './contact-drag';

/** What a finger may be held for. */
export type HeldRecorder = { watch(listener: () => void): () => void; isRecording(): boolean };

/** For a list that fills `viewport`: while a finger drags something or is held to record, it doesn't scroll. */
export function useStillList(
  _viewport: RefObject<View | null>,
  drag: VirtualContactDrag,
  recorder: HeldRecorder,
): { scrollEnabled?: boolean } {
  const isDragging = useSyncExternalStore(drag.watch, drag.isDragging);
  const isRecording = useSyncExternalStore(recorder.watch, recorder.isRecording);
  return { scrollEnabled: !isDragging && !isRecording };
}
