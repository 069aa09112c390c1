import { createListeners } from '@/basics/listeners';

const listeners = createListeners();
let isVisible = false;

/** Whether the phone's own call screen shows. It covers the app, yet the call goes on in sight. */
export function nativeCallActivityVisible(): boolean {
  return isVisible;
}

export function setNativeCallActivityVisible(visible: boolean): void {
  if (visible === isVisible) return;
  isVisible = visible;
  listeners.notify();
}

export function watchNativeCallActivity(listener: () => void): () => void {
  return listeners.add(listener);
}
