import { expect, test, vi } from 'vitest';

test('a page that the keyboard has pushed up comes back, and ends above the keyboard', async () => {
  const seen = Object.assign(new EventTarget(), { height: 500, scale: 1, offsetTop: 300 });
  vi.stubGlobal('visualViewport', seen);
  vi.stubGlobal('innerHeight', 844);
  vi.stubGlobal('scrollTo', () => {
    seen.offsetTop = 0;
  });
  const { keyboard } = await import('./keyboard.web');
  seen.dispatchEvent(new Event('resize'));
  expect(keyboard.top).toBe(500);
  vi.unstubAllGlobals();
});
