/*
 * Takes one gallery photo into a story's preview, lets a call begin, and closes twice. It runs the
 * real capture hooks; only the gallery is replaced.
 */
import { act, renderHook, waitFor } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { createMessengerSource, MessengerProvider } from '@/screens/shell/messenger-context';
import { useStoryCapture } from './use-story-capture';

// Nine bytes and the kind `image` pass the checks in `pickInstead`, so the photo is accepted and
// becomes the preview.
vi.mock('../picking/gallery', () => ({
  pickNativeGallery: async () => [{ uri: 'sea', name: 'sea.jpg', mime: 'image/jpeg', size: 9, kind: 'image' }],
}));

test('whoever talks can leave the photo that was to become a status, and the camera after it', async () => {
  const messenger = createMessengerSource();
  const host = { count: 0, quality: undefined, qualityError: '', onClose: vi.fn(), onReady: vi.fn() };
  const { result, unmount } = renderHook(() => useStoryCapture(host), {
    wrapper: ({ children }) => <MessengerProvider value={messenger}>{children}</MessengerProvider>,
  });
  await act(() => result.current.pick());
  expect(result.current.capture.isPreview).toBe(true);
  // An active call in one dialog is enough to set `isCallBusy`, which blocks `reset` and `send`
  // but must not block `close`.
  const dialogs = new Map([['boris', { call: { phase: 'active' } }]]);
  act(() => messenger.change({ hub: { dialogs, calls: {} } as unknown as Messenger }));
  // In a story's preview the first `close` only discards the photo; `onClose` is reached by the
  // second, when no preview is left.
  act(() => result.current.capture.close());
  await waitFor(() => expect(result.current.capture.isPreview).toBe(false));
  expect(host.onClose).not.toHaveBeenCalled();
  act(() => result.current.capture.close());
  expect(host.onClose).toHaveBeenCalled();
  unmount();
});
