/*
 * Runs saving, receiving, loading and removing a message's file on in-memory stores, and breaks
 * each of them off or damages what it left. The tests share one file, built once on import:
 * `receive` brings in its parts through `partOf`, `load` joins them as a reader would, and
 * `stored` with `files.held` shows what remains as blobs and as plain prepared files. Own files go
 * through `saveAttachment` and are loaded as 'me', received ones as 'peer', so the two never share
 * keys.
 */
import { expect, test } from 'vitest';
import { digestFile, encodeMediaBase64 } from '@/core/crypto/codecs';
import { encryptLocal } from '@/core/crypto/local-sealing';
import { nativeProfile, random } from '@/core/crypto/profile/native-profile';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { setPairState } from '@/core/storage/history/pair-state';
import { files } from '@/platform/files.memory';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { type ReceiveOptions, receiveAttachment } from './attachment-receive';
import { attachmentPrefix, loadAttachment, loadFilePart, removeAttachment, saveAttachment } from './attachment-store';
import { attachmentBlobs } from './blob-store';
import { device, emptyDeviceBeforeEach, fileOf, id, onFullDisk, peer, switchedOffAfter } from './media-device.fixture';

emptyDeviceBeforeEach();

/**
 * Four parts: three full ones and a last one of a single byte, so index 3 covers the short end of
 * the file.
 */
const { attachment, bytes } = await fileOf(3 * FILE_PART_BYTES + 1);
const partOf = (index: number) =>
  encodeMediaBase64(bytes.subarray(index * FILE_PART_BYTES, (index + 1) * FILE_PART_BYTES));
/**
 * Delivers the missing parts last to first, so a receiver that counts on ascending order would
 * fail here.
 */
const inGroups: ReceiveOptions = {
  async readGroup(missing, _signal, _assertCurrent, _process, deliver) {
    for (const index of [...missing].reverse()) await deliver(index, partOf(index));
  },
};

/**
 * Gives the indexes that were asked for one by one. Parts that a `readGroup` delivers don't pass
 * through here, so the list says nothing about them.
 */
async function receive(options: ReceiveOptions = {}, readPart = async (index: number) => partOf(index)) {
  const fetched: number[] = [];
  await receiveAttachment(
    device.identity,
    peer,
    id,
    attachment,
    index => {
      fetched.push(index);
      return readPart(index);
    },
    options,
  );
  return fetched;
}

const load = (from: 'me' | 'peer' = 'peer') => loadAttachment(device.identity, peer, from, id, attachment);
const stored = () => attachmentBlobs.keys(attachmentPrefix(device.identity, peer, 'peer', id));
const partKey = (index: number, from: 'me' | 'peer' = 'peer') =>
  `${attachmentPrefix(device.identity, peer, from, id)}part:${index}`;

// The sizes lie around the borders of a part: nothing, one byte, exactly one part, and one byte
// that spills into a second.
test.each([0, 1, FILE_PART_BYTES, FILE_PART_BYTES + 1])('a file of %i bytes comes back as it was', async size => {
  const file = await fileOf(size);
  await saveAttachment(device.identity, peer, id, file.attachment, file.bytes);
  // The first load joins the parts and saves the prepared file; the second finds that file and
  // reads it instead.
  for (const _ of ['from its parts', 'from the prepared file']) {
    const loaded = await loadAttachment(device.identity, peer, 'me', id, file.attachment);
    expect([loaded.meta, await digestFile(loaded.bytes)]).toEqual([file.attachment, file.attachment.digest]);
  }
  const last = file.attachment.parts - 1;
  expect(await loadFilePart(device.identity, peer, 'me', id, file.attachment, last)).toBe(
    encodeMediaBase64(file.bytes.subarray(last * FILE_PART_BYTES)),
  );
});

test.each<[string, ReceiveOptions, ReceiveOptions]>([
  ['part by part', {}, {}],
  ['in groups', inGroups, inGroups],
  ['while it is uploaded', { commit: async () => {} }, { resume: true }],
])('a device that is switched off while it receives a file %s goes on where it stopped', async (_, first, next) => {
  // Each round lets one more step land before the switch-off, until a run gets through, so the
  // break falls at every point in turn.
  for (let landed = 0, isDone = false; !isDone; landed++) {
    isDone = await switchedOffAfter(landed, () => receive(first));
    const loaded = await load().catch((failure: Error) => failure.message);
    if (typeof loaded === 'string') {
      // A half-received file must look absent or still uploading, never damaged.
      expect(loaded).toMatch(/^Файл (отсутствует на этом устройстве|ещё загружается)\.$/);
      expect(isDone).toBe(false);
      // The fence of an unfinished upload lies under the same prefix, so only keys with `:part:`
      // count as parts.
      const held = (await stored()).filter(key => key.includes(':part:')).length;
      const fetched = await receive(next);
      // What was stored before the break isn't fetched again: with one of four parts held, three
      // are asked for.
      if (!next.readGroup) expect(fetched.length).toBe(attachment.parts - held);
    }
    expect(await digestFile((await load()).bytes)).toBe(attachment.digest);
    // The next round has to start from an empty device, or it would find these parts and prove
    // nothing.
    await removeAttachment(device.identity, peer, 'peer', id);
    expect([await stored(), files.held.size]).toEqual([[], 0]);
  }
});

