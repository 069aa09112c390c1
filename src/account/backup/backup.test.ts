/*
 * Takes filled profiles through a backup and back on a phone held in memory. A profile is saved to
 * an archive, its bytes are read out, and the same device is emptied to act as the new phone,
 * where the archive is picked, inspected and then restored. Device, file store and streaming
 * provider are shared state, so the bytes have to be in hand before the reset. The failure cases
 * look at what is left on the device as well as at the error.
 */
import { beforeEach, expect, test } from 'vitest';
import { copyOfDevice, device, resetDevice, withFailingWrite } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { lettersKey } from '@/core/crypto/profile/stored-keys';
import { applyLanguage } from '@/core/i18n/language';
import { attachmentBlobs, voiceBlobs } from '@/core/storage/media/blob-store';
import { draftStores } from '@/model/letters/drafts/draft-stores';
import { saveSocialLetter } from '@/model/letters/letter-store';
import {
  loadLocalChatMediaV2,
  loadLocalChatMessages,
  provideStreamingVideos,
} from '@/model/messages/local/chat-loaders';
import { files } from '@/platform/files.memory';
import { draftPhoto, fillPhone, film, foundOnPhone, hexOf } from './full-profile.fixture';
import { prepareSocialBackup } from './prepare';
import { inspectBackupFile, restoreBackupFile } from './restore';

/**
 * Its 17 characters lie within the 10 to 1024 that `derive` accepts.
 */
const PASSWORD = 'three quiet words';
const PICKED = `${files.cache}picked.roda`;

// Failures are matched by their Russian text, and the one about too many files goes through `t`.
beforeEach(() => applyLanguage('ru'));

const leftovers = () => [...files.held.keys()].filter(uri => uri.includes('rivu-backup-'));

/** A new phone on which the file was picked. */
async function newPhoneWith(bytes: Uint8Array): Promise<void> {
  // The reset comes first, so that the profile starts up on an empty device and the picked file is
  // written after it.
  resetDevice();
  provideStreamingVideos(() => undefined);
  await nativeProfile.initialize();
  await files.write(PICKED, bytes);
}

test('a lost phone comes back record by record', async () => {
  const identity = await fillPhone({ contacts: 200, messages: 100, photos: 4 });
  const before = await foundOnPhone(identity);
  const shares: number[] = [];
  const backup = await prepareSocialBackup(PASSWORD, { progress: share => shares.push(share) });
  // Equal to its own sorted copy means that progress never goes back. The comparator is needed
  // because a plain sort compares numbers as text.
  expect(shares).toEqual([...shares].sort((one, other) => one - other));
  expect(shares.at(-1)).toBeCloseTo(1, 1);
  const bytes = await files.read(backup.uri);
  await backup.cleanup();
  expect(leftovers()).toEqual([]);

  await newPhoneWith(bytes);
  const inspected = await inspectBackupFile(PICKED, PASSWORD);
  expect(inspected.data).toMatchObject({ name: 'Анна', contacts: 200 });
  // Inspecting has opened the whole archive by now, yet nothing is stored before the restore.
  expect(device.disk.size).toBe(0);
  await restoreBackupFile(inspected);
  expect(await nativeProfile.getIdentity()).toEqual(identity);

  await draftStores.support.takeRestored(identity.publicKey);
  expect(await files.readText(draftPhoto(identity.publicKey))).toBe('AAAA');

  const after = await foundOnPhone(identity);
  const own = (key: string) => !/secure-activation|pending-commit|streamed-video|admin-import/.test(key);
  // The film was streamed on the old phone and comes back as stored parts, so these keys are the
  // only new ones allowed.
  const isFilm = (key: string) => key.includes(`me:${hexOf(3, 32)}:part`);
  for (const [key, value] of before) if (own(key)) expect(after.get(key), key).toBe(value);
  expect([...after.keys()].filter(key => !before.has(key) && !isFilm(key))).toEqual([]);
  const video = (await loadLocalChatMessages(hexOf(1))).find(message => message.mediaV2)!;
  const { uri } = await loadLocalChatMediaV2(hexOf(1), video);
  expect(Buffer.compare(await files.read(uri), film)).toBe(0);
});

