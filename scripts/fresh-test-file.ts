// Test files share a few threads: starting one for each would cost more than most tests do. So a file begins here, with
// modules of its own, whose state nobody has touched, and on an empty page.
import { vi } from 'vitest';

vi.useRealTimers();
vi.unstubAllGlobals();
if (typeof document === 'object') {
  const { cleanup } = await import('@testing-library/react');
  cleanup();
  document.body.replaceChildren();
}
vi.resetModules();
