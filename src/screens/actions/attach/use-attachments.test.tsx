/*
 * Takes one picked file through the attachment hook: covering is begun and given up, the app goes
 * to the background and back, the menu is left, a contact is sent and then the file itself. Until
 * the send the file must stay and the sheet must not close; after it, neither a late edit nor the
 * unmount may take the file from the queue.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { cached, pickedFile } from '@/chat/media/prepare/photo.fixture';
import type { PickedFile } from '@/chat/media/prepare/picked-file';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import type { PickedMediaSender } from '@/chat/send-picked';
import type { Contact } from '@/model/contacts/contact-record';
import { openAlerts } from '@/platform/alert-dialog.memory';
import { appState } from '@/platform/app-state.memory';
import { createMessengerSource, MessengerProvider } from '@/screens/shell/messenger-context';
import { useAttachments } from './use-attachments';

/**
 * vi.mock is lifted above the imports and its factory refers to picker, so picker has to be
 * hoisted as well.
 */
const picker = vi.hoisted(() => ({ picked: [] as PickedFile[] }));
vi.mock('@/screens/media/picking/pick-files', () => ({ pickNativeFiles: async () => picker.picked }));

test('what was chosen stays until it is sent, and a letter that the keyboard tells too late takes no file away from the queue', async () => {
  const file = await pickedFile('notes.pdf', new Uint8Array(1));
  picker.picked = [file];
  const sender = {
    scope: { reserveOutgoing: () => ({ id: '1', cancel() {} }) },
    // Never settles, so a send that waits for it stays under way until the test ends.
    note: () => new Promise(() => {}),
  } as unknown as PickedMediaSender;
  const nothing = () => {};
  const close = vi.fn();
  const { result, unmount } = renderHook(
    () => useAttachments({ sender, more: [], onQueued: nothing, onClose: close }),
    {
      wrapper: ({ children }) => (
        <MessengerProvider value={createMessengerSource({ hub: { calls: {} } as Messenger })}>
          {children}
        </MessengerProvider>
      ),
    },
  );
  await act(() => result.current.pick());
  // Neither a tap beside the menu nor the card of a contact takes what was chosen away, nor does a look into another app.
  act(() => result.current.cover(file));
  act(() => result.current.covered(undefined));
  act(() => appState.change('background'));
  expect([result.current.section, result.current.items]).toEqual(['menu', [file]]);
  act(() => appState.change('active'));
  act(() => result.current.leaveMenu());
  // splice also empties the shared list, so this alert isn't left for another test.
  expect(openAlerts.splice(0)).toHaveLength(1);
  await act(() => result.current.sendContact({} as Contact));
  expect([result.current.section, close.mock.calls]).toEqual(['gallery', []]);
  // Not awaited, as the send isn't expected to finish.
  act(() => void result.current.send());
  act(() => result.current.edit(file, { caption: 'Late' }));
  unmount();
  // Gives a release begun by the unmount a turn to run before the cache is looked at.
  await Promise.resolve();
  expect(cached()).toHaveLength(1);
});
