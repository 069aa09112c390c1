function watch(event: string, listener: (event: Event) => void): () => void {
  globalThis.addEventListener(event, listener);
  return () => globalThis.removeEventListener(event, listener);
}

export const watchLeaving = (listener: () => void) => watch('pagehide', listener);

let isGoing = false;
watchLeaving(() => {
  isGoing = true;
  // For a page that comes back.
  setTimeout(() => {
    isGoing = false;
  });
});

export const isLeaving = () => isGoing;

let isCallingApp = false;

export const askBeforeLeaving = () => watch('beforeunload', event => isCallingApp || event.preventDefault());

/** Goes to an address that another app takes. The browser tells of it as if the page were left, though it stays. */
export function callApp(address: string): void {
  isCallingApp = true;
  location.assign(address);
  isCallingApp = false;
}
