/*
 * Runs the letter operations of a signed-in client against a scripted server, checking both the
 * requests that leave and the replies that are turned down. A test sets the answer first, makes
 * the call, then reads what the server received. The first test closes its client and others index
 * requests from zero, so the tests rely on `given` starting afresh and read it inside their
 * bodies.
 */
import { expect, test, vi } from 'vitest';
import { isAbortError } from '@/basics/abort';
import { neverAnswers, replies } from '@/net/test-server/faulty-server';
import { quickenTime } from '@/net/test-server/quick-time';
import { signedInClient } from '@/net/test-server/signed-in-client';

const given = signedInClient();
const peer = 'a'.repeat(64);
const id = 'b'.repeat(32);
/**
 * The empty `intents` and `matches` are what `socialSync` fills in itself; the sync reply carries
 * only `serverTime` and `items`.
 */
const state = { serverTime: 5, intents: [], matches: [], sessions: [] };
const sessionOf = (id: string) => ({ id, owner: peer, peer, delivered: true, ownReadyUntil: 0, peerReadyUntil: 0 });
const control = () => ({ owner: given.owner, peer, id, revoked: false, hidden: true });

test('the states of several letters come as they were asked for', async () => {
  const { client, server } = given;
  const refs = [id, 'c'.repeat(32)].map(id => ({ owner: peer, peer, id }));
  const sessions = refs.map(({ id }) => sessionOf(id));
  server.answer(replies({ serverTime: 5, items: sessions }));
  expect(await client.socialSync(refs)).toEqual({ ...state, sessions });
  // One item for two refs: the count check throws before any item is parsed, so the same
  // session-shaped reply also serves for `supportSync` below.
  server.answer(replies({ serverTime: 5, items: sessions.slice(1) }));
  await expect(client.socialSync(refs)).rejects.toThrow('Неверный список статусов конвертов.');
  await expect(client.supportSync(refs)).rejects.toThrow('Неверный список статусов конвертов.');

  // An empty list is answered locally, so the count stays at three: one good sync and two short
  // ones.
  expect(await client.supportSync([])).toEqual([]);
  expect(server.requests).toHaveLength(3);
  client.close();
  // Even without a request to make, a closed client must fail with an abort instead of returning
  // an empty list.
  await expect(client.supportSync([])).rejects.toSatisfy(isAbortError);
});

test('a letter is withdrawn with all that waits for its recipient', async () => {
  const { client, server, owner } = given;
  const target = { peer, id, room: 'd'.repeat(64), device: id };
  // `mode` is missing here because it only picks the path and isn't sent.
  const sent = { owner, ...target, cancelPending: true };
  server.answer(replies({ ...state, pendingPurged: true }));
  await client.withdrawPendingEnvelope(owner, { mode: 'together', ...target });
  expect(server.requests[0]!.path).toBe('/api/social/session/delete');
  expect(given.sent()).toEqual({ ...sent, confirmValuable: true });

  server.answer(replies({ ...control(), pendingPurged: true }));
  await client.withdrawPendingEnvelope(owner, { mode: 'support', ...target });
  expect(server.requests[1]!.path).toBe('/api/social/support/delete');
  expect(given.sent()).toEqual(sent);
  // The owner is bound before a request is built, so a foreign owner fails first.
  await expect(client.withdrawPendingEnvelope(peer, { mode: 'support', ...target })).rejects.toThrow('Профиль');
});

// Rows one and four lack `pendingPurged` and fail before parsing. Rows two and three have it, but
// one letter isn't hidden and the other has a different id.
test.each([
  ['support', () => control(), 'Сервер не подтвердил удаление.'],
  ['support', () => ({ ...control(), pendingPurged: true, hidden: false }), 'Неверный статус конверта.'],
  ['support', () => ({ ...control(), pendingPurged: true, id: 'c'.repeat(32) }), 'Неверный статус конверта.'],
  ['together', () => state, 'Сервер не подтвердил удаление.'],
] as const)('a withdrawal of a %s letter that isn’t confirmed fails (%#)', async (mode, reply, failure) => {
  given.server.answer(replies(reply()));
  await expect(given.client.withdrawPendingEnvelope(given.owner, { mode, peer, id })).rejects.toThrow(failure);
});

test('the server learns which page is linked, and not the key in its address', async () => {
  given.server.answer(replies({ preview: null }));
  // The query `?1` stays because it is part of the page's address; only the fragment is cut off.
  await given.client.linkPreview('https://rivu.test/file?1#key');
  expect(given.sent()).toEqual({ url: 'https://rivu.test/file?1' });
});

test('a slow preview is given up, by whoever asked too', async () => {
  quickenTime(30);
  given.server.answer(neverAnswers);
  await expect(given.client.linkPreview('https://rivu.test')).rejects.toSatisfy(isAbortError);
  const control = new AbortController();
  const preview = given.client.linkPreview('https://rivu.test', control.signal);
  // Waits for the second request to arrive, so that the abort below hits one in flight.
  await vi.waitFor(() => expect(given.server.requests).toHaveLength(2));
  control.abort();
  await expect(preview).rejects.toSatisfy(isAbortError);
});