test('an own file is stored whole or not at all, and stays when it is stored again in vain', async () => {
  const save = () => saveAttachment(device.identity, peer, id, attachment, bytes);
  for (let landed = 0, isDone = false; !isDone; landed++) {
    device.blobs.clear();
    isDone = await switchedOffAfter(landed, save);
    const loaded = await load('me').catch((failure: Error) => failure.message);
    // A save that was broken off may not leave a file that loads, and one that finished must.
    expect(isDone).toBe(typeof loaded !== 'string');
  }
  keyValueStore.entries.set(`roda.media-removed.v1:${device.identity.publicKey}:${peer}:me:${id}`, '1');
  await expect(save()).rejects.toThrow('Файл удалён на этом устройстве.');
  keyValueStore.entries.clear();
  // Saving again compares each stored part with the new text and skips equal ones, so it writes
  // nothing and a full disk doesn't matter.
  expect(await onFullDisk(save)).toBeUndefined();
  expect(await digestFile((await load('me')).bytes)).toBe(attachment.digest);

  // Now one part has to be written, so the disk error comes up. It must reach the caller even if
  // the cleanup after it fails as well.
  await attachmentBlobs.remove(partKey(2, 'me'));
  expect(await onFullDisk(save)).toEqual(new Error('database or disk is full (13)'));
  // One byte short, so the length check already refuses it before any part is touched.
  const wrong = saveAttachment(device.identity, peer, id, attachment, bytes.subarray(1));
  await expect(wrong).rejects.toThrow('Размер или контрольная сумма файла не совпадает.');
});

test('a damaged part costs that part only', async () => {
  await receive();
  // Without a prepared file, the load below has to read the parts themselves.
  files.held.clear();
  // A sealed record with the right content still counts as a sound part, though new parts are
  // written in the plain form.
  await attachmentBlobs.set(partKey(1), encryptLocal({ index: 1, base64: partOf(1) }, device.identity, random));
  // Opens without trouble, but its text holds three bytes where a full part belongs.
  await attachmentBlobs.set(partKey(2), encryptLocal({ index: 2, base64: 'AAAA' }, device.identity, random));
  await expect(load()).rejects.toThrow('Повреждённый фрагмент файла.');
  expect(await receive()).toEqual([2]);

  // This record can't be opened at all. By default that stops the receiving and leaves the record
  // as it is; only with `strict: false` is the part fetched anew.
  await attachmentBlobs.set(partKey(0), 'torn');
  await expect(receive()).rejects.toThrow('Не удалось прочитать локальную историю.');
  expect(await attachmentBlobs.get(partKey(0))).toBe('torn');
  expect(await receive({ strict: false })).toEqual([0]);
  // The last character of this text has bits that belong to no byte.
  const loose = async () => `${partOf(3).slice(0, -3)}h==`;
  // The part is one byte, so its text is two characters and `==`. The `h` stands for 33, binary
  // 100001, whose last four bits should be zero.
  await attachmentBlobs.remove(partKey(3));
  await expect(receive({}, loose)).rejects.toThrow('Повреждённый фрагмент файла.');
  expect(await attachmentBlobs.get(partKey(3))).toBeNull();
});

test('a damaged prepared file is made anew from the parts', async () => {
  await receive();
  await load();
  const prepared = [...files.held.values()].find(({ content }) => content.length === attachment.bytes)!;
  // One flipped bit keeps the length, so only the digest can tell that the file is damaged.
  prepared.content[0]! ^= 1;
  for (const _ of ['from the parts', 'from the new file']) {
    expect(await digestFile((await load()).bytes)).toBe(attachment.digest);
  }
});

test('another file than the one announced leaves nothing behind', async () => {
  // Part 0 in place of part 1 is sound and of the right length, so the fault shows only in the
  // digest of the whole file.
  const wrong = receive({}, async index => (index === 1 ? partOf(0) : partOf(index)));
  await expect(wrong).rejects.toThrow('Контрольная сумма файла не совпадает.');
  expect([await stored(), files.held.size]).toEqual([[], 0]);
});

// The title of each row is the error it expects. Index 9 lies outside the parts 0 to 3; the second
// reader delivers one part and returns as if it were done.
test.each<[string, ReceiveOptions['readGroup']]>([
  ['Фрагмент относится к другому файлу.', (_missing, _signal, _check, _process, deliver) => deliver(9, partOf(0))],
  [
    'Получены не все фрагменты файла.',
    ([first], _signal, _check, _process, deliver) => deliver(first!, partOf(first!)),
  ],
])('%s', async (text, readGroup) => {
  await expect(receive({ readGroup })).rejects.toThrow(text);
});

test.each<[string, () => unknown]>([
  [
    'Файл удалён на этом устройстве.',
    () =>
      keyValueStore.entries.set(
        `roda.history.v1:${device.identity.publicKey}:${peer}:vps-relay:deleted:peer:${id}`,
        'mark',
      ),
  ],
  ['Медиа удалено.', () => removeAttachment(device.identity, peer, 'peer', id)],
  ['Профиль изменился. Откройте файл заново.', () => nativeProfile.changed()],
  [
    'Контакт удалён.',
    () => setPairState(device.identity.publicKey, peer, { epoch: '1', active: false, cleaned: true }),
  ],
])('nothing is stored of a file after: %s', async (text, change) => {
  // The change happens while a part is being fetched, after the receiving has begun, so a check at
  // the start alone wouldn't notice it.
  const late = receive({}, async index => {
    await change();
    return partOf(index);
  });
  await expect(late).rejects.toThrow(text);
  expect([await stored(), files.held.size]).toEqual([[], 0]);
  // Otherwise a removed contact would be so for the other tests too.
  await setPairState(device.identity.publicKey, peer, { epoch: '1', active: true, cleaned: true });
});