test('files that are gone hold up no backup: it says from which chats they are missing', async () => {
  const { publicKey } = await fillPhone();
  const friend = hexOf(1);
  const before = (await loadLocalChatMessages(friend)).map(({ id }) => id);
  // One part is enough: without it the file cannot be put together again.
  await attachmentBlobs.remove(`file:${publicKey}:${friend}:me:${hexOf(2, 32)}:part:1`);
  await voiceBlobs.remove(`${publicKey}:${friend}:peer:${hexOf(1, 32)}`);
  await files.remove(`${files.documents}film`);
  // The film's own file is gone as well, so neither source can supply it.
  provideStreamingVideos(() => ({ resource: () => Promise.reject(new Error('There is no copy of this video')) }));
  const { uri, missing } = await prepareSocialBackup(PASSWORD);
  expect([...missing]).toEqual([['001', 4]]);

  await newPhoneWith(await files.read(uri));
  await restoreBackupFile(await inspectBackupFile(PICKED, PASSWORD));
  const after = await loadLocalChatMessages(friend);
  expect(after.map(({ id }) => id)).toEqual(before);
  // As if their files had been removed here.
  const marked = [`me:${hexOf(2, 32)}`, `me:${hexOf(3, 32)}`, `peer:${hexOf(1, 32)}`];
  for (const message of marked)
    expect(device.disk.has(`roda.media-removed.v1:${publicKey}:${friend}:${message}`)).toBe(true);
});

test('a contact who sends two recordings under one id, in a letter and in the chat, holds up no backup', async () => {
  const identity = await fillPhone();
  const voice = { mime: 'audio/webm', duration: 1, bytes: 9 } as const;
  const letter = { title: 'Listen', text: '', mode: 'support', time: 1, status: 'delivered', voice } as const;
  // Same peer and same id as the voice message that `fillPhone` puts in the chat, so both
  // recordings claim one name.
  await saveSocialLetter(identity, { id: hexOf(1, 32), peer: hexOf(1), from: 'peer', ...letter });
  const { uri } = await prepareSocialBackup(PASSWORD);
  await newPhoneWith(await files.read(uri));
  await restoreBackupFile(await inspectBackupFile(PICKED, PASSWORD));
  expect(device.disk.has(lettersKey(identity.publicKey))).toBe(true);
});

async function savedProfile(sizes: Parameters<typeof fillPhone>[0] = {}): Promise<Uint8Array> {
  await fillPhone(sizes);
  const backup = await prepareSocialBackup(PASSWORD);
  return files.read(backup.uri);
}

test('a wrong password, and a file that was cut or changed anywhere, change nothing', async () => {
  const bytes = await savedProfile();
  // Flips the lowest bit of one byte in a copy, which leaves `bytes` intact for the other cases.
  const changed = (at: number) => {
    const copy = bytes.slice();
    copy[at]! ^= 1;
    return copy;
  };
  // The middle of each eighth of the file: with 1600 bytes that is 100, 300 and so on up to 1500.
  const inside = Array.from({ length: 8 }, (_, part) => Math.floor(((part + 0.5) * bytes.length) / 8));
  // The offsets follow the layout. Byte 6 is in the 8 bytes of magic, past the four letters that
  // mark an archive; 9 is in the salt, 26 in the nonce, 40 in the first sealed record. A cut at 20
  // falls below the smallest archive of 52 bytes, while one at 60 passes that check and fails on a
  // record that reaches beyond the end. The added byte is found only after the end record.
  const cases: [file: Uint8Array, failure: string, password?: string][] = [
    [bytes, 'Неверный пароль или файл повреждён. Данные не изменены.', 'three quiet birds'],
    [bytes.slice(0, 20), 'Выберите полную копию'],
    [new Uint8Array([...bytes, 0]), 'Файл резервной копии повреждён или неполон.'],
    [changed(6), 'Формат полной резервной копии не поддерживается.'],
    ...[9, 26, 40, ...inside, bytes.length - 1].map((at): [Uint8Array, string] => [changed(at), 'Данные не изменены.']),
    ...[60, ...inside, bytes.length - 1].map((at): [Uint8Array, string] => [bytes.slice(0, at), 'Данные не изменены.']),
  ];
  for (const [file, failure, password = PASSWORD] of cases) {
    await newPhoneWith(file);
    await expect(inspectBackupFile(PICKED, password)).rejects.toThrow(failure);
    expect([...device.disk, ...device.secrets]).toEqual([]);
  }

  // It is held to what was inspected until the last record has come.
  await newPhoneWith(bytes);
  const inspected = await inspectBackupFile(PICKED, PASSWORD);
  await files.write(PICKED, changed(bytes.length - 300));
  await expect(restoreBackupFile(inspected)).rejects.toThrow('Данные не изменены.');
  // A blob may keep its key with an empty value, so only those that hold something count.
  expect([...device.disk, ...device.secrets, ...[...device.blobs].filter(([, value]) => value)]).toEqual([]);
  await files.write(PICKED, bytes);
  // A failed restore does not use up the inspection: with the right bytes back, the same one
  // works.
  await restoreBackupFile(inspected);
});

