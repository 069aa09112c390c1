/*
 * Checks which relay addresses are accepted and how long credentials are reused. The clock and the
 * request are passed in, so expiry is tested without waiting. The cache lives in the module and
 * outlasts each test, which is why the cases use different keys.
 */
import { expect, test, vi } from 'vitest';
import { RIVU_SERVICE_TURN_HOST } from '@/net/deployment';
import { cachedTurn, invalidateTurn, ownTurnServers, serviceTurnServers } from './relay-credentials';

const host = 'rivu.test';
const relay = { urls: ['turn:rivu.test:3478?transport=udp'], username: 'u', credential: 'c' };
const reply = { iceServers: [relay], serverTime: 1000, expiresAt: 601_000 };

// Port 99999 has the right form but is refused when parsed as a URL. `me@` gets past the form too
// and fails on the user name. The accepted address keeps its capitals, since only the comparison
// ignores case.
test.each([
  ['turns:RIVU.test', undefined],
  ['turn:rivu.test:99999', 'Неверный адрес TURN.'],
  ['turn:rivu.test/a', 'Неверный адрес TURN.'],
  ['stun:rivu.test', 'Неверный адрес TURN.'],
  ['TURN:rivu.test', 'Неверный адрес TURN.'],
  ['turn:me@rivu.test', 'TURN должен находиться на указанном вами VPS.'],
  ['turn:rivu.test\\@other.test', 'Неверный адрес TURN.'],
  ['turn:other.test', 'TURN должен находиться на указанном вами VPS.'],
])('a relay at %s', (urls, failure) => {
  const read = () => ownTurnServers({ iceServers: [{ ...relay, urls }] }, host);
  if (failure) expect(read).toThrow(failure);
  else expect(read()).toEqual([{ ...relay, urls: [urls] }]);
});

test('a relay stands where this client’s relays may be, and nowhere else', () => {
  const refused = 'Untrusted TURN service policy';
  expect(serviceTurnServers(reply, host)).toEqual([relay]);
  expect(() => serviceTurnServers(reply, host, ['other.test'])).toThrow(refused);
  expect(() => serviceTurnServers(reply, host, [host, 'other.test'])).toThrow(refused);
  expect(() => serviceTurnServers(reply, host, [RIVU_SERVICE_TURN_HOST])).toThrow(refused);
  expect(() => ownTurnServers({ iceServers: Array(5).fill(relay) }, host)).toThrow('Сервер не вернул');
});

// The last column is the lifetime less a reserve of 120,000 ms. Two hours are first cut to
// 3,600,000, leaving 3,480,000; a minute leaves nothing. The name gives 605 × 1000 − 5000 =
// 600,000, hence 480,000.
test.each([
  ['ten minutes by the server’s clock', reply, 480_000],
  ['two hours', { ...reply, expiresAt: 7_201_000 }, 3_480_000],
  ['a minute', { ...reply, expiresAt: 61_000 }, 0],
  ['no time at all', { iceServers: [relay], expiresAt: null, serverTime: null }, 0],
  ['ten minutes by the name', { iceServers: [{ ...relay, username: '605:ada' }] }, 480_000],
])('credentials for %s', async (name, answer, kept) => {
  let now = 5000;
  const fetch = vi.fn(async () => answer);
  const read = () => cachedTurn(name, host, fetch, () => now);
  const [first] = await Promise.all([read(), read()]);
  expect(fetch).toHaveBeenCalledTimes(1);
  // Callers get copies, so this push must not show up in the next read.
  first[0]!.urls.push('changed by a caller');
  // Goes to the last millisecond of validity; one more reaches `until`, which is already outside.
  now += Math.max(0, kept - 1);
  expect((await read())[0]!.urls).toEqual(relay.urls);
  expect(fetch).toHaveBeenCalledTimes(kept ? 1 : 2);
  now += 1;
  await read();
  expect(fetch).toHaveBeenCalledTimes(kept ? 2 : 3);
});

test('credentials that were withdrawn, or are for other hosts, are asked for again', async () => {
  const fetch = vi.fn(async () => reply);
  await cachedTurn('key', host, fetch);
  invalidateTurn('key');
  await cachedTurn('key', host, fetch);
  expect(fetch).toHaveBeenCalledTimes(2);
  await expect(cachedTurn('key', host, fetch, Date.now, ['other.test'])).rejects.toThrow('Untrusted');
  const expired = { iceServers: [{ ...relay, username: '1:ada' }] };
  await expect(cachedTurn('other', host, async () => expired)).rejects.toThrow('Истёк срок доступа TURN.');
  // The failure under this key was not remembered, so a new request is made and succeeds.
  expect(await cachedTurn('other', host, fetch)).toEqual([relay]);
});

test('a clock that goes back does not make credentials last longer', async () => {
  const fetch = vi.fn(async () => reply);
  await cachedTurn('clock', host, fetch, () => 10_000_000);
  // The clock is now before the time of the first request, so the credentials are renewed; the
  // third call falls within the new period.
  await cachedTurn('clock', host, fetch, () => 5_000_000);
  await cachedTurn('clock', host, fetch, () => 5_000_001);
  expect(fetch).toHaveBeenCalledTimes(2);
});

test('sixteen clients are remembered: the next one takes the place of the first', async () => {
  const fetch = vi.fn(async () => reply);
  const read = (index: number) => cachedTurn(`client ${index}`, host, fetch, () => 0);
  for (let index = 0; index < 17; index++) await read(index);
  // Client 0 was dropped for client 16, while client 1 is still held. Entries left by earlier
  // tests are older and went first.
  await read(1);
  expect(fetch).toHaveBeenCalledTimes(17);
  await read(0);
  expect(fetch).toHaveBeenCalledTimes(18);
});
