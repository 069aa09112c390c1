/*
 * Runs prepareMessageShare and prepareMessagesShare against in-memory files, share sheet and
 * native module, and follows the temporary copy that they make for other apps. The copy must go
 * after dispose() when nobody took it, stay once it was handed over, and last until a running save
 * has ended. Refusals are checked by their Russian messages. The sheet, the gallery permission and
 * the temporary cache are shared by the tests, so the hooks reset them around each one.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { giveWay } from '@/basics/pause';
import { applyLanguage, language } from '@/core/i18n/language';
import { clearTemporaryCache, temporaryCacheSnapshot } from '@/core/storage/cache/temporary-cache';
import { emptyDeviceBeforeEach, fileOf, id } from '@/core/storage/media/media-device.fixture';
import type { ChatMessage } from '@/model/messages/message-records';
import { provideNativeModule } from '@/native/find-module.memory';
import { savingModule } from '@/native/saving';
import { files } from '@/platform/files.memory';
import { galleryPermission } from '@/platform/gallery-permission.memory';
import { shareSheet } from '@/platform/share-sheet.memory';
import { chooseSaving } from '@/screens/media/resource/external-copy';
import { prepareMessageShare, prepareMessagesShare } from './message-share';

emptyDeviceBeforeEach();
// Emptied in place, so the sheet goes on recording into the same array.
beforeEach(() => shareSheet.shared.splice(0));
// A failed test must not pass its spies, its refused permission or its copies on to the next one.
afterEach(async () => {
  vi.restoreAllMocks();
  galleryPermission.willGrant = true;
  await clearTemporaryCache();
});

const text: ChatMessage = { id, from: 'peer', text: 'Hello', time: 1, status: 'delivered' };
/**
 * Copies for other apps carry this flag, so other entries of the cache don't disturb the counts.
 */
const kept = async () => (await temporaryCacheSnapshot()).entries.filter(entry => entry.preserveUntilExpiry);

test('the copy for another app stays only when that app has got it', async () => {
  const { attachment, bytes } = await fileOf(1000);
  const message = { ...text, attachment: { ...attachment, name: 'Plan of the house.pdf' } };
  const source = { attachmentData: async () => ({ meta: attachment, bytes }), voiceData: () => Promise.reject() };

  const unused = await prepareMessageShare(source, message);
  expect(await kept()).toHaveLength(1);
  // dispose() returns at once and deletes only after a promise has settled, hence the waiting
  // below.
  unused.dispose();
  await vi.waitFor(async () => expect(await kept()).toEqual([]));

  const used = await prepareMessageShare(source, message);
  // share() hands the copy over before the sheet opens, which is why the dispose() after it
  // deletes nothing.
  await used.share();
  used.dispose();
  const [{ uri }] = shareSheet.shared as [{ uri: string }];
  // The name has spaces, which an address holds encoded.
  expect(decodeURIComponent(uri)).toMatch(/\/Plan of the house\.pdf$/);
  expect(await files.read(uri)).toEqual(bytes);
  expect(await kept()).toHaveLength(1);
});

test.each(['for several files', 'for this one'])(
  'what is saved into a folder, chosen %s, comes there whole',
  async how => {
    const { attachment, bytes } = await fileOf(1000);
    const source = { attachmentData: async () => ({ meta: attachment, bytes }), voiceData: () => Promise.reject() };
    const share = await prepareMessageShare(source, { ...text, attachment: { ...attachment, kind: 'image' } });
    const add = vi.fn(async (uri: string) => {
      // Gives the dispose() below time to run before the copy is read.
      await giveWay();
      expect(await files.read(uri)).toEqual(bytes);
    });
    // Registered before the module is provided, so it is taken away even when an expectation
    // fails.
    onTestFinished(() => provideNativeModule('ZidaZiver', null));
    provideNativeModule('ZidaZiver', { chooseFolder: async () => ({ add }) });
    galleryPermission.willGrant = false;
    // Without an argument save() asks for the folder itself; otherwise it gets a choice made
    // beforehand, as when several messages are saved one after another.
    const isSaved = share.save!(how === 'for this one' ? undefined : (await chooseSaving())!);
    // Disposing earlier would meet the initial, already settled `saving`, and the copy would go
    // before the folder got it.
    await vi.waitFor(() => expect(add).toHaveBeenCalledOnce());
    // Its chat is left meanwhile.
    share.dispose();
    expect(await isSaved).toBe(true);
    await vi.waitFor(async () => expect(await kept()).toEqual([]));
  },
);

test('a text is shared where no file can be', async () => {
  // Neither a sheet for files nor a source is needed here: the text branch returns before both
  // checks.
  vi.spyOn(shareSheet, 'available').mockResolvedValue(false);
  await (await prepareMessageShare(undefined, text)).share();
  expect(shareSheet.shared).toEqual([{ text: 'Hello', title: undefined }]);
});

test('a film that can be played already, but has not come whole, is not passed on', async () => {
  const { attachment, bytes } = await fileOf(1000);
  const uri = `${files.cache}begun.mp4`;
  await files.write(uri, bytes);
  // The state alone decides: 'open' is refused before the resource is asked for, though all 1000
  // bytes lie there.
  const film = { ...text, attachment, mediaV2: { v: 2, state: 'open' } } as ChatMessage;
  const none = () => Promise.reject();
  const source = { attachmentData: none, voiceData: none, mediaV2Resource: async () => ({ uri, bytes: 1000 }) };
  await expect(prepareMessageShare(source, film)).rejects.toThrow('Файл ещё загружается.');
});

test('several files are shared together, and none when one message has no file', async () => {
  const { attachment, bytes } = await fileOf(1000);
  // Hides the imported `files` in this test. The names '1' and '2' end the addresses that are
  // expected below.
  const files = ['1', '2'].map(digit => ({
    ...text,
    id: digit.repeat(32),
    attachment: { ...attachment, name: digit },
  }));
  const source = { attachmentData: async () => ({ meta: attachment, bytes }), voiceData: () => Promise.reject() };
  // Two copies exist already when the text is reached as the third message; the failure has to
  // dispose of both.
  await expect(prepareMessagesShare(source, [...files, text])).rejects.toThrow('Выберите файлы для отправки.');
  await vi.waitFor(async () => expect(await kept()).toEqual([]));
  // The limit counts entries, not different files: the same one five times is 5 > 4.
  await expect(prepareMessagesShare(source, Array(5).fill(files[0]))).rejects.toThrow('не более 4 файлов');

  const shareFiles = vi.fn(async () => {});
  Object.assign(savingModule(), { shareFiles });
  const share = await prepareMessagesShare(source, files);
  // The title is looked up when share() runs, so a language changed after the preparation counts.
  // It is put back before the expectations, so a failing one leaves no English behind.
  const before = language();
  applyLanguage('en');
  await share.share();
  applyLanguage(before);
  share.dispose();
  const uris = [expect.stringMatching(/\/1$/), expect.stringMatching(/\/2$/)];
  expect(shareFiles).toHaveBeenCalledWith(uris, [attachment.mime, attachment.mime], 'Share');
  expect(await kept()).toHaveLength(2);
});
