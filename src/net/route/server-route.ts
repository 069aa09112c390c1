import { raceAbort, throwIfAborted } from '@/basics/abort';
import { isIntegerWithin } from '@/basics/record-checks';
import { resultWithin } from '@/basics/settles-within';
import { isLeaving } from '@/platform/app-leaving';
import { type Fetch, plainFetch } from '@/platform/http';
import { RIVU_DOMAIN_ORIGIN, RIVU_IP_ORIGIN, RIVU_LOGICAL_ORIGINS } from '../deployment';
import { REQUEST_ABORTED } from './control-read';
import { type Candidate, probeHealth, selectOrigin } from './origin-selection';
import { fetchServerControl } from './platform-fetches';
import { parseHint, type ServerRouteHint, type ServerRouteHintStore, serverRouteHintStore } from './route-hint';
import { noteAnswer, seekServer } from './server-return';
import { buildServiceEndpointConfig, type ServiceEndpointConfig } from './service-endpoints';
import { fetchServiceIdentity } from './service-identity';
import { createServiceEndpointRoute, type RouteCallback } from './service-route';

export const DIRECT_PROBE_MS = 1500;
export const DOMAIN_PROBE_MS = 4000;
export const ROUTE_HINT_READ_MS = 50;
const HINT_REWRITE_MS = 300_000;
const PATIENCE_MS = 5000;
/** A gateway says so while it can't reach the server. */
const GATEWAY_FAILURES = [502, 503, 504];

const IP: Candidate = { origin: RIVU_IP_ORIGIN, timeout: DIRECT_PROBE_MS };
const DOMAIN: Candidate = { origin: RIVU_DOMAIN_ORIGIN, timeout: DOMAIN_PROBE_MS };
/** As in a browser. */
const IS_ONE_ADDRESS = RIVU_IP_ORIGIN === RIVU_DOMAIN_ORIGIN;
/** What is asked of these goes to the address that is chosen. */
const ROUTED = IS_ONE_ADDRESS ? RIVU_LOGICAL_ORIGINS : [RIVU_IP_ORIGIN];

/** What a route works with. Whatever is missing it does without. */
export type RouteMeans = {
  readonly fetch: Fetch;
  readonly hints?: ServerRouteHintStore;
  readonly controlFetch?: Fetch | undefined;
  readonly services?: ServiceEndpointConfig;
  readonly identityFetch?: Fetch;
};

/**
 * Decides to which address of the server a request really goes. With service endpoints that is the verified service
 * origin; without them whichever of the two addresses answers. Requests for any other server pass unchanged.
 */