test('a restore is whole or has not happened, whichever write is the last', async () => {
  const bytes = await savedProfile({ contacts: 1, fileBytes: 1000 });
  await newPhoneWith(bytes);
  const inspected = await inspectBackupFile(PICKED, PASSWORD);
  const start = copyOfDevice();
  // With no limit nothing fails, and this run only counts the writes.
  const writes = await withFailingWrite(Number.POSITIVE_INFINITY, 'killed', () => restoreBackupFile(inspected));
  const whole = await foundOnPhone(inspected.data.copy.identity);
  expect(whole.size).toBeGreaterThan(20);
  const outcomes = new Set<number>();
  // Each round lets one more write land before the rest fail, then starts the profile again as
  // after a crash. A restore runs for every write, hence the small profile.
  for (let landed = 0; landed < writes; landed++) {
    resetDevice(start);
    await nativeProfile.initialize();
    await withFailingWrite(landed, 'killed', () => restoreBackupFile(inspected));
    await nativeProfile.initialize();
    const found = await foundOnPhone(inspected.data.copy.identity);
    outcomes.add(found.size);
    expect([0, whole.size]).toContain(found.size);
  }
  // Both outcomes must have occurred, or the check above would also pass if no interrupted restore
  // ever completed.
  expect(outcomes.size).toBe(2);
});

test('a full disk or a cancellation ends a backup at once, and leaves nothing of it', async () => {
  await fillPhone();
  const write = files.beforeWrite!;
  files.beforeWrite = uri => {
    if (uri.includes('rivu-backup-')) throw new Error('No space left on device');
  };
  await expect(prepareSocialBackup(PASSWORD)).rejects.toThrow('No space left on device');
  files.beforeWrite = write;
  const control = new AbortController();
  // Aborts from within the work, when part of the archive is already written.
  const progress = (share: number) => share > 0.5 && control.abort();
  const work = prepareSocialBackup(PASSWORD, { signal: control.signal, progress });
  await expect(work).rejects.toMatchObject({ name: 'AbortError' });
  // Polled, because the files may be removed a little after the promise rejects.
  await expect.poll(leftovers).toEqual([]);
});

test('whoever has more files than a backup holds hears of it before any is read', async () => {
  const { publicKey } = await fillPhone();
  const part = (index: number) => `file:${publicKey}:${hexOf(1)}:peer:${hexOf(9, 32)}:part:${index}`;
  // The sum is taken from the keys, so six letters pass for a full part. Part 0 is not counted:
  // 320 keys make 319 parts, and the profile's own files come on top.
  await Promise.all(Array.from({ length: 320 }, (_, index) => attachmentBlobs.set(part(index), 'unread')));
  // 75.0 is three quarters of the 100 MiB limit, as base64 turns 3 bytes into 4.
  const failure = /^Файлы чатов занимают 8\d\.\d МБ, а в копию их поместится 75\.0 МБ\./;
  await expect(prepareSocialBackup(PASSWORD)).rejects.toThrow(failure);
});
