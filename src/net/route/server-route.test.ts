/*
 * Sends requests through a route whose `fetch` leads the app's public addresses to local servers,
 * which record what arrives and fail on demand. With service endpoints, the server must prove its
 * identity before a request with a token goes out. Without them, health checks choose between two
 * addresses, and the choice is kept, stored as a hint and dropped on failure. The hint store is
 * shared by the tests, so it is emptied after each.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { type Fetch, plainFetch } from '@/platform/http';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { RIVU_DOMAIN_ORIGIN, RIVU_IP_ORIGIN, RIVU_SERVICE_API_ORIGIN } from '../deployment';
import {
  cutsTheConnection,
  type FaultyServer,
  neverAnswers,
  redirects,
  replies,
  startFaultyServer,
} from '../test-server/faulty-server';
import { quickenTime } from '../test-server/quick-time';
import { parseHint, serverRouteHintStore } from './route-hint';
import { createServerRoute } from './server-route';
import { createServiceIdentityFetch } from './service-identity';
import type { Retire } from './service-route';

// The addresses of a released app, which `fetch` below finds on this machine.
vi.mock('../local-server', () => ({ localServer: undefined }));

const authorized = { headers: { Authorization: 'Bearer secret' } };
const healthy = replies({ ok: true, version: 1 });
/**
 * Keyed by public origin and filled anew for each test. An origin without an entry makes `fetch`
 * below throw, so a request to an unplanned address fails.
 */
let hosts: Record<string, FaultyServer>;

const fetch: Fetch = (url, options) => {
  const { origin } = new URL(url);
  return plainFetch(url.replace(origin, hosts[origin]!.url), options);
};

async function startHosts(...origins: readonly string[]): Promise<void> {
  hosts = Object.fromEntries(
    await Promise.all(origins.map(async origin => [origin, await startFaultyServer(healthy)] as const)),
  );
}

const paths = (origin: string) => hosts[origin]!.requests.map(({ path }) => path);

// Undoes the changed clock and removes the stored hint, either of which would alter the choice of
// address in the next test.
afterEach(async () => {
  vi.unstubAllGlobals();
  keyValueStore.entries.clear();
  await Promise.all(Object.values(hosts).map(host => host.close()));
});

