function watch(event: string, listener: (event: Event) => void): () => void {
  globalThis.addEventListener(event, listener);
  return () => globalThis.removeEventListener(event, listener);
}

export const watchLeaving = (listener: () => void) => watch('pagehide', listener);

export const askBeforeLeaving = () => watch('beforeunload', event => event.preventDefault());
