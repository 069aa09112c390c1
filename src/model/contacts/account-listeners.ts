import { createListeners } from '@/basics/listeners';

const listeners = createListeners();

/** Tells screens and runtimes to read contacts, pairings and the own profile anew. Call it after what changed is stored. */
export function accountChanged(): void {
  listeners.notify();
}

/** Gives back the function that ends it. */
export function watchAccountChanges(listener: () => void): () => void {
  return listeners.add(listener);
}
