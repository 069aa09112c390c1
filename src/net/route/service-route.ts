/*
 * Sends requests for the logical origins to the service origin once an identity read has matched
 * the config. The verified flag, the running check and the generation counter are shared by all
 * methods of one route. A request first resolves its address, which starts or joins a check if
 * none has succeeded, then notes the generation, adds the server id and leaves. A failure that
 * counts against the server retires the verification, so that the next request checks again.
 */
import { raceAbort, throwIfAborted } from '@/basics/abort';
import type { Fetch } from '@/platform/http';
import { RIVU_SERVICE_API_ORIGIN } from '../deployment';
import { REQUEST_ABORTED, readServerControlJSON, serverControlReadLimit } from './control-read';
import { matchesServiceIdentity, type ServiceEndpointConfig, serviceEndpointsFor } from './service-endpoints';
import { RIVU_SERVICE_IDENTITY_ACCEPT, SERVICE_IDENTITY_URL } from './service-identity';

/**
 * Takes back the choice of the server that a request went to. It acts after the request was aborted too, since a time-out
 * aborts first; it does nothing once another choice was made.
 */
export type Retire = (reason?: 'identity-mismatch') => void;

/** Told once where a request goes, just before it leaves. What it throws stops the request. */
export type RouteCallback = (url: string, retire: Retire) => void;

export const SERVICE_IDENTITY_TIMEOUT_MS = 4000;

const SERVER_ID_HEADER = 'X-Rivu-Server-Id';
/**
 * The slash after the name is needed: `/api/files/7` matches, `/api/files` doesn't.
 */
const MEDIA_PATH =
  /^\/api\/(files|media-v2|groups\/files|groups\/history\/files|stories\/files|secure-messaging\/v3\/(files|media-v2))\//;

/**
 * Sends what is meant for the product's server to its service origin, yet nothing before that origin has proved to be the
 * expected server. Everything else passes unchanged.
 */