describe('with service endpoints', () => {
  const serverId = 'a0000000-0000-4000-8000-000000000001';
  // The additional field shows that a proof may say more than is checked.
  const identity = { version: 1, serverId, more: true };
  const INFO = '/api/server/info';
  let service: FaultyServer;

  const create = () =>
    createServerRoute({
      fetch,
      services: { enabled: true, expectedServerId: serverId },
      identityFetch: createServiceIdentityFetch(fetch),
    });

  beforeEach(async () => {
    await startHosts(RIVU_IP_ORIGIN, RIVU_SERVICE_API_ORIGIN);
    service = hosts[RIVU_SERVICE_API_ORIGIN]!;
    // The first request gets the proof and those after it the empty reply, as the last answer
    // given is repeated.
    service.answer(replies(identity), replies({}));
  });

  test('the server proves who it is before anything else, once', async () => {
    const route = create();
    await Promise.all([1, 2].map(() => route.request(`${RIVU_IP_ORIGIN}/api/inbox?a=1`, authorized)));
    await route.request(`${RIVU_IP_ORIGIN}/api/turn`, authorized);
    // Two requests at the same time wait for one proof, and the later one needs none. The query
    // arrives unchanged.
    expect(paths(RIVU_SERVICE_API_ORIGIN)).toEqual([INFO, '/api/inbox?a=1', '/api/inbox?a=1', '/api/turn']);
    const [proof, inbox, , turn] = service.requests;
    expect(proof!.headers.authorization).toBeUndefined();
    expect(inbox!.headers).toMatchObject({ authorization: 'Bearer secret', 'x-rivu-server-id': serverId });
    expect(turn!.headers['x-rivu-service-routes']).toBe('1');
    expect(paths(RIVU_IP_ORIGIN)).toEqual([]);
    expect(route.verifiedServiceOrigin(RIVU_IP_ORIGIN)).toBe(RIVU_SERVICE_API_ORIGIN);
  });

  // The replacement alters just the last digit of the id, the only 1 in it. A foreign public
  // origin is refused even though the id is right.
  test.each([
    ['of another server', replies({ ...identity, serverId: serverId.replace('1', '2') }), 'identity mismatch'],
    ['of another version', replies({ ...identity, version: 2 }), 'identity mismatch'],
    ['of a stranger', replies({ ...identity, deployment: { publicOrigin: 'https://a.test' } }), 'identity mismatch'],
    ['that fails', replies({}, 500), 'verification failed'],
    ['from elsewhere', redirects('/api/other'), 'Network request failed'],
    ['that never comes', neverAnswers, 'verification timed out'],
  ])('a proof %s lets no token out, and the next request asks again', async (_name, answer, failure) => {
    // Shortens the wait for the proof that never comes.
    quickenTime(10);
    const route = create();
    service.answer(answer);
    await expect(route.request(`${RIVU_IP_ORIGIN}/api/inbox`, authorized)).rejects.toThrow(failure);
    expect(service.requests.some(({ headers }) => headers.authorization)).toBe(false);
    // A failed proof isn't kept, so the same route asks for a new one and then sends the request.
    service.answer(replies(identity), replies({}));
    expect((await route.request(`${RIVU_IP_ORIGIN}/api/inbox`, authorized)).ok).toBe(true);
  });

  // A broken connection at the inbox withdraws the proof, while one at a file part leaves it
  // valid.
  test.each([
    ['/api/inbox', true],
    ['/api/files/part?id=1', false],
  ])('after a broken connection at %s the server must prove itself again: %s', async (path, again) => {
    const route = create();
    service.answer(replies(identity), cutsTheConnection);
    await expect(route.request(RIVU_IP_ORIGIN + path)).rejects.toThrow();
    // This one answer serves both as proof and as reply to the inbox, so it fits whether or not a
    // new proof is asked for.
    service.answer(replies(identity));
    await route.request(`${RIVU_IP_ORIGIN}/api/inbox`);
    expect(paths(RIVU_SERVICE_API_ORIGIN).filter(path => path === INFO)).toHaveLength(again ? 2 : 1);
  });

  test('a time-out counts although it has aborted the request, and an old one counts no more', async () => {
    const route = create();
    const retirements: Retire[] = [];
    const control = new AbortController();
    // The callback hands out a function that withdraws the proof this request relied on. It is
    // kept here to be called after the request is over.
    await route.request(`${RIVU_IP_ORIGIN}/api/inbox`, { signal: control.signal }, (_url, retire) => {
      retirements.push(retire);
    });
    control.abort();
    // The signal is aborted by now, and the withdrawal must still take effect.
    retirements[0]!();
    expect(route.verifiedServiceOrigin(RIVU_IP_ORIGIN)).toBeUndefined();
    service.answer(replies(identity), replies({}));
    await route.request(`${RIVU_IP_ORIGIN}/api/files/part?id=1`, {}, (_url, retire) => {
      retirements.push(retire);
    });
    // This one belongs to the earlier proof and must not touch the new one. The next belongs to
    // the new proof, but came with a file part and gives no reason, so it changes nothing either.
    retirements[0]!();
    retirements[1]!();
    expect(route.verifiedServiceOrigin(RIVU_IP_ORIGIN)).toBe(RIVU_SERVICE_API_ORIGIN);
    // A wrong identity counts whatever the path was.
    retirements[1]!('identity-mismatch');
    expect(route.verifiedServiceOrigin(RIVU_IP_ORIGIN)).toBeUndefined();
  });

  // A token, included credentials or a query is each enough to stop the request before it reaches
  // the server.
  test('the request for the proof carries nothing else', async () => {
    const guarded = createServiceIdentityFetch(fetch);
    const { signal } = new AbortController();
    const url = RIVU_SERVICE_API_ORIGIN + INFO;
    await expect(guarded(url, { ...authorized, credentials: 'omit', signal })).rejects.toThrow('Invalid public');
    await expect(guarded(url, { credentials: 'include', signal })).rejects.toThrow('Invalid public');
    await expect(guarded(`${url}?a`, { credentials: 'omit', signal })).rejects.toThrow('Invalid public');
    expect(service.requests).toEqual([]);
  });
});