export function createServerRoute({
  fetch,
  hints,
  controlFetch,
  services = { enabled: false },
  identityFetch,
}: RouteMeans) {
  const direct = createServiceEndpointRoute(fetch, services, identityFetch);
  /** Where there is only one address, it needn't be chosen before it fails. */
  let chosen = IS_ONE_ADDRESS ? RIVU_IP_ORIGIN : undefined;
  let selection: Promise<string> | undefined;
  /** The origin that failed last: the next selection tries the other one first. */
  let avoided: string | undefined;
  /** Counts the choices and retirements: what began before one can no longer change anything. */
  let generation = 0;
  let lastHint: ServerRouteHint | undefined;
  let isHintRead = false;

  function choose(): Promise<string> {
    selection ??= select().finally(() => {
      selection = undefined;
    });
    return selection;
  }

  async function select(): Promise<string> {
    const both = avoided === RIVU_IP_ORIGIN ? ([DOMAIN, IP] as const) : ([IP, DOMAIN] as const);
    const order = IS_ONE_ADDRESS ? ([DOMAIN] as const) : both;
    const probe = (candidate: Candidate, signal: AbortSignal) => probeHealth(candidate, signal, fetch, controlFetch);
    chosen = await selectOrigin(order, probe, readHint());
    generation += 1;
    avoided = undefined;
    return chosen;
  }

  /** A stored hint counts only while it can still help: when it comes at once, and once in the life of the route. */
  async function readHint(): Promise<string | undefined> {
    if (!hints || isHintRead) return undefined;
    isHintRead = true;
    const text = await resultWithin(
      hints.read().catch(() => null),
      ROUTE_HINT_READ_MS,
    );
    if (chosen !== undefined) return undefined;
    lastHint = parseHint(text, Date.now());
    return lastHint?.origin;
  }

  function retire(origin: string, failedOrigin: string, known: number): void {
    if (!ROUTED.includes(origin) || failedOrigin !== chosen || known !== generation) return;
    avoided = chosen;
    chosen = undefined;
    lastHint = undefined;
    generation += 1;
    writeHint(null);
  }

  function writeHint(hint: ServerRouteHint | null): void {
    // The route works without a hint: its store may fail.
    Promise.resolve()
      .then(() => hints?.write(hint))
      .catch(() => {});
  }

  function rememberAnswer(origin: string): void {
    const now = Date.now();
    if (!hints || !isIntegerWithin(now, 0)) return;
    if (lastHint?.origin === origin && now >= lastHint.savedAt && now - lastHint.savedAt < HINT_REWRITE_MS) return;
    lastHint = { v: 1, origin, savedAt: now };
    writeHint(lastHint);
  }

  /** At once where the origin is known already. */
  function resolveOrigin(origin: string): string | Promise<string> {
    if (direct.active(origin)) return direct.origin(origin);
    if (!ROUTED.includes(origin)) return origin;
    if (chosen) return chosen;
    // The browser ends all requests of a page that it closes, which tells nothing of the server; and what is said last can't wait.
    return IS_ONE_ADDRESS && isLeaving() ? RIVU_IP_ORIGIN : choose();
  }

  return {
    origin: resolveOrigin,

    async url(url: string, signal?: AbortSignal | null): Promise<string> {
      throwIfAborted(signal ?? undefined, REQUEST_ABORTED);
      const asked = new URL(url);
      if (direct.active(asked.origin)) return direct.url(url, signal);
      return isRouted(asked) ? withOrigin(await waitRoute(resolveOrigin(asked.origin), signal), asked) : url;
    },

    async request(url: string, options: RequestInit = {}, onRoute?: RouteCallback, send: Fetch = fetch) {
      const asked = new URL(url);
      if (direct.active(asked.origin)) return direct.request(url, options, onRoute, send);
      const { signal } = options;
      // Nobody would wait for the selection that this one might begin.
      throwIfAborted(signal ?? undefined, REQUEST_ABORTED);
      const origin = await waitRoute(isRouted(asked) ? resolveOrigin(asked.origin) : asked.origin, signal);
      throwIfAborted(signal ?? undefined, REQUEST_ABORTED);
      const resolved = origin === asked.origin ? url : withOrigin(origin, asked);
      const known = generation;
      onRoute?.(resolved, () => retire(asked.origin, origin, known));
      try {
        const response = await send(resolved, options);
        const isCurrent = origin === chosen && known === generation && !signal?.aborted;
        if (response.ok && isRouted(asked) && isCurrent) rememberAnswer(origin);
        return response;
      } catch (error) {
        if (!signal?.aborted) retire(asked.origin, origin, known);
        throw error;
      }
    },

    failed(origin: string, failedOrigin: string, signal?: AbortSignal): void {
      if (direct.active(origin)) direct.failed(origin, failedOrigin, signal);
      else if (!signal?.aborted) retire(origin, failedOrigin, generation);
    },

    serviceRoutesEnabled: direct.active,
    verifiedServiceOrigin: direct.verifiedOrigin,
    serviceIdentityHeaders: direct.identityHeaders,
    turnHosts: (origin: string) => direct.turnHosts(ROUTED.includes(origin) ? RIVU_IP_ORIGIN : origin),
  };
}

function isRouted({ origin, username, password }: URL): boolean {
  return ROUTED.includes(origin) && !username && !password;
}

function withOrigin(origin: string, { pathname, search, hash }: URL): string {
  return origin + pathname + search + hash;
}

/** Waits for an origin, no longer than `signal` allows. The selection goes on for those who wait as well. */
export async function waitRoute(origin: string | Promise<string>, signal?: AbortSignal | null): Promise<string> {
  throwIfAborted(signal ?? undefined, REQUEST_ABORTED);
  return typeof origin === 'string' ? origin : raceAbort(origin, signal ?? undefined, REQUEST_ABORTED);
}

/** The one route of the process. */
const route = createServerRoute({
  fetch: plainFetch,
  hints: serverRouteHintStore,
  controlFetch: fetchServerControl,
  services: buildServiceEndpointConfig(),
  identityFetch: fetchServiceIdentity,
});

export const {
  url: serverTransportURL,
  origin: serverTransportOrigin,
  failed: serverTransportFailed,
  serviceRoutesEnabled: serverServiceRoutesEnabled,
  verifiedServiceOrigin: serverVerifiedServiceOrigin,
  serviceIdentityHeaders: serverServiceIdentityHeaders,
  turnHosts: serverTransportTurnHosts,
} = route;

/** Every request to the server goes this way, and shows whether it is there. */
export const serverFetch: typeof route.request = async (url, options, onRoute, send) => {
  const askedAt = performance.now();
  const { origin } = new URL(url);
  const seek = () =>
    seekServer(origin, () => probeHealth({ origin, timeout: DOMAIN_PROBE_MS }, undefined, route.request));
  try {
    const response = await route.request(url, options, onRoute, send);
    if (GATEWAY_FAILURES.includes(response.status)) void seek();
    else noteAnswer(origin);
    return response;
  } catch (error) {
    // Whoever gives up at once has changed their mind. After a while it is for want of an answer.
    if (!options?.signal?.aborted || performance.now() - askedAt > PATIENCE_MS) void seek();
    throw error;
  }
};
