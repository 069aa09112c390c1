import { followWithin } from '@/basics/abort';
import { isRecord } from '@/basics/record-checks';
import type { Fetch } from '@/platform/http';
import { readServerControlJSON, serverControlReadLimit } from './control-read';

export type Candidate = { readonly origin: string; readonly timeout: number };

export const ROUTE_FALLBACK_DELAY_MS = 150;

/**
 * The first of two origins that answers its health check. The second is asked a little later, or at once when the first
 * has failed or when `hint` names the second. There may be only one.
 */
export async function selectOrigin(
  [first, second]: readonly [Candidate, Candidate?],
  probe: (candidate: Candidate, signal: AbortSignal) => Promise<string>,
  hint: Promise<string | undefined>,
): Promise<string> {
  const probes = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const firstProbe = probe(first, probes.signal);
  const secondsTurn = new Promise<void>(begin => {
    timer = setTimeout(begin, ROUTE_FALLBACK_DELAY_MS);
    firstProbe.catch(() => begin());
    void hint.then(origin => origin === second?.origin && begin());
  });
  try {
    return await Promise.any([firstProbe, ...(second ? [secondsTurn.then(() => probe(second, probes.signal))] : [])]);
  } catch {
    throw new TypeError('Network request failed');
  } finally {
    clearTimeout(timer);
    probes.abort();
  }
}

/** Gives back the origin when it is a healthy server, and fails otherwise. */
export async function probeHealth(
  { origin, timeout }: Candidate,
  signal: AbortSignal | undefined,
  fetch: Fetch,
  controlFetch?: Fetch,
): Promise<string> {
  const { controller, close } = followWithin(timeout, signal);
  try {
    const response = await (controlFetch ?? fetch)(`${origin}/health`, {
      redirect: 'error',
      cache: 'no-store',
      signal: controller.signal,
    });
    if (!response.ok) throw new Error('Unhealthy server');
    const health = controlFetch
      ? await readServerControlJSON(response, controller, serverControlReadLimit('/health')!)
      : await response.json();
    if (!isRecord(health) || health.ok !== true || health.version !== 1) throw new Error('Unhealthy server');
    return origin;
  } finally {
    close();
    controller.abort();
  }
}
