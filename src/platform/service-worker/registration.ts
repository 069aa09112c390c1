import { createListeners } from '@/basics/listeners';
import type { ArrivalKind } from './arrivals';
import { keepApp } from './kept-app';

let registration: Promise<ServiceWorkerRegistration> | undefined;

/** Null where the browser has none: on an address that it doesn't trust, and in some private windows. */
export async function serviceWorker(): Promise<ServiceWorkerRegistration | null> {
  const workers = globalThis.navigator?.serviceWorker;
  if (!workers) return null;
  registration ??= workers.register('/service-worker.js').then(() => {
    // Without room or a network it is tried again at the next start.
    void keepApp().catch(() => {});
    return workers.ready;
  });
  try {
    return await registration;
  } catch {
    registration = undefined;
    return null;
  }
}

const listeners = { tap: createListeners(), share: createListeners() };
let isListening = false;

/** Calls `listener` when something of that kind has arrived. A page that listens is the one that the worker brings to the front. */
export function watchArrivals(kind: ArrivalKind, listener: () => void): () => void {
  if (!isListening) {
    isListening = true;
    globalThis.navigator?.serviceWorker?.addEventListener('message', (event: MessageEvent<unknown>) => {
      const arrived = (event.data as { arrived?: ArrivalKind } | null)?.arrived;
      if (!arrived || !listeners[arrived]?.size) return;
      event.ports[0]?.postMessage('here');
      listeners[arrived].notify();
    });
  }
  return listeners[kind].add(listener);
}
