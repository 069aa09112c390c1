/*
 * Drives the native streamed-video calls of a signed-in client, with plain functions in the place
 * of the native uploader and reader. Uploads and batch reads are judged by what those functions
 * are handed, and by what becomes of a result when the pairing or the authorization changes
 * meanwhile. Downloads are pulled item by item, so a test can change something between two items
 * and see the next one refused. Before each test the stored pairing and the client's `pairScope`
 * get the same epoch, since the download checks look at both.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { isAbortError } from '@/basics/abort';
import { setPairState } from '@/core/storage/history/pair-state';
import { signedInClient } from '@/net/test-server/signed-in-client';
import type { MediaV2DownloadRead } from './native-media-exchange';
import { checkedSecureMediaV2Path } from './secure-media-path';

const given = signedInClient();
const peer = 'a'.repeat(64);
const id = 'c'.repeat(32);
const epoch = 'd'.repeat(32);
const device = 'f'.repeat(32);
/**
 * 16 is the smallest `wireBytes` a batch accepts, so the 15 tried below is just under the limit.
 */
const segment = { index: 3, sealedRef: 'blob:1', wireBytes: 16 };
const uploaded = { ok: true, uploaded: [3], contiguousSegments: 0, segmentCount: 1 };
const common = { 'X-Roda-Client': 'android', 'X-Roda-Instance': 'e'.repeat(32), 'X-Rivu-Version': 'v178' };
const BATCH = 'application/vnd.rivu.media-v2-segments-v1';

const FOLDER = '/api/secure-messaging/v3/media-v2/';
const room = `device=${device}&id=${id}&room=${peer}`;
const uploadPath = `${FOLDER}segments?${room}`;
/**
 * The comma is bare here, while the ordinary read path has it as `%2C`. Both decode to the same
 * text, and the path check compares decoded values.
 */
const readPath = `${uploadPath}&sender=${device}&segments=1,2`;

const setPair = (active: boolean) => setPairState(given.owner, peer, { epoch, active, cleaned: true });
beforeEach(async () => {
  await setPair(true);
  given.client.pairScope = { peer, epoch };
});

test('the native side is told where a batch goes, and no more than it needs', async () => {
  const uploader = vi.fn(async () => uploaded);
  const { client, server } = given;
  expect(await client.putMediaV2OpaqueSegments(peer, id, [segment], uploader)).toEqual(uploaded);
  expect(uploader).toHaveBeenCalledWith({
    origin: server.url,
    path: '/api/media-v2/segments',
    headers: expect.objectContaining({ ...common, Authorization: `Bearer ${client.token}`, 'Content-Type': BATCH }),
    transferId: id,
    segments: [segment],
    signal: undefined,
  });
  // The first segment is valid, so one bad segment is enough to refuse a whole batch. The second
  // has index 1, not 3: a repeated index would be refused before the fault under test is reached.
  for (const wrong of [{ wireBytes: 15 }, { sealedRef: 'a\nb' }, { index: 4096 }, { data: '' }]) {
    await expect(
      client.putMediaV2OpaqueSegments(peer, id, [segment, { ...segment, index: 1, ...wrong }], uploader),
    ).rejects.toThrow('Неверный нативный пакет сегментов видео.');
  }
  expect(uploader).toHaveBeenCalledTimes(1);
});

test('what was read for a contact that has gone meanwhile is released', async () => {
  const { client } = given;
  const discard = vi.fn();
  const reader = vi.fn(async () => ({ batch: 1 }));
  expect(await client.mediaV2OpaqueSegments(peer, id, [2, 1], reader, discard)).toEqual({ batch: 1 });
  const path = `/api/media-v2/segments?sender=${peer}&id=${id}&segments=2%2C1`;
  expect(reader).toHaveBeenCalledWith(expect.objectContaining({ path, indices: [2, 1] }));
  expect(discard).not.toHaveBeenCalled();

  // The pairing ends while the reader runs, so the check before it passes and the one after it
  // fails. That is the case in which a batch exists but may not be handed on.
  reader.mockImplementation(async () => {
    await setPair(false);
    return { batch: 2 };
  });
  // A failing `discard` must not hide why the batch was refused: the caller still gets the
  // contact's error.
  discard.mockRejectedValue(new Error('gone already'));
  await expect(client.mediaV2OpaqueSegments(peer, id, [1], reader, discard)).rejects.toThrow('Контакт удалён');
  expect(discard).toHaveBeenCalledExactlyOnceWith({ batch: 2 });
});

function readerOf(count: number) {
  const seen: { read?: MediaV2DownloadRead; isClosed: boolean } = { isClosed: false };
  async function* reader(read: MediaV2DownloadRead) {
    seen.read = read;
    try {
      // This reader heeds neither `read.end` nor the signal. When a download stops early in these
      // tests, it's the client's own checks that stopped it.
      for (let index = read.from; index < count; index++) yield index;
    } finally {
      seen.isClosed = true;
    }
  }
  return { seen, reader };
}

