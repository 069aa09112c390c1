/*
 * Checks the limits that file transfers keep before anything is sent: the leave for large videos,
 * the numbering of parts, and the paths open to groups and stories. Most tests count the server's
 * requests, since a refusal must come without the request it forbids. The scripted policy reply
 * decides whether a large upload goes on.
 */
import { expect, test } from 'vitest';
import { replies } from '@/net/test-server/faulty-server';
import { signedInClient } from '@/net/test-server/signed-in-client';

const given = signedInClient();
const MB = 2 ** 20;
const id = 'b'.repeat(32);
const groupId = 'c'.repeat(32);
/**
 * Three parts are one too many for a contact's file, which takes two at once, yet fit a group's
 * limit of four.
 */
const parts = [0, 1, 2].map(part => ({ part, nonce: '1'.repeat(48), ciphertext: '2'.repeat(32) }));
const POLICY = '/api/video-file-policy';
const STREAM = '/api/groups/history/files/start';

// The limit itself is still ordinary: 20 MB asks nothing, one byte more asks first. A file without
// `mediaKind` doesn't ask at any size, and `finish` relies on the leave given at the start.
test.each([
  ['a video at the ordinary limit', '/api/files/start', { mediaKind: 'video', bytes: 20 * MB }, false],
  ['a large video', '/api/files/start', { mediaKind: 'video', bytes: 20 * MB + 1 }, true],
  ['a large file', '/api/files/start', { bytes: 21 * MB }, false],
  ['a large video for a group', STREAM, { mediaKind: 'video', bytes: 21 * MB }, true],
  ['the end of a streamed one', STREAM, { mediaKind: 'video', bytes: 21 * MB, stream: 'finish' }, false],
])('%s', async (_name, path, body, asksFirst) => {
  // This one answer serves both the policy request and the start; its 22 MB leave room for the 21
  // MB rows.
  given.server.answer(replies({ version: 1, revision: 1, maxFileBytes: 22 * MB }));
  await given.client.mediaStartRequest(path, body);
  expect(given.server.requests.map(({ path }) => path)).toEqual(asksFirst ? [POLICY, path] : [path]);
});

test.each([
  [replies({}, 404), 'Для отправки видео больше 20 МБ требуется обновление сервера Rivu.'],
  [replies({}, 500), 'Сервер недоступен.'],
  [replies({ version: 1, revision: 1, maxFileBytes: 20 * MB }), 'Размер видео превышает'],
])('a large video stays here without the server’s leave (%#)', async (answer, failure) => {
  given.server.answer(answer);
  const box = { nonce: '', ciphertext: '' };
  // 21 MB in 84 parts makes 256 KiB a part.
  await expect(given.client.beginFile('a'.repeat(64), id, 21 * MB, 84, box, 'video')).rejects.toThrow(failure);
  // The one request is the policy question; the start must not follow it.
  expect(given.server.requests).toHaveLength(1);
});

test('parts are numbered once', async () => {
  const { client, server } = given;
  const [first] = parts;
  for (const wrong of [[], parts, [first!, first!]]) {
    await expect(client.putFileParts(id, wrong)).rejects.toThrow('Неверный ответ сервера.');
  }
  // None, too many, a repeat, below zero, and 4294967296, which is one above the highest number
  // that can be read.
  for (const wrong of [[], [0, 1, 2], [3, 3], [-1], [2 ** 32]]) {
    await expect(client.fileParts('a'.repeat(64), id, wrong)).rejects.toThrow('Неверные фрагменты файла.');
  }
  expect(server.requests).toEqual([]);
  // Without `binary` the parts leave as plain JSON fields.
  await client.putFileParts(id, [first!]);
  expect(given.sent()).toEqual({ id, parts: [first] });
});

test('a group takes up to four parts at once', async () => {
  const { client, server } = given;
  await client.putGroupFileParts(groupId, id, parts);
  expect(server.requests[0]).toMatchObject({
    path: `/api/groups/history/files/parts?groupId=${groupId}`,
    headers: { 'content-type': 'application/vnd.rivu.group-file-parts-4-v1' },
  });
  // Upper-case hex is no valid group id, so the address is refused.
  await expect(client.putGroupFileParts('C'.repeat(32), id, parts)).rejects.toThrow('Неверный адрес общего файла.');
});

// A shared prefix isn't enough: after `/api/groups` or `/api/stories` the path must end or go on
// with `/` or `?`.
test.each([
  ['/api/groups', true],
  ['/api/groups?directory=', true],
  ['/api/groups/leave', true],
  ['/api/groupsets', false],
  ['/api/stories?owner=1', true],
  ['/api/stories/view', true],
  ['/api/storiesque', false],
  ['/api/inbox', false],
])('groups and stories keep to their own paths: %s', async (path, isTheirs) => {
  const { client, server } = given;
  // Chosen by bare prefix, so that `/api/storiesque` reaches `storyRequest` and is refused there.
  const reply = path.startsWith('/api/stories') ? client.storyRequest(path) : client.groupRequest(path);
  if (isTheirs) await reply;
  else await expect(reply).rejects.toThrow(/^Неверный адрес/);
  expect(server.requests).toHaveLength(isTheirs ? 1 : 0);
});
