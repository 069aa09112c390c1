import { raceAbort } from '@/basics/abort';
import { outage } from '@/basics/outage';
import { isRecord } from '@/basics/record-checks';
import { hearServerTime } from '@/basics/shared-time';
import { FILE_PART_BINARY_TYPE } from '@/core/formats/file-part-batch';
import {
  InvalidServerControlResponse,
  REQUEST_ABORTED,
  readServerControlJSON,
  serverControlReadDeadline,
  serverControlReadLimit,
  serverControlReadTransport,
} from '@/net/route/control-read';
import { fetchGroupPartUpload, fetchLongReply, fetchServerControl } from '@/net/route/platform-fetches';
import { serverFetch } from '@/net/route/server-route';
import type { Retire } from '@/net/route/service-route';
import { beginServerRequestTrace, type ServerRequestResult } from '../diagnostics/request-trace';
import { readFilePartFrame } from '../frames/file-part-frame';
import { refuseBody } from '../frames/frame-body';
import { MEDIA_V2_BINARY_TYPE } from '../frames/media-v2-records';
import { readMediaV2Frame } from '../frames/segment-frame';
import { invalidateTurn } from '../records/relay-credentials';
import { clientHeaders } from './client-headers';
import type { RequestBody, RequestOptions } from './request';
import {
  DEFAULT_TIMEOUT,
  frameRead,
  isFileStatusRead,
  isGroupPartUpload,
  isMediaRequest,
  isWholeFile,
  longestRead,
  timeoutOf,
  uploadType,
} from './request-class';
import {
  FileStatusReadTimeout,
  InvalidFilePartFrame,
  InvalidMediaV2Frame,
  OTHER_SERVER,
  ServerRequestError,
} from './request-errors';
import type { ServerClient } from './server-client';

/** The server is busy or its gateway can't reach it: the same request may succeed in a moment. */
const PASSING_STATUS = [408, 429, 502, 503, 504];
const SLOW_SERVER = 'Сервер не ответил вовремя. Повторите попытку.';

/** One try of a request that may leave: sends it within its time and reads the reply. */
export async function exchange(
  client: ServerClient,
  path: string,
  body: RequestBody | undefined,
  { signal, dispatchCheck, accept }: RequestOptions,
  asksForJSON: boolean,
): Promise<unknown> {
  const askedAt = Date.now();
  const method = body ? 'POST' : 'GET';
  const content = body && (body instanceof Uint8Array ? body : JSON.stringify(body));
  const timeout = timeoutOf(path, content?.length ?? 0);
  const { controller, close } = serverControlReadTransport(client.abort.signal, signal);
  const isCancelled = () => client.abort.signal.aborted || signal?.aborted === true;
  const trace = beginServerRequestTrace(path, method);
  let result: ServerRequestResult = 'network';
  let retire: Retire | undefined;
  let isExpired = false;
  const expire = () => {
    isExpired = true;
    controller.abort();
  };
  // Replies that steer the client are read under a limit, where the device has a way to do so. A long one goes on as long as it
  // moves: it would never come whole where the network is slow.
  const longest = longestRead(path);
  const readSlowly = fetchServerControl ?? (longest ? fetchLongReply : undefined);
  const limit =
    readSlowly && (serverControlReadLimit(path, method) ?? (longest ? Number.POSITIVE_INFINITY : undefined));
  const deadline = limit === undefined ? undefined : serverControlReadDeadline(expire, timeout, longest);
  const timer = deadline ? undefined : setTimeout(expire, timeout);
  const send = isGroupPartUpload(path, body) ? fetchGroupPartUpload : deadline && readSlowly;

  try {
    const response = await serverFetch(
      client.base + path + groupOf(client, path, body),
      {
        method,
        headers: headersOf(client, path, body, asksForJSON, accept),
        redirect: 'error',
        signal: controller.signal,
        ...(content && { body: content }),
      },
      (url, retireRoute) => {
        dispatchCheck?.();
        retire = retireRoute;
        trace.resolved(url);
      },
      send,
    );
    trace.headers(response.status);
    const reply =
      limit === undefined
        ? // An abort must end the wait also where the platform forgets a body that it had begun to hand over.
          await raceAbort(readReply(response, path, asksForJSON), controller.signal, REQUEST_ABORTED)
        : await readServerControlJSON(response, controller, limit, bytes => {
            deadline?.progress(bytes);
            trace.progress(bytes);
          });
    if (!response.ok) {
      result = 'http';
      throw refusal(client, response.status, reply, retire);
    }
    result = 'ok';
    if (isRecord(reply)) hearServerTime(reply.serverTime, askedAt);
    return reply;
  } catch (error) {
    if (!isExpired) {
      if (isCancelled()) result = 'cancelled';
      else if (error instanceof InvalidServerControlResponse || error instanceof SyntaxError) result = 'invalid';
      throw result === 'http' || result === 'cancelled' ? error : outage(error);
    }
    result = 'timeout';
    const showsDeadServer = deadline
      ? deadline.reason === 'idle'
      : timeout === DEFAULT_TIMEOUT || (!body && isMediaRequest(path));
    if (showsDeadServer && !isCancelled()) retire?.();
    throw outage(timeoutError(path, body));
  } finally {
    clearTimeout(timer);
    deadline?.close();
    close();
    trace.finish(result);
  }
}

