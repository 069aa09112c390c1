import { useSyncExternalStore } from 'react';
import { createListeners } from '@/basics/listeners';
import { appState } from '@/platform/app-state';

let covers = 0;
const listeners = createListeners();

function change(by: 1 | -1): void {
  covers += by;
  listeners.notify();
}

/**
 * Says that something hides the chat: until the function it gives back is called, messages don't count as seen, and
 * hints and prompts wait.
 */
export function coverChatWithMedia(): () => void {
  let isHeld = true;
  change(1);
  return () => {
    if (!isHeld) return;
    isHeld = false;
    change(-1);
  };
}

/** How many windows and viewers hide the chat now. Whoever holds covers of their own compares with their number, not with 0. */
export function mediaViewerCount(): number {
  return covers;
}

export function mediaViewerVisible(): boolean {
  return covers > 0;
}

export function useMediaViewerVisible(): boolean {
  return useSyncExternalStore(listeners.add, mediaViewerVisible);
}

const isAppVisible = () => appState.current === 'active';

export function useAppVisible(): boolean {
  return useSyncExternalStore(appState.watch, isAppVisible);
}
