import { isHex, isRecord } from '@/basics/record-checks';
import { plainFetch } from '@/platform/http';
import { beginServerRequestTrace, type ServerRequestResult } from '../api/diagnostics/request-trace';
import { readServerControlJSON, serverControlReadLimit, serverControlReadTransport } from '../route/control-read';
import { fetchServerControl } from '../route/platform-fetches';
import { serverServiceIdentityHeaders, serverTransportFailed } from '../route/server-route';

const PATH = '/api/events/ticket';
const TICKET_REQUEST_MS = 8000;
const TICKET_LIFETIME_MS = 15_000;

/**
 * Asks the server at `origin`, to which the route sends what is meant for `base`, for admission to its event stream. Gives
 * nothing where an older server knows no tickets. `superseded` fires when nobody waits for the ticket any more.
 */
export async function requestEventTicket(
  base: string,
  origin: string,
  token: string,
  superseded: AbortSignal,
): Promise<string | undefined> {
  const { controller, close } = serverControlReadTransport(superseded);
  let isExpired = false;
  const timer = setTimeout(() => {
    isExpired = true;
    controller.abort();
  }, TICKET_REQUEST_MS);
  const trace = beginServerRequestTrace(PATH, 'POST');
  trace.resolved(origin);
  let result: ServerRequestResult = 'network';
  try {
    const response = await (fetchServerControl ?? plainFetch)(origin + PATH, {
      method: 'POST',
      headers: {
        Authorization: `Bearer ${token}`,
        'Content-Type': 'application/json',
        ...serverServiceIdentityHeaders(base),
      },
      body: '{}',
      redirect: 'error',
      cache: 'no-store',
      signal: controller.signal,
    }).catch(error => {
      if (!superseded.aborted) serverTransportFailed(base, origin);
      throw error;
    });
    trace.headers(response.status);
    if (!response.ok) {
      result = 'http';
      response.body?.cancel().catch(() => {});
      if (response.status === 404 || response.status === 405) return undefined;
      throw new Error('Event admission rejected');
    }
    result = 'invalid';
    const admission = fetchServerControl
      ? await readServerControlJSON(response, controller, serverControlReadLimit(PATH, 'POST')!, trace.progress)
      : await response.json();
    const ticket = readTicket(admission);
    result = 'ok';
    return ticket;
  } finally {
    clearTimeout(timer);
    close();
    if (isExpired) result = 'timeout';
    else if (superseded.aborted) result = 'cancelled';
    trace.finish(result);
  }
}

function readTicket(admission: unknown): string {
  if (
    !isRecord(admission) ||
    admission.protocol !== 1 ||
    admission.expiresIn !== TICKET_LIFETIME_MS ||
    !isHex(admission.ticket, 64)
  ) {
    throw new Error('Invalid event admission');
  }
  return admission.ticket;
}
