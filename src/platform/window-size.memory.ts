import { createListeners } from '@/basics/listeners';
import type { WindowSize } from './window-size';

let current: WindowSize = { width: 412, height: 915 };
const listeners = createListeners<[WindowSize]>();

export function windowSize(): WindowSize {
  return current;
}

export function watchWindowSize(listener: (size: WindowSize) => void): () => void {
  return listeners.add(listener);
}

export function changeWindowSize(size: WindowSize): void {
  current = size;
  listeners.notify(size);
}
