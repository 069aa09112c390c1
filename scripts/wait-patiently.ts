// Runs before each test file, so that what it waits for may come late.
import { vi } from 'vitest';
import { PATIENCE_MS } from './patience.mjs';

const { waitFor } = vi;
vi.waitFor = (check, options) =>
  waitFor(check, typeof options === 'number' ? options : { timeout: PATIENCE_MS, ...options });
if (typeof document === 'object') {
  const { configure } = await import('@testing-library/react');
  configure({ asyncUtilTimeout: PATIENCE_MS });
}