/** The server judges a group's parts by the group before it has read them. */
function groupOf(client: ServerClient, path: string, body: RequestBody | undefined): string {
  if (!isGroupPartUpload(path, body)) return '';
  const audience = client.legacyBinaryContext.get(body);
  return audience?.kind === 'group' ? `?${new URLSearchParams({ groupId: audience.groupId })}` : '';
}

function headersOf(
  client: ServerClient,
  path: string,
  body: RequestBody | undefined,
  asksForJSON: boolean,
  accept: string | undefined,
): Record<string, string> {
  const accepted = acceptedType(path, body, asksForJSON) ?? accept;
  return {
    ...(accepted && { Accept: accepted }),
    ...clientHeaders(client),
    'Content-Type': body instanceof Uint8Array ? uploadType(path, body) : 'application/json',
  };
}

function acceptedType(path: string, body: RequestBody | undefined, asksForJSON: boolean): string | undefined {
  const frame = body ? undefined : frameRead(path);
  if (!frame) return undefined;
  if (frame === 'segments') return MEDIA_V2_BINARY_TYPE;
  return asksForJSON ? 'application/json' : FILE_PART_BINARY_TYPE;
}

async function readReply(response: Response, path: string, asksForJSON: boolean): Promise<unknown> {
  const frame = response.ok ? frameRead(path) : undefined;
  if (!frame) return readJSON(response);
  const type = response.headers.get('content-type')?.split(';')[0]?.trim();
  const query = new URLSearchParams(path.slice(path.indexOf('?')));
  const id = query.get('id') ?? '';

  if (frame === 'segments') {
    if (type !== MEDIA_V2_BINARY_TYPE) throw refuseBody(response, new InvalidMediaV2Frame());
    return readMediaV2Frame(response, id, numbers(query.get('segments')));
  }
  if (type === FILE_PART_BINARY_TYPE) {
    const index = Number(query.get(frame === 'secure file part' ? 'index' : 'part'));
    const parts = frame === 'file parts' ? numbers(query.get('parts')) : undefined;
    const decoded = await readFilePartFrame(response, id, index, asksForJSON, parts);
    return frame === 'secure file part' ? { index, ...decoded } : decoded;
  }
  if (frame === 'file parts') throw refuseBody(response, new InvalidFilePartFrame());
  return readJSON(response);
}

/** The page of a gateway, say, is a syntax error. Some platforms quote the reply in its text, which people get to see. */
async function readJSON(response: Response): Promise<unknown> {
  try {
    return await response.json();
  } catch (error) {
    throw error instanceof SyntaxError ? new SyntaxError('Неверный ответ сервера.') : error;
  }
}

function numbers(list: string | null): number[] {
  return list ? list.split(',').map(Number) : [];
}

/** What a status that isn't a success means for the caller, after what it means for this client. */
function refusal(client: ServerClient, status: number, reply: unknown, retire: Retire | undefined): Error {
  const text = isRecord(reply) && typeof reply.error === 'string' ? reply.error : undefined;
  if (status === 401 || status === 403) invalidateTurn(client.turnKey);
  if (status === 409 && text === OTHER_SERVER) retire?.('identity-mismatch');
  const failure = new ServerRequestError(text ?? 'Сервер недоступен.', status, {
    isTaken: isRecord(reply) && reply.isTaken === true,
    isDeleted: isRecord(reply) && reply.isDeleted === true,
  });
  return PASSING_STATUS.includes(status) ? outage(failure) : failure;
}

function timeoutError(path: string, body: RequestBody | undefined): Error {
  if (!body && isFileStatusRead(path)) return new FileStatusReadTimeout(SLOW_SERVER);
  return new Error(
    isMediaRequest(path) || isWholeFile(path)
      ? 'Не удалось загрузить файл: медленное соединение. Повторите попытку.'
      : SLOW_SERVER,
  );
}
