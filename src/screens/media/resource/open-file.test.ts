import { afterEach, expect, test, vi } from 'vitest';
import type { Attachment } from '@/core/formats/attachment';
import { temporaryCacheSnapshot } from '@/core/storage/cache/temporary-cache';
import { provideNativeModule } from '@/native/find-module.memory';
import { files } from '@/platform/files.memory';
import { mediaViewerVisible } from '@/ui/kit/windows/chat-cover';
import { saveCopy } from './external-copy';
import { openNativeMedia } from './open-file';

afterEach(() => provideNativeModule('ZidaZiver', null));

const attachment = { name: '../Tickets.pdf', mime: '', bytes: 3 } as Attachment;
const copies = () => [...files.held.keys()].filter(uri => uri.startsWith(files.cache));

test('another app gets a copy for a day, and none stays when nobody takes it', async () => {
  const uri = `${files.documents}media-1.bin`;
  await files.write(uri, 'pdf');
  const openFile = vi.fn().mockRejectedValueOnce(new Error('No app'));
  provideNativeModule('ZidaZiver', { openFile });
  await expect(openNativeMedia(uri, attachment)).rejects.toThrow('Не удалось открыть файл.');
  expect([copies(), (await temporaryCacheSnapshot()).entries, mediaViewerVisible()]).toEqual([[], [], false]);

  await openNativeMedia(uri, attachment);
  const [copy, mime] = openFile.mock.lastCall!;
  expect([copy, mime]).toEqual([expect.stringMatching(/\/[^/]+Tickets\.pdf$/), 'application/octet-stream']);
  expect(await files.readText(copy)).toBe('pdf');
  expect((await temporaryCacheSnapshot()).entries).toMatchObject([{ bytes: 3, leases: 0, preserveUntilExpiry: true }]);
});

test('a file is saved under the name that people know', async () => {
  const uri = `${files.documents}media-1.bin`;
  await files.write(uri, 'pdf');
  const saveFile = vi.fn(async (_uri: string, _name: string, _mime: string) => false);
  provideNativeModule('ZidaZiver', { saveFile });
  await saveCopy(uri, 'Tickets.pdf', 'application/pdf');
  // The system's sheet goes by the address, and whoever was chosen there reads it later.
  const [copy, ...rest] = saveFile.mock.lastCall!;
  expect([copy.split('/').at(-1), ...rest]).toEqual(['Tickets.pdf', 'Tickets.pdf', 'application/pdf']);
  expect(await files.readText(copy)).toBe('pdf');
});

test('of a file that was saved into a chosen folder no copy stays', async () => {
  const uri = `${files.documents}media-1.bin`;
  await files.write(uri, 'pdf');
  const held = copies();
  const add = vi.fn(async (copy: string) => expect(await files.readText(copy)).toBe('pdf'));
  provideNativeModule('ZidaZiver', { chooseFolder: async () => ({ add }) });
  await saveCopy(uri, 'Tickets.pdf', 'application/pdf');
  expect(add).toHaveBeenCalledOnce();
  expect(copies()).toEqual(held);
});

test('what a browser reads where it lies takes no room from the photos of the chats', async () => {
  const uri = `${files.documents}media-1.bin`;
  await files.write(uri, 'film');
  const { bytes } = await temporaryCacheSnapshot();
  vi.spyOn(files, 'borrow').mockResolvedValueOnce();
  await openNativeMedia(uri, attachment);
  expect((await temporaryCacheSnapshot()).bytes).toBe(bytes);
});