describe('without service endpoints', () => {
  const url = `${RIVU_IP_ORIGIN}/api/inbox`;
  // Without `controlFetch`, health replies are read as plain JSON and not under a byte limit.
  const create = () => createServerRoute({ fetch, hints: serverRouteHintStore });
  const storedHint = async () => parseHint(await serverRouteHintStore.read(), Date.now())?.origin;

  beforeEach(() => startHosts(RIVU_IP_ORIGIN, RIVU_DOMAIN_ORIGIN));

  test('the address that answers is kept until it fails', async () => {
    const route = create();
    await Promise.all([route.request(url), route.request(url)]);
    // Both requests share one selection, hence the single health check.
    expect(paths(RIVU_IP_ORIGIN)).toEqual(['/health', '/api/inbox', '/api/inbox']);
    // The route writes its hint without waiting for it, so the store has to be polled.
    await vi.waitFor(async () => expect(await storedHint()).toBe(RIVU_IP_ORIGIN));

    hosts[RIVU_IP_ORIGIN]!.answer(cutsTheConnection);
    await expect(route.request(url)).rejects.toThrow(TypeError);
    await vi.waitFor(async () => expect(await storedHint()).toBeUndefined());
    await route.request(url);
    // The failed address is now tried second. The list also shows that the first selection never
    // reached this one.
    expect(paths(RIVU_DOMAIN_ORIGIN)).toEqual(['/health', '/api/inbox']);
    await vi.waitFor(async () => expect(await storedHint()).toBe(RIVU_DOMAIN_ORIGIN));
  });

  // One address gives the wrong version and the other breaks off, and the caller sees a single
  // network error for both. The failed selection isn't kept, so the next request starts a new one.
  test('a server that was away is found again', async () => {
    const route = create();
    hosts[RIVU_IP_ORIGIN]!.answer(replies({ ok: true, version: 2 }));
    hosts[RIVU_DOMAIN_ORIGIN]!.answer(cutsTheConnection);
    await expect(route.request(url)).rejects.toThrow(new TypeError('Network request failed'));
    hosts[RIVU_IP_ORIGIN]!.answer(healthy);
    expect((await route.request(url)).ok).toBe(true);
  });

  test('one who gives up waiting leaves the others waiting', async () => {
    const route = create();
    // A request that is aborted beforehand must not even start a selection, hence no health check.
    await expect(route.request(url, { signal: AbortSignal.abort() })).rejects.toThrow('Request aborted');
    expect(paths(RIVU_IP_ORIGIN)).toEqual([]);
    const control = new AbortController();
    const both = [route.request(url, { signal: control.signal }), route.request(url)];
    // This ends one wait and not the selection, whose health checks don't follow the signal of any
    // request.
    control.abort();
    await expect(both[0]).rejects.toMatchObject({ name: 'AbortError', message: 'Request aborted' });
    expect((await both[1])!.ok).toBe(true);
  });

  test('a hint saves the wait for an address that is silent', async () => {
    hosts[RIVU_IP_ORIGIN]!.answer(neverAnswers);
    // Ten minutes old, well within the six hours for which a hint counts.
    const hint = { v: 1, origin: RIVU_DOMAIN_ORIGIN, savedAt: Date.now() - 600_000 } as const;
    await serverRouteHintStore.write(hint);
    // The wait would now outlast the test.
    quickenTime(1 / 1000);
    // The hint names the second address, so it is asked at once instead of after the usual 150 ms.
    expect(await create().origin(RIVU_IP_ORIGIN)).toBe(RIVU_DOMAIN_ORIGIN);

    const text = JSON.stringify(hint);
    // The last millisecond at which the hint counts. One more is too old, and a time before it was
    // saved is refused as well.
    expect(parseHint(text, hint.savedAt + 21_599_999)).toEqual(hint);
    expect(parseHint(text, hint.savedAt + 21_600_000)).toBeUndefined();
    expect(parseHint(text, hint.savedAt - 1)).toBeUndefined();
    expect(parseHint(JSON.stringify({ ...hint, more: 1 }), Date.now())).toBeUndefined();
    expect(parseHint(JSON.stringify({ ...hint, origin: 'https://a.test' }), Date.now())).toBeUndefined();
  });

  test('requests for any other server pass as they are', async () => {
    const own = await startFaultyServer(healthy);
    // Entered among the hosts so that `fetch` finds it and the cleanup closes it.
    hosts['https://own.test'] = own;
    await create().request('https://own.test/api/inbox', authorized);
    // The single path shows that no health check came before the request.
    expect(own.requests.map(({ path }) => path)).toEqual(['/api/inbox']);
    expect(paths(RIVU_IP_ORIGIN)).toEqual([]);
  });
});
