// Test files share a few threads: starting one for each would cost more than most tests do. So a file begins here, with
// modules of its own, whose state nobody has touched, and on an empty page.
import { vi } from 'vitest';
import { PATIENCE_MS } from './patience.mjs';

const { waitFor } = vi;
if (waitFor.name !== 'waitPatiently') {
  vi.waitFor = function waitPatiently(check, options) {
    return waitFor(check, typeof options === 'number' ? options : { timeout: PATIENCE_MS, ...options });
  };
}
vi.useRealTimers();
vi.unstubAllGlobals();
if (typeof document === 'object') {
  const { cleanup } = await import('@testing-library/react');
  cleanup();
  document.body.replaceChildren();
  // After a touch `react-native-web` takes the next click for its echo, unless it hears that it was none.
  for (const type of ['touchmove', 'touchcancel']) document.dispatchEvent(new Event(type));
}
vi.resetModules();
if (typeof document === 'object') {
  // The tests of this file get the library anew, too.
  const { configure } = await import('@testing-library/react');
  configure({ asyncUtilTimeout: PATIENCE_MS });
}
