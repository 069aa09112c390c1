/*
 * Checks the secure relay's operations through a signed-in client, against a test server that
 * records each request and gives scripted answers. The tests look both at what a call returns and
 * at the paths and bodies that reached the server, so a refusal that comes too late shows up as
 * well. They share `given` and count its requests from zero, which relies on the helper starting
 * every test afresh. The last scripted answer stays in use when more requests follow.
 */
import { expect, test } from 'vitest';
import { type Answer, replies } from '@/net/test-server/faulty-server';
import { signedInClient } from '@/net/test-server/signed-in-client';

/**
 * Ids made this way sort by their digit, so the order within a directory can be read from the
 * tests.
 */
const key = (digit: string) => digit.repeat(64);
const device = 'd'.repeat(32);
const PREFIX = '/api/secure-messaging/v3/';

const given = signedInClient();
const paths = () => given.server.requests.map(({ path }) => path.slice(PREFIX.length));

// `streams` shows that names are compared whole, and the path with `..` that it is not resolved
// first. `migration/ordinary-status` has a method of its own but is closed to callers with their
// own path.
test.each([
  [`${PREFIX}files/status?room=1`, true],
  [`${PREFIX}stream`, true],
  [`${PREFIX}streams`, false],
  [`${PREFIX}files/delete`, false],
  [`${PREFIX}migration/ordinary-status`, false],
  [`${PREFIX}policy/../../../account`, false],
  ['/api/inbox', false],
])('a caller with its own path: %s', async (path, isRoute) => {
  const reply = given.client.secureMessagingRequest(path);
  if (isRoute) expect(await reply).toEqual({ ok: true });
  else await expect(reply).rejects.toThrow('INVALID_SECURE_ROUTE');
  // A refused path must not reach the server at all.
  expect(given.server.requests).toHaveLength(isRoute ? 1 : 0);
});

test('a part of a secure file leaves as bytes', async () => {
  const box = { nonce: '1'.repeat(48), ciphertext: '2'.repeat(32) };
  await given.client.secureFilePartBinary(key('1'), device, device, 3, box);
  const [request] = given.server.requests;
  expect(request!.path).toBe(`${PREFIX}files/part?room=${key('1')}&device=${device}&id=${device}`);
  expect(request!.headers['content-type']).toBe('application/vnd.rivu.file-parts-v1');
  expect(String(request!.body.subarray(0, 4))).toBe('VSKP');
  // "1" is a hex digit, but a room needs 64 of them.
  await expect(given.client.secureFilePartBinary('1', device, device, 3, box)).rejects.toThrow('INVALID_SECURE_ROUTE');
});

test('a room is created once its ordinary chat is ready to move', async () => {
  const genesis = { creator: device, context: { kind: 'group' }, policy: { conversation: key('1') } };
  const relay = given.client.secureMessagingRelay();
  const ready = { ready: true, room: key('1'), prepared: key('5') };
  given.server.answer(replies(ready), replies({ created: true }));
  expect(await relay.create(genesis)).toEqual({ created: true });
  // The first request is the status check, with the creator as its device; `sent()` without a
  // number is the latest body.
  expect(given.sent(0)).toEqual({ device, context: genesis.context, policy: genesis.policy });
  expect(given.sent()).toEqual({ genesis, preparation: key('5') });

  // Each status breaks one condition and keeps the others: another room, a `ready` of 1 that is
  // not strictly true, a proof that is no 64-digit hex.
  for (const status of [
    { ...ready, room: key('2') },
    { ...ready, ready: 1 },
    { ...ready, prepared: '' },
  ]) {
    given.server.answer(replies(status));
    await expect(relay.create(genesis)).rejects.toThrow('Сначала завершите проверку старых очередей');
  }
  // The last refused status still answers here; the same check now ends in this caller's own text.
  await expect(relay.prepareInvitationReplacement(genesis, {})).rejects.toThrow('SECURE_MIGRATION_NOT_PREPARED');

  // With an attempt no status is asked for: the next request is already `create`.
  const again = { ...genesis, attempt: { id: device } };
  given.server.answer(replies({}));
  await relay.create(again);
  expect(given.sent()).toEqual({ genesis: again, replacement: device });
  // One for the first genesis and one for the repeated one; the refused statuses led to none.
  expect(paths().filter(path => path === 'create')).toHaveLength(2);
});

const page = (rooms: string[], more: object = {}): Answer =>
  replies({ rooms: rooms.map(digit => ({ id: key(digit) })), ...more });

test('the room directory is read to its end', async () => {
  // The count of the first page is kept, so 7 is expected and the 8 of the second page is ignored.
  given.server.answer(page(['1', '2'], { keyPackages: 7, nextAfter: key('2') }), page(['3'], { keyPackages: 8 }));
  expect(await given.client.secureRooms(device)).toEqual({
    rooms: [{ id: key('1') }, { id: key('2') }, { id: key('3') }],
    keyPackages: 7,
  });
  expect(paths()).toEqual([`rooms?device=${device}`, `rooms?device=${device}&after=${key('2')}`]);
});

test('one room is searched for, and asked for where the server knows how', async () => {
  const { roomHead } = given.client.secureMessagingRelay();
  // The first page lacks room 2, so the search goes on behind key 1. The second has it: room 3 is
  // left out, and the cursor it offers is not followed.
  given.server.answer(page(['1'], { nextAfter: key('1') }), page(['2', '3'], { nextAfter: key('3') }));
  expect((await roomHead(device, key('2'))).rooms).toEqual([{ id: key('2') }]);

  given.server.requests.length = 0;
  // The first reply reveals that single rooms can be asked for, so the search starts again with
  // `room`. The client remembers this, and the second round needs one request: three in all.
  given.server.answer(page(['1'], { nextAfter: key('1'), roomDirectory: 1 }), page(['2'], { roomDirectory: 1 }));
  for (let times = 0; times < 2; times++) expect((await roomHead(device, key('2'))).rooms).toHaveLength(1);
  const scoped = `rooms?device=${device}&room=${key('2')}`;
  expect(paths()).toEqual([`rooms?device=${device}`, scoped, scoped]);
});

// 101 entries are one above the limit. In the circle, the first page passes and the second offers
// the same cursor again, so the refusal comes after two requests. Going back means a cursor of key
// 1 behind a last id of key 2.
test.each([
  ['out of order', [page(['2', '1'])]],
  ['with more entries than a page has', [page(Array(101).fill('1'))]],
  ['that goes round in circles', [page([], { nextAfter: key('1') })]],
  ['that goes back', [page(['2'], { nextAfter: key('1') })]],
  ['without rooms', [replies({})]],
])('a directory %s is refused', async (_name, answers) => {
  given.server.answer(...answers);
  await expect(given.client.secureRooms(device)).rejects.toThrow('SECURE_INVALID_RELAY');
  expect(given.server.requests.length).toBeLessThan(3);
});
