import { type Follower, followSignals, raceAbort, throwIfAborted } from '@/basics/abort';

/** How every request ends that its caller or its client has given up. */
export const REQUEST_ABORTED = 'Request aborted';

const IDLE_MS = 12_000;
const TOTAL_MS = 120_000;

/** The most bytes of replies that steer the client, by method and path. */
const READ_LIMITS: Readonly<Record<string, number>> = {
  'POST /api/presence': 65_536,
  'POST /api/presence/page': 65_536,
  'POST /api/events/ticket': 4096,
  'GET /health': 4096,
  'GET /api/server/info': 16_384,
  'GET /api/blocks': 131_072,
  'GET /api/groups/history/deletions': 32_768,
  'GET /api/inbox': 8_388_608,
  'GET /api/groups/inbox': 8_388_608,
  'GET /api/groups/history/inbox': 2_097_152,
  'GET /api/secure-messaging/v3/stream': 2_097_152,
  'GET /api/groups': Number.POSITIVE_INFINITY,
  'GET /api/contacts/removals': Number.POSITIVE_INFINITY,
};

export class InvalidServerControlResponse extends Error {
  constructor() {
    super('Неверный ответ сервера.');
    this.name = 'InvalidServerControlResponse';
  }
}

/** The limit of a reply that is read with `readServerControlJSON`; nothing for all others. */
export function serverControlReadLimit(path: string, method = 'GET'): number | undefined {
  const verb = method.toUpperCase();
  return READ_LIMITS[`${verb} ${verb === 'GET' ? path.split('?')[0] : path}`];
}

export type ServerControlReadDeadline = {
  readonly reason: 'idle' | 'total' | undefined;
  /** The bytes read so far. Only a count that has grown keeps the read alive. */
  progress(bytes: number): void;
  close(): void;
};

/** Lets a slow read go on while it moves, and ends it when it stalls or takes too long altogether. */
export function serverControlReadDeadline(
  expire: () => void,
  idle = IDLE_MS,
  total = TOTAL_MS,
): ServerControlReadDeadline {
  let reason: ServerControlReadDeadline['reason'];
  let seen = 0;
  let isOpen = true;
  const close = () => {
    isOpen = false;
    clearTimeout(idleTimer);
    clearTimeout(totalTimer);
  };
  const end = (why: 'idle' | 'total') => () => {
    reason = why;
    close();
    expire();
  };
  let idleTimer = setTimeout(end('idle'), idle);
  const totalTimer = setTimeout(end('total'), total);
  return {
    get reason() {
      return reason;
    },
    progress(bytes) {
      if (!isOpen || !Number.isSafeInteger(bytes) || bytes <= seen) return;
      seen = bytes;
      clearTimeout(idleTimer);
      idleTimer = setTimeout(end('idle'), idle);
    },
    close,
  };
}

export type ServerControlReadTransport = Follower;

/** The connection of one request: it ends with the caller, the client or whoever else may give it up. */
export const serverControlReadTransport: typeof followSignals = followSignals;

/**
 * Reads a JSON reply of at most `limit` bytes and of exactly the length that it declares. The connection behind `controller`
 * ends with a failure, and with a reply that is complete before its connection closes.
 */
export async function readServerControlJSON(
  response: Response,
  controller: AbortController,
  limit: number,
  progress: (bytes: number) => void = () => {},
): Promise<unknown> {
  const { signal } = controller;
  throwIfAborted(signal, REQUEST_ABORTED);
  const reader = response.body?.getReader();
  let isEnded = false;
  try {
    if (!reader) throw new InvalidServerControlResponse();
    const declared = declaredLength(response.headers);
    if (declared !== undefined && declared > limit) throw new InvalidServerControlResponse();
    const decoder = new TextDecoder('utf-8', { fatal: true });
    let text = '';
    let total = 0;
    while (total !== declared) {
      const { done, value } = await raceAbort(reader.read().catch(cutOff), signal, REQUEST_ABORTED);
      if (done) {
        isEnded = true;
        break;
      }
      if (value.length === 0) continue;
      total += value.length;
      if (total > Math.min(limit, declared ?? limit)) throw new InvalidServerControlResponse();
      progress(total);
      text += strictly(() => decoder.decode(value, { stream: true }));
    }
    if (declared !== undefined && total !== declared) throw new InvalidServerControlResponse();
    return strictly(() => JSON.parse(text + decoder.decode()));
  } catch (error) {
    isEnded = false;
    throw error;
  } finally {
    if (!isEnded) {
      reader?.cancel().catch(() => {});
      controller.abort();
    }
    reader?.releaseLock();
  }
}

/** Each platform has words of its own for a connection that breaks in the middle of a reply. */
function cutOff(cause: unknown): never {
  throw new TypeError('Network request failed', { cause });
}

function strictly<Result>(read: () => Result): Result {
  try {
    return read();
  } catch {
    throw new InvalidServerControlResponse();
  }
}

/** What the content length says of the bytes that arrive here: nothing, once they were encoded for the way. */
function declaredLength(headers: Headers): number | undefined {
  const encoding = headers.get('content-encoding')?.trim().toLowerCase() ?? 'identity';
  const length = headers.get('content-length') ?? '';
  if (encoding !== 'identity' || headers.has('transfer-encoding') || !/^\d+$/.test(length)) return undefined;
  const declared = Number(length);
  return Number.isSafeInteger(declared) && declared > 0 ? declared : undefined;
}
