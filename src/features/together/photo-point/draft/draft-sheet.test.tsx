import { act, fireEvent, render, renderHook, screen, waitFor } from '@testing-library/react';
import { beforeEach, expect, test, vi } from 'vitest';
import { cached, jpeg } from '@/chat/media/prepare/photo.fixture';
import type { OpenChat } from '@/chat/open-chat';
import { applyLanguage } from '@/core/i18n/language';
import { pressAlertButton } from '@/platform/alert-dialog.memory';
import { files } from '@/platform/files.memory';
import { pickedNext } from '@/platform/media-picker.memory';
import { PhotoPointDraftSheet } from './draft-sheet';
import { useDraft } from './use-draft';

/** What is prepared waits until a test lets it go on. */
let goOn: () => void;
vi.mock('@/chat/media/quality/quality-settings', () => ({
  fetchMediaQualitySettings: () =>
    new Promise(resolve => {
      goOn = () => resolve({});
    }),
}));
vi.mock('@/chat/media/prepare/attachment', () => ({
  prepareNativeAttachment: async ({ uri }: { uri: string }) => {
    const bytes = await files.read(uri);
    return { meta: { name: 'router.jpg', mime: 'image/jpeg', bytes: bytes.length }, bytes };
  },
}));

beforeEach(async () => {
  const uri = `${files.cache}picked.jpg`;
  await files.write(uri, jpeg(40, 20, 99));
  pickedNext.media = [{ uri, name: 'router.jpg', size: 99 }];
});

const draw = () =>
  render(
    <PhotoPointDraftSheet
      chat={{ contextKey: '', publicKey: '', messages: [] } as unknown as OpenChat}
      recipientName="Boris"
      entries={[]}
      onExisting={() => {}}
      onSent={() => {}}
      onClose={() => {}}
    />,
  );
async function press(id: string): Promise<void> {
  const button = await screen.findByTestId(id);
  await act(async () => void fireEvent.click(button));
}
const nothingLeft = () => waitFor(() => expect(cached()).toEqual([]));

test('the copy of a photo goes with its page', async () => {
  const { unmount } = draw();
  await press('photo-point-gallery');
  await act(async () => goOn());
  await screen.findByTestId('photo-point-canvas');
  expect(cached()).toHaveLength(1);
  unmount();
  await nothingLeft();
});

test('a photo that comes after its page has gone leaves nothing', async () => {
  const { unmount } = draw();
  await press('photo-point-gallery');
  unmount();
  goOn();
  await nothingLeft();
});

test('a shot that comes too late leaves nothing', async () => {
  await files.remove(pickedNext.media[0]!.uri);
  const { unmount } = draw();
  await press('photo-point-camera');
  const shoot = await screen.findByTestId('photo-point-camera-capture');
  const write = vi.spyOn(files, 'write');
  fireEvent.click(shoot);
  unmount();
  await write.mock.results[0]!.value;
  await nothingLeft();
});

test('“back” asks before it throws away what was written about a photo', async () => {
  applyLanguage('ru');
  const close = vi.fn();
  const chat = { contextKey: '', publicKey: '', messages: [] } as unknown as OpenChat;
  const { result, unmount } = renderHook(() => useDraft(chat, () => {}, close));
  await act(async () => result.current.choose('gallery'));
  await act(async () => goOn());
  await waitFor(() => expect(result.current.photos).toHaveLength(1));
  act(() => result.current.write('Which socket?'));
  result.current.back();
  expect(close).not.toHaveBeenCalled();
  pressAlertButton('Удалить');
  expect(close).toHaveBeenCalledOnce();
  unmount();
});
