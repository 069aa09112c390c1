/*
 * Checks how prepared media is saved, found, replaced and removed, with files held in memory. Each
 * test starts from a new 1000-byte attachment in a received message, which `save` uses unless told
 * otherwise. Most results are read from the names of the files left behind: one media file beside
 * its record, or nothing at all.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import type { Attachment } from '@/core/formats/attachment';
import { files } from '@/platform/files.memory';
import {
  device,
  duringWrite,
  emptyDeviceBeforeEach,
  fileOf,
  id,
  onFullDisk,
  peer,
  switchedOffAfter,
} from './media-device.fixture';
import {
  clearPreparedMediaOwner,
  invalidatePreparedMedia,
  invalidatePreparedMediaScope,
  loadPreparedMedia,
  type PreparedMediaContext,
  savePreparedMedia,
  watchPreparedMediaRemoval,
} from './prepared-media';
import type { MediaMessage } from './prepared-media-identity';

emptyDeviceBeforeEach();

const RECORD = 'record.json';
const scope = `personal:${peer}`;
let context: PreparedMediaContext;
let attachment: Attachment;
let bytes: Uint8Array;
let message: MediaMessage;

beforeEach(async () => {
  context = { identity: await getIdentity(), scope, assertAvailable: async () => {} };
  ({ attachment, bytes } = await fileOf(1000));
  message = { id, from: 'peer', attachment };
});

const save = (of = message, within = context) => savePreparedMedia(within, of, bytes, 'Имя.txt');
/**
 * To be called only after a save: with no such file the result is undefined, in spite of the type.
 */
const fileAt = (end: string) => [...files.held.keys()].find(uri => uri.endsWith(end))!;
/**
 * Sorted, so "media-…" comes before "record.json" in whatever order they were written.
 */
const names = () => [...files.held.keys()].map(uri => uri.slice(uri.lastIndexOf('/') + 1)).sort();

test('the same media is prepared once, also by two who begin together', async () => {
  // Both look for a file before either has written one. Between the look at `writers` and the new
  // entry in it there is no await, so one call writes while the other waits and then finds that
  // file.
  const [one, other] = await Promise.all([save(), save()]);
  expect(other.uri).toBe(one.uri);
  expect((await save()).uri).toBe(one.uri);
  expect(await files.read(one.uri)).toEqual(bytes);
  expect(names()).toEqual([expect.stringMatching(/^media-[0-9a-f]{32}\.bin$/), RECORD]);
  // `savePreparedMedia` gives back the name it was handed, loading gives the one in the message.
  expect(await loadPreparedMedia(context, message)).toEqual({ ...one, name: attachment.name });
});

test('a file is taken only for exactly the media that it was prepared from', async () => {
  const { uri } = await save();
  const found = async (of: MediaMessage, within = context) => (await loadPreparedMedia(within, of)) !== undefined;
  expect(await found(message)).toBe(true);
  expect(await found({ ...message, attachment: { ...attachment, digest: 'd'.repeat(64) } })).toBe(false);
  expect(await found({ ...message, from: 'me' })).toBe(false);
  // With no `firstRevision` given, only revision "2" is accepted, and the record was signed with
  // the empty one.
  expect(await found(message, { ...context, revision: '2' })).toBe(false);
  expect(await found(message, { ...context, scope: `group:${id}` })).toBe(false);

  const held = files.held.get(uri)!;
  // The size stays the same: the time alone, off by half a unit, is enough to reject the file.
  held.modified += 0.5;
  expect(await found(message)).toBe(false);
  expect((await save()).uri).not.toBe(uri);
  expect(names().length).toBe(2);

  const record = fileAt(RECORD);
  // The sealed text itself is untouched. The added 8192 spaces push it over `LONGEST_RECORD`, so
  // it is refused by its size before it is decrypted.
  await files.write(record, `${await files.readText(record)}${' '.repeat(8192)}`);
  expect(await found(message)).toBe(false);
});

// Three ways to make the lookup fail while the old file still exists: another signature, an
// unreadable record, another file time. The first changes the shared `context` in place, so the
// next `save()` sees it too.
test.each<[string, (context: PreparedMediaContext) => unknown]>([
  ['its message has another place', context => Object.assign(context, { revision: '2' })],
  ['its record is damaged', () => files.write(fileAt(RECORD), '{}')],
  ['it looks changed', () => files.held.get(fileAt('.bin'))!.modified++],
])('whoever shows a file keeps it, though it is written anew because %s', async (_, spoil) => {
  const { uri } = await save();
  const letGo = [1, 2].map(() => watchPreparedMediaRemoval(context, message, () => {}));
  await spoil(context);
  const next = await save();
  expect(next.uri).not.toBe(uri);
  letGo[0]!();
  // Letting go twice must count once, or the first viewer would also release the file for the
  // second.
  letGo[0]!();
  expect(await files.read(uri)).toEqual(bytes);
  letGo[1]!();
  // The function that lets go doesn't wait for the deletion, so the test has to.
  await vi.waitFor(() => expect(names()).toEqual([next.uri.split('/').at(-1), RECORD]));
});