export function createServiceEndpointRoute(fetch: Fetch, config: ServiceEndpointConfig, identityFetch: Fetch = fetch) {
  // One flag serves all logical origins, since they all lead to the same service origin.
  let isVerified = false;
  let verification: Promise<void> | undefined;
  /** Counts the retirements: what began before one can no longer change anything. */
  let generation = 0;

  const active = (origin: string) => serviceEndpointsFor(origin, config) !== undefined;

  function verify(): Promise<void> {
    // Callers that come while a check runs share its promise. It is dropped once settled, so a
    // failure isn't remembered and the next caller tries again; success lives on in `isVerified`.
    verification ??= checkIdentity().finally(() => {
      verification = undefined;
    });
    return verification;
  }

  async function checkIdentity(): Promise<void> {
    // Compared again after the read. If the check began at 3 and `failed` raised the counter to 4
    // meanwhile, even a matching answer is thrown away.
    const started = generation;
    const controller = new AbortController();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const timeout = new Promise<never>((_, reject) => {
      timer = setTimeout(
        () => reject(new TypeError('Direct service identity verification timed out')),
        SERVICE_IDENTITY_TIMEOUT_MS,
      );
    });
    try {
      // The limit covers the response and the reading of its body together, and holds even if the
      // fetch is slow to heed its signal.
      const document = await Promise.race([readIdentity(controller), timeout]);
      if (!matchesServiceIdentity(document, config)) throw new Error('Direct service identity mismatch');
      if (generation !== started) throw new Error('Direct service verification superseded');
      isVerified = true;
    } finally {
      clearTimeout(timer);
      // Runs on every way out, so that a read which lost the race to the timer doesn't go on
      // unattended.
      controller.abort();
    }
  }

  async function readIdentity(controller: AbortController): Promise<unknown> {
    // `createServiceIdentityFetch` throws unless the request has exactly this address, GET, no
    // body, omitted credentials, a signal and no header but this Accept.
    const response = await identityFetch(SERVICE_IDENTITY_URL, {
      method: 'GET',
      headers: { Accept: RIVU_SERVICE_IDENTITY_ACCEPT },
      redirect: 'error',
      credentials: 'omit',
      cache: 'no-store',
      signal: controller.signal,
    });
    if (!response.ok) throw new Error('Direct service identity verification failed');
    return readServerControlJSON(response, controller, serverControlReadLimit('/api/server/info')!);
  }

  async function resolve(origin: string, signal?: AbortSignal | null): Promise<string> {
    throwIfAborted(signal ?? undefined, REQUEST_ABORTED);
    if (!active(origin)) return origin;
    // The caller's signal isn't handed to the check, which has its own controller: one aborted
    // request doesn't end it for the others that wait.
    if (!isVerified) await raceAbort(verify(), signal ?? undefined, REQUEST_ABORTED);
    return RIVU_SERVICE_API_ORIGIN;
  }

  function isEligible({ username, password, origin, pathname }: URL): boolean {
    // Addresses with a user name or password are never rerouted; `resolveAsked` would drop both.
    return !username && !password && active(origin) && (pathname.startsWith('/api/') || pathname === '/health');
  }

  // Acts only for the generation in which the failed request left. If two requests leave at 0 and
  // both fail, the first raises the counter to 1 and the second changes nothing, even if a new
  // check has succeeded in between.
  function retire(origin: string, failedOrigin: string, known: number): void {
    if (!active(origin) || failedOrigin !== RIVU_SERVICE_API_ORIGIN || known !== generation) return;
    isVerified = false;
    generation += 1;
  }

  async function resolveAsked(asked: URL, signal?: AbortSignal | null): Promise<string> {
    return (await resolve(asked.origin, signal)) + asked.pathname + asked.search + asked.hash;
  }

  return {
    active,
    origin: resolve,

    async url(url: string, signal?: AbortSignal | null): Promise<string> {
      throwIfAborted(signal ?? undefined, REQUEST_ABORTED);
      // Throws for a relative address, so callers must pass absolute ones.
      const asked = new URL(url);
      return isEligible(asked) ? resolveAsked(asked, signal) : url;
    },

    async request(url: string, options: RequestInit = {}, onRoute?: RouteCallback, send: Fetch = fetch) {
      const asked = new URL(url);
      // `isEligible` is already false for a disabled config; the second test lets the compiler see
      // that `expectedServerId` exists below.
      if (!isEligible(asked) || !config.enabled) return send(url, options);
      const { signal, method = 'GET' } = options;
      const resolved = await resolveAsked(asked, signal);
      throwIfAborted(signal ?? undefined, REQUEST_ABORTED);
      // Read after the wait, so that a failure counts against the verification that stands as the
      // request leaves.
      const known = generation;

      const headers = new Headers(options.headers);
      // A caller may set this header itself, but only to the expected id; a missing one counts as
      // equal.
      if ((headers.get(SERVER_ID_HEADER) ?? config.expectedServerId) !== config.expectedServerId) {
        throw new Error('Direct service identity header mismatch');
      }
      headers.set(SERVER_ID_HEADER, config.expectedServerId);
      if (method === 'GET' && asked.pathname === '/api/turn') headers.set('X-Rivu-Service-Routes', '1');

      // A transfer that fails or stalls says much of the connection and little of the server.
      const isMedia = MEDIA_PATH.test(asked.pathname);
      // Stands outside the `try`: a callback that throws stops the request without retiring
      // anything.
      onRoute?.(resolved, reason => {
        if (!isMedia || reason === 'identity-mismatch') retire(asked.origin, RIVU_SERVICE_API_ORIGIN, known);
      });
      try {
        // Overrides the caller's choice, so the server id and the body can't follow a redirect to
        // another origin.
        return await send(resolved, { ...options, headers, redirect: 'error' });
      } catch (error) {
        // Only a rejected send counts, not an HTTP error status. An abort by the caller is no
        // evidence against the server, yet the callback's `retire` still works after one.
        if (!isMedia && !signal?.aborted) retire(asked.origin, RIVU_SERVICE_API_ORIGIN, known);
        throw error;
      }
    },

    // Starts no check: the answer is undefined until one has succeeded, and again after a
    // retirement.
    verifiedOrigin: (origin: string): string | undefined =>
      isVerified && active(origin) ? RIVU_SERVICE_API_ORIGIN : undefined,

    identityHeaders: (origin: string): Record<string, string> =>
      config.enabled && active(origin) ? { [SERVER_ID_HEADER]: config.expectedServerId } : {},

    // Uses the generation of this moment, so it withdraws whichever verification stands when it is
    // called.
    failed(origin: string, failedOrigin: string, signal?: AbortSignal): void {
      if (!signal?.aborted) retire(origin, failedOrigin, generation);
    },

    // Without service endpoints the origin's own host is used, without scheme or port.
    turnHosts: (origin: string): readonly string[] =>
      serviceEndpointsFor(origin, config)?.turnHosts ?? [new URL(origin).hostname],
  };
}