test('a download gives on what arrives', async () => {
  const { seen, reader } = readerOf(3);
  const items: number[] = [];
  // `end` is exclusive: from 1 up to 3 gives the segments 1 and 2.
  for await (const item of given.client.mediaV2Download(peer, id, 1, 3, reader)) items.push(item);
  expect(items).toEqual([1, 2]);
  expect(seen.read).toMatchObject({
    path: `/api/media-v2/download?sender=${peer}&id=${id}&from=1`,
    headers: { ...common, Accept: 'application/vnd.rivu.media-v2-download-v1' },
    end: 3,
  });
  // The signal is aborted after an ordinary end too, because the cleanup of the download runs in
  // every case.
  expect(seen.read!.signal!.aborted).toBe(true);
});

test.each<[string, () => unknown, (error: unknown) => boolean]>([
  ['its contact goes', () => setPair(false), error => String(error).includes('Контакт удалён')],
  ['the client closes', () => given.client.close(), isAbortError],
  [
    'the chat is opened anew',
    () => {
      // The contact stays the same and the stored pairing isn't touched, so only the comparison of
      // epochs can notice this.
      given.client.pairScope = { peer, epoch: id };
    },
    error => String(error).includes('Контакт или профиль изменился.'),
  ],
])('a download ends when %s', async (_name, change, isExpected) => {
  const { seen, reader } = readerOf(9);
  const download = given.client.mediaV2Download(peer, id, 0, 9, reader);
  // The first item is taken before the change, so the opening checks have passed. The next call
  // pulls item 1 from the reader and then refuses it, instead of giving it on.
  expect(await download.next()).toEqual({ done: false, value: 0 });
  await change();
  await expect(download.next()).rejects.toSatisfy(isExpected);
  expect(seen.isClosed).toBe(true);
});

test('a download is for the contact of the chat, and for some of its segments', async () => {
  const { reader } = readerOf(9);
  const { client } = given;
  // Doubling `id` gives 64 hex digits, a well-formed address that isn't the contact of the chat.
  // This fails at the call itself, while the range below is looked at when the first item is asked
  // for: with `end` 2, the highest `from` is 1.
  expect(() => client.mediaV2Download(id.repeat(2), id, 0, 1, reader)).toThrow('Неверный адрес потокового видео.');
  await expect(client.mediaV2Download(peer, id, 2, 2, reader).next()).rejects.toThrow('Неверный диапазон');
  const left = client.mediaV2Download(peer, id, 0, 9, reader);
  await left.next();
  expect(await left.return()).toEqual({ done: true, value: undefined });
});

test('a secure chat has the last word on its own video, before and after', async () => {
  const { client } = given;
  const uploader = vi.fn(async () => 'as it is');
  const authorize = vi.fn(async () => {});
  expect(await client.putSecureMediaV2OpaqueSegments(uploadPath, id, [segment], uploader, authorize)).toBe('as it is');
  // One check before the upload and one after it. Waiting for an endpoint would have added a
  // third.
  expect(authorize).toHaveBeenCalledTimes(2);

  const discard = vi.fn();
  const read = () => client.secureMediaV2OpaqueSegments(readPath, id, [1, 2], async () => 'batch', authorize, discard);
  expect(await read()).toBe('batch');
  // The first check passes and the second, after the reader, fails. The batch has been read by
  // then, so it must go to `discard`.
  authorize.mockResolvedValueOnce().mockRejectedValueOnce(new Error('moved on'));
  await expect(read()).rejects.toThrow('moved on');
  expect(discard).toHaveBeenCalledExactlyOnceWith('batch');

  const downloadPath = `${FOLDER}download?${room}&sender=${device}&from=1`;
  const { reader } = readerOf(3);
  const download = client.secureMediaV2Download(downloadPath, id, 1, 3, reader, authorize);
  expect(await download.next()).toEqual({ done: false, value: 1 });
  // `authorize` would still agree. The refusal comes from the owner check, which a secure download
  // repeats for each item.
  client.outboundOwner = peer;
  await expect(download.next()).rejects.toThrow('Профиль изменился. Откройте чат снова.');
  await expect(read()).rejects.toThrow('Профиль изменился. Откройте чат снова.');
});

const reads = { kind: 'read', indexes: [1, 2] } as const;
// A row without a failure text is a path that must pass. `//` and `/\` begin with a slash, yet a
// URL parser takes what follows as a host, so a look at the first character wouldn't do. A second
// `room` changes the list of keys, and `2,1` names the right segments in the wrong order. A lone
// `#` leaves the hash empty: the path passes and comes back without it.
test.each([
  [uploadPath, { kind: 'upload' }, undefined],
  [readPath, reads, undefined],
  [readPath.replace('1,2', '2,1'), reads, 'Неверные сегменты'],
  [`${readPath}&room=${peer}`, reads, 'Неверная привязка'],
  [`${readPath}&more=1`, reads, 'Неверная привязка'],
  [readPath.replace(id, device), reads, 'Неверная привязка'],
  [`https://rivu.test${readPath}`, reads, 'Неверный адрес'],
  [`//rivu.test${readPath}`, reads, 'Неверный адрес'],
  [`/\\rivu.test${readPath}`, reads, 'Неверный адрес'],
  [`${readPath}#`, reads, undefined],
  [`${readPath}#a`, reads, 'Неверный адрес'],
  [readPath.replace('segments?', 'download?'), reads, 'Неверный адрес'],
] as const)('the path of a secure video: %s', (path, use, failure) => {
  const check = () => checkedSecureMediaV2Path(path, id, use);
  if (failure) expect(check).toThrow(failure);
  else expect(check()).toBe(path.replace('#', ''));
});