test('a recording has the ending of its type', async () => {
  const voice = { mime: 'audio/ogg', duration: 5, bytes: 1000 } as const;
  // The message has no digest to hold the bytes against; only their number, 1000, must agree.
  await save({ id, from: 'me', voice });
  expect(await loadPreparedMedia(context, { id, from: 'me', voice })).toMatchObject({
    uri: expect.stringMatching(/\.ogg$/),
    name: 'voice.ogg',
  });
});

test('a switched-off device has the whole file or none, and the next attempt leaves no other', async () => {
  // Each round lets one more step land than the round before, until the save gets through.
  for (let landed = 0, isDone = false; !isDone; landed++) {
    isDone = await switchedOffAfter(landed, () => save());
    const found = await loadPreparedMedia(context, message);
    if (isDone) expect(found).toBeDefined();
    if (found) expect(await files.read(found.uri)).toEqual(bytes);
    // Another type means another signature, so this save has to write instead of returning what
    // the broken round left. The ".bin" file of that round must then be gone.
    await save({ ...message, attachment: { ...attachment, mime: 'application/pdf' } });
    expect(names()).toEqual([expect.stringMatching(/\.pdf$/), RECORD]);
    files.held.clear();
  }
});

test('a full disk says so and leaves what was there', async () => {
  const before = await save();
  // The changed type forces a real write; with the same message the existing file would simply be
  // returned.
  const failure = await onFullDisk(() => save({ ...message, attachment: { ...attachment, mime: 'image/png' } }));
  expect(failure).toEqual(new Error('database or disk is full (13)'));
  // The old record is replaced only after the new file is whole, so it still names the old file
  // here.
  expect(await loadPreparedMedia(context, message)).toMatchObject({ uri: before.uri });
});

// Write 0 is the media file, write 1 its record.
test.each([0, 1])('media that is removed while write %i is under way is gone for good', async at => {
  for (const remove of [
    () => invalidatePreparedMedia(context.identity, scope, message),
    () => invalidatePreparedMediaScope(context.identity, scope),
    () => clearPreparedMediaOwner(context.identity.publicKey),
  ]) {
    let removal: Promise<void> | undefined;
    // The removal is kept, not awaited: it queues behind the very write that is under way, and if
    // that write waited for it, neither would end.
    duringWrite(at, () => {
      removal = remove();
    });
    // The cancelled writer and the guarded context both notice a removal, each in its own words.
    await expect(save()).rejects.toThrow(/Загрузка отменена|Медиа удалено/);
    await removal;
    expect(names()).toEqual([]);
    // A removal stops only what began before it: a new save starts from the raised count and goes
    // through.
    expect((await save()).uri).toBeDefined();
    await remove();
  }
});

test('whoever holds the file open is told, and a chat that is current again keeps its files', async () => {
  // It throws to show that a failing callback doesn't keep the files from being deleted.
  const told = vi.fn(() => {
    throw new Error('busy');
  });
  const stop = watchPreparedMediaRemoval(context, message, told);
  await save();
  await invalidatePreparedMedia(context.identity, scope, { ...message, from: 'me' });
  // A chat that is no longer to be cleared is left before anything is counted, cancelled or told.
  await invalidatePreparedMediaScope(context.identity, scope, () => false);
  expect([told.mock.calls.length, names().length]).toEqual([0, 2]);
  // The key of the chat is among the three that the watcher compares, so removing the whole chat
  // reaches it as well.
  await invalidatePreparedMediaScope(context.identity, scope);
  expect([told.mock.calls.length, names().length]).toEqual([1, 0]);
  stop();
  await invalidatePreparedMedia(context.identity, scope, message);
  expect(told).toHaveBeenCalledTimes(1);
});

// The first two cases carry a second fault that would give another message, which fixes the order
// of the checks: profile, message, then chat. A scope of 257 is one over the limit.
test.each<[string, Partial<PreparedMediaContext>, Partial<MediaMessage>]>([
  ['Неверный профиль.', { identity: { publicKey: '0'.repeat(64), secretKey: '', historyKey: '' } }, { id: 'x' }],
  ['Неверное сообщение.', { scope: '' }, { id: '../../1' }],
  ['Неверный диалог.', { scope: 'x'.repeat(257) }, {}],
  ['Неверное аудиосообщение.', {}, { attachment: undefined }],
])('%s', async (text, changedContext, changedMessage) => {
  await expect(save({ ...message, ...changedMessage }, { ...context, ...changedContext })).rejects.toThrow(text);
  // All of these fail before the first write, so neither a file nor a blob may be left.
  expect([names(), device.blobs.size]).toEqual([[], 0]);
});
