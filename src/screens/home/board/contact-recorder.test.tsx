/*
 * Runs the board's recorder through its hook, with fake timers and a hand-made hub, and checks
 * that a second recording can start and be sent while the first is still unsaved.
 */
import { renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { devicePermissions } from '@/platform/device-permission.memory';
import { createMessengerSource, MessengerProvider } from '@/screens/shell/messenger-context';
import { useBoardRecorder } from './contact-recorder';

test('whoever holds the button again is recorded, also while what they said before is still being sent', async () => {
  vi.useFakeTimers();
  devicePermissions.willGrant = true;
  // Each send leaves its `saved` callback here, and its own promise never settles, so the test
  // alone decides when a message counts as saved.
  const sent: (() => void)[] = [];
  const conversation = {
    reserveOutgoing: () => ({ cancel() {} }),
    sendVoice: (_voice: unknown, _options: unknown, saved: () => void) => new Promise(() => sent.push(saved)),
  };
  // Just what the recorder reads: nobody blocked, one dialog, and `calls` without `isCalling`,
  // which leaves recording enabled.
  const hub = { blocked: new Set(), dialogs: new Map([['boris', { conversation }]]), calls: {} };
  const source = createMessengerSource({ hub: hub as unknown as Messenger });
  const { result, unmount } = renderHook(useBoardRecorder, {
    wrapper: ({ children }) => <MessengerProvider value={source}>{children}</MessengerProvider>,
  });
  const recorder = result.current;
  const phase = () => recorder.of('boris').phase;
  // In the second pass the first message is still waiting, so `sent` grows from 1 to 2 and nothing
  // has been refused.
  for (const messages of [1, 2]) {
    recorder.start('boris');
    await vi.advanceTimersByTimeAsync(2000);
    expect(phase()).toBe('listening');
    recorder.stop('boris');
    await vi.advanceTimersByTimeAsync(0);
    expect([phase(), sent.length]).toEqual(['processing', messages]);
  }
  // Only now do both recordings end; one left unsaved would keep the phase at 'processing'.
  for (const saved of sent) saved();
  await vi.advanceTimersByTimeAsync(0);
  expect(phase()).toBe('idle');
  unmount();
  vi.useRealTimers();
});
