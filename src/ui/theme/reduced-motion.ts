import { useSyncExternalStore } from 'react';
import { AccessibilityInfo } from 'react-native';
import { createListeners } from '@/basics/listeners';

const listeners = createListeners();
// Until the system has answered, nothing moves.
let isReduced = true;
let isFollowed = false;

function change(next: boolean): void {
  if (next === isReduced) return;
  isReduced = next;
  listeners.notify();
}

function follow(): void {
  if (isFollowed) return;
  isFollowed = true;
  AccessibilityInfo.addEventListener('reduceMotionChanged', change);
  // No answer: stay still.
  AccessibilityInfo.isReduceMotionEnabled().then(change, () => {});
}

function watch(listener: () => void): () => void {
  follow();
  return listeners.add(listener);
}

/** Whether the person asked the system for less motion: then nothing of the kit moves, and gestures act at once. */
export function useReducedMotion(): boolean {
  return useSyncExternalStore(watch, () => isReduced);
}
