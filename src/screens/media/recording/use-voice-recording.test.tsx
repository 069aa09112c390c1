/*
 * Runs the hook against an in-memory microphone and checks what remains of a recording after a
 * call or a change of chat. In both cases the recording is paused first, then the change comes,
 * and at the end `finish` shows whether anything was left to send.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { microphone } from '@/platform/voice-recorder.memory';
import { INTERRUPTED } from './recording-guards';
import { useVoiceRecording } from './use-voice-recording';

const idle = { enabled: true, calling: false, context: 'Boris' };

test.each([
  [
    'a call leaves what was said ready to be sent',
    { ...idle, calling: true },
    { hasRecording: true, error: INTERRUPTED },
  ],
  ['another chat takes no recording along', { ...idle, context: 'Vera' }, { hasRecording: false, error: '' }],
])('%s, and closes the microphone', async (_, change, left) => {
  const onRecorded = vi.fn(async () => {});
  const { result, rerender } = renderHook(
    ({ enabled, ...options }) =>
      useVoiceRecording(onRecorded, enabled, undefined, { pauseOnRelease: true, ...options }),
    { initialProps: idle },
  );
  await act(async () => result.current.start());
  // Less would be a tap.
  await vi.waitFor(() => expect(result.current.visual?.elapsed()).toBeGreaterThan(300));
  // The hook is disabled first, so the change meets a paused recording, not a running one.
  rerender({ ...idle, enabled: false });
  expect(result.current.paused).toBe(true);
  rerender(change);
  expect(result.current).toMatchObject({ starting: false, ...left });
  await vi.waitFor(() => expect(microphone.held.size).toBe(0));
  rerender(idle);
  await act(async () => void (await result.current.finish()));
  // A kept recording is handed over exactly once, a discarded one not at all.
  expect(onRecorded).toHaveBeenCalledTimes(left.hasRecording ? 1 : 0);
});
