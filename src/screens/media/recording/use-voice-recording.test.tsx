import { act, renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { microphone } from '@/platform/voice-recorder.memory';
import { INTERRUPTED } from './recording-guards';
import { useVoiceRecording } from './use-voice-recording';

const idle = { enabled: true, calling: false, context: 'Boris' };

test.each([
  ['a call', { ...idle, calling: true }, INTERRUPTED],
  ['another chat', { ...idle, context: 'Vera' }, ''],
])('%s ends a recording that a covered chat keeps, and closes the microphone', async (_, change, error) => {
  const { result, rerender } = renderHook(
    ({ enabled, ...options }) =>
      useVoiceRecording(async () => {}, enabled, undefined, { pauseOnRelease: true, ...options }),
    { initialProps: idle },
  );
  await act(async () => result.current.start());
  // Less would be a tap.
  await vi.waitFor(() => expect(result.current.visual?.elapsed()).toBeGreaterThan(300));
  rerender({ ...idle, enabled: false });
  expect(result.current.paused).toBe(true);
  rerender(change);
  expect(result.current).toMatchObject({ hasRecording: false, starting: false, error });
  await vi.waitFor(() => expect(microphone.held.size).toBe(0));
});
