export function watchLeaving(listener: () => void): () => void {
  globalThis.addEventListener('pagehide', listener);
  return () => globalThis.removeEventListener('pagehide', listener);
}
