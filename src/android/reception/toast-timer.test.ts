import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { appState } from '@/platform/app-state.memory';
import { startNativeToastTimer } from './toast-timer';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  appState.change('active');
});

test('a toast leaves after half a minute in sight; a newer one is left alone', () => {
  const hub = { toast: { revision: 1 }, dismissToast: vi.fn() };
  startNativeToastTimer(hub);
  vi.advanceTimersByTime(10_000);
  appState.change('background');
  vi.advanceTimersByTime(300_000);
  appState.change('active');
  vi.advanceTimersByTime(19_999);
  expect(hub.dismissToast).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(hub.dismissToast).toHaveBeenCalledOnce();

  startNativeToastTimer(hub);
  hub.toast.revision = 2;
  startNativeToastTimer(hub)();
  vi.advanceTimersByTime(60_000);
  expect(hub.dismissToast).toHaveBeenCalledOnce();
});
