/*
 * Drives the hook through saving, removing, sharing and locating with three stored files.
 * `openFiles` fills the device, mounts the hook and waits until it knows what is removed; the
 * tests then call `act` or `remove` and look at the notice and at what reached the native side.
 * Mocks are restored after each test.
 */
import { act, renderHook } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { t } from '@/core/i18n/language';
import { saveAttachment } from '@/core/storage/media/attachment-store';
import { device, emptyDeviceBeforeEach, fileOf, peer } from '@/core/storage/media/media-device.fixture';
import { messageOf, storeChat } from '@/model/messages/local/stored-chat.fixture';
import { savingModule } from '@/native/saving';
import { shareSheet } from '@/platform/share-sheet.memory';
import { type ContactFileActionsProps, useContactFileActions } from './contact-files';

emptyDeviceBeforeEach();
afterEach(() => vi.restoreAllMocks());

const { attachment, bytes } = await fileOf(1000);
/**
 * The three share the same content and differ in id and name, so a test can tell them apart by the
 * name alone.
 */
const files = ['1', '2', '3'].map(digit => messageOf(digit, { attachment: { ...attachment, name: `${digit}.pdf` } }));
const [first, second] = files as [(typeof files)[0], (typeof files)[0]];

async function openFiles() {
  // The chat and the bytes must be stored before the hook mounts, because its first reading starts
  // then.
  await storeChat([], undefined, files);
  for (const file of files) await saveAttachment(device.identity, peer, file.id, file.attachment!, bytes);
  const initialProps: ContactFileActionsProps = {
    peer,
    owner: device.identity.publicKey,
    runtime: undefined,
    source: undefined,
    messages: files,
    enabled: true,
    onLocate: vi.fn(),
    onForward: vi.fn(),
  };
  const hook = renderHook(useContactFileActions, { initialProps });
  // Right after mounting nothing is known yet: an empty set of removed files doesn't count until
  // `ready`.
  expect(hook.result.current).toMatchObject({ ready: false, loading: true });
  await vi.waitFor(() => expect(hook.result.current.ready).toBe(true));
  return { ...hook, initialProps };
}

test('files are saved one after the other until the user gives up', async () => {
  const { result } = await openFiles();
  // Answering `false` stands for a user who closes the dialog at the second file.
  const saveFile = vi.fn(async (_uri: string, name: string) => name !== '2.pdf');
  Object.assign(savingModule(), { saveFile });
  await act(() => result.current.act('save', [first, first, second, files[2]!]));
  // `first` was passed twice but saved once, and the third file is never offered. The one saved
  // file is enough for the notice.
  expect(saveFile.mock.calls.map(([, name]) => name)).toEqual(['1.pdf', '2.pdf']);
  expect(result.current.notice).toBe(t('Сохранено'));
});

test('a phone asks for a folder once, and tells how many files are in it when there is no room for all', async () => {
  const { result } = await openFiles();
  const add = vi.fn(async (uri: string) => {
    if (uri.endsWith('/3.pdf')) throw new Error('No space left on device');
  });
  const chooseFolder = vi.fn(async () => ({ add }));
  Object.assign(savingModule(), { chooseFolder });
  await act(() => expect(result.current.act('save', files)).rejects.toThrow('No space left'));
  // The third call is the one that fails, so the notice counts two although the action itself
  // rejects.
  expect(add).toHaveBeenCalledTimes(3);
  expect(chooseFolder).toHaveBeenCalledOnce();
  expect(result.current.notice).toBe(t('Сохранено: {0}', [2]));
});

test('what was removed here can be neither shared nor shown', async () => {
  const { result, initialProps } = await openFiles();
  await act(() => result.current.remove([first]));
  expect([...result.current.removed]).toEqual([`me:${first.id}`]);
  // One removed file is enough to refuse the whole share, even with `second` still there.
  await expect(result.current.act('share', [second, first])).rejects.toThrow(
    'Файл больше недоступен. Обновите список.',
  );
  await act(() => result.current.act('locate', [second]));
  expect(initialProps.onLocate).toHaveBeenCalledWith(second);
});

test('a share that is ready too late for its chat is given up', async () => {
  const { result, rerender, initialProps } = await openFiles();
  // Holds back the answer whether sharing is available, so that the chat can change in between.
  let answer = (_: boolean) => {};
  vi.spyOn(shareSheet, 'available').mockReturnValue(new Promise(resolve => (answer = resolve)));
  const sharing = result.current.act('share', [first]);
  // Another peer gives the hook a new scope, while the share that is waiting belongs to the old
  // one.
  rerender({ ...initialProps, peer: 'd'.repeat(64) });
  answer(true);
  await expect(sharing).rejects.toThrow('Диалог закрыт.');
  expect(shareSheet.shared).toEqual([]);
});
