import type { IncomingMessage, ServerResponse } from 'node:http';
import { pipeline, Readable } from 'node:stream';
import type { Database } from 'better-sqlite3';
import { isHex, isRecord, type UnknownRecord } from '@/basics/record-checks';
import type { Person } from '../records/people';
import type { BodyRoom } from './body-room';
import { invalid } from './fields';
import { isAllowedOrigin, networkBehindProxy, networkOf } from './origins';
import { FAILED, INVALID_REQUEST, Refusal } from './refusal';
import { LongReply, Reply, type Request, type Route, requireCaller } from './server';

const LONGEST_JSON = 8 * 2 ** 20;
/** Who is still at the door sends a sealed profile at most. */
const LONGEST_JSON_OF_STRANGERS = 2 ** 18;
/** Lists, records and their members in one body. No app sends as many, and parsing millions would hold up everybody. */
const MOST_MEMBERS = 2 ** 17;
/** An answer of which nothing is read for so long is given up. */
const LONGEST_UNREAD_MS = 60_000;
/** How much more of a refused body is awaited. */
const LONGEST_REST = 2 * LONGEST_JSON;

const PREFLIGHT = {
  'Access-Control-Allow-Methods': 'GET, POST',
  'Access-Control-Allow-Headers':
    'Authorization, Content-Type, Accept, X-Roda-Client, X-Rivu-Version, X-Rivu-Build, X-Roda-Instance, X-Rivu-Server-Id, X-Rivu-Service-Routes',
  'Access-Control-Max-Age': '600',
};

export type ApiContext = {
  readonly database: Database;
  readonly routes: ReadonlyMap<string, Route>;
  readonly serverId: string;
  readonly bodies: BodyRoom;
  readonly hasProxy?: boolean;
  personByToken(token: string): Person | undefined;
  wasDeleted(token: string): boolean;
  log(line: string): void;
};

/** Answers one request below `/api/`, or `/health`. Every answer is JSON or a frame of bytes, failures too. */
export async function answerApi(api: ApiContext, request: IncomingMessage, response: ServerResponse, url: URL) {
  const { origin, host } = request.headers;
  if (origin !== undefined) response.setHeader('Vary', 'Origin');
  try {
    // untranslated: the browser keeps it from the page
    if (!isAllowedOrigin(origin, host)) throw new Refusal(403, 'Доступ с этой страницы запрещён.');
    if (origin !== undefined) response.setHeader('Access-Control-Allow-Origin', origin);
    if (request.method === 'OPTIONS') return void response.writeHead(204, PREFLIGHT).end();
    send(response, await carryOut(api, request, response, url));
  } catch (error) {
    if (!request.complete) await passRest(request);
    if (request.destroyed && !request.complete) return;
    if (!(error instanceof Refusal)) api.log(`${request.method} ${url.pathname}: ${(error as Error).stack}`);
    // A body that wasn't read to its end would be taken for the next request.
    if (!request.complete) response.setHeader('Connection', 'close');
    send(response, refusalReply(error));
    request.resume();
  }
}

async function carryOut(
  api: ApiContext,
  incoming: IncomingMessage,
  response: ServerResponse,
  url: URL,
): Promise<Reply | LongReply> {
  const { headers } = incoming;
  const namedServer = headers['x-rivu-server-id'];
  if (namedServer !== undefined && namedServer !== api.serverId) throw new Refusal(409, 'SERVER_ID_MISMATCH');
  const route = api.routes.get(`${incoming.method} ${url.pathname}`);
  if (!route) throw new Refusal(404, 'Сервер не знает такого запроса.');

  const bearer = /^Bearer ([0-9a-f]{64})$/.exec(headers.authorization ?? '')?.[1];
  const findCaller = () => (bearer === undefined ? undefined : api.personByToken(bearer));
  const { remoteAddress } = incoming.socket;
  const network = api.hasProxy
    ? networkBehindProxy(remoteAddress, String(headers['x-forwarded-for'] ?? ''))
    : networkOf(remoteAddress);
  const caller = route.needsToken ? findCaller() : undefined;
  if (route.needsToken && !caller && bearer !== undefined && api.wasDeleted(bearer)) {
    throw new Refusal(401, 'Аккаунт удалён', { details: { isDeleted: true } });
  }
  const holder = route.needsToken ? requireCaller(caller).key : network;
  api.bodies.take(holder, 0);
  const content = incoming.method === 'POST' ? await readContent(incoming, route, api.bodies, holder) : { body: {} };
  const request: Request = {
    query: url.searchParams,
    headers,
    network,
    ...content,
    ...(isHex(bearer, 64) && { token: bearer }),
  };

  await route.before?.(request, findCaller());
  // One transaction for the token check and the work: a token that was replaced meanwhile does nothing more.
  const answer = api.database.transaction(() => {
    try {
      return route.answer(request, findCaller());
    } catch (error) {
      if (error instanceof Refusal && error.keepsChanges) return refusalReply(error);
      throw error;
    }
  })();
  if (answer instanceof LongReply) return answer;
  const reply = answer instanceof Reply ? answer : new Reply(200, answer as object);
  if (!response.destroyed) response.once('close', api.bodies.keep(holder, reply.body.length));
  return reply;
}

async function readContent(
  request: IncomingMessage,
  route: Route,
  room: BodyRoom,
  holder: string,
): Promise<{ body: UnknownRecord; bytes?: Buffer }> {
  const type = request.headers['content-type']?.split(';')[0]?.trim() ?? '';
  const longestBinary = route.binary?.get(type);
  if (longestBinary !== undefined) {
    if (request.headers['content-length'] === undefined) throw new Refusal(411, INVALID_REQUEST);
    return { body: {}, bytes: await readBody(request, longestBinary, room, holder) };
  }
  const longest = route.longestJson ?? (route.needsToken ? LONGEST_JSON : LONGEST_JSON_OF_STRANGERS);
  const json = await readBody(request, longest, room, holder);
  if (hasTooManyMembers(json)) throw invalid();
  let body: unknown;
  try {
    body = JSON.parse(json.toString('utf8'));
  } catch {
    throw invalid();
  }
  if (!isRecord(body)) throw invalid();
  return { body };
}

/** Each member stands behind a comma or the bracket that opens what it is in. */
function hasTooManyMembers(json: Buffer): boolean {
  if (json.length <= MOST_MEMBERS) return false;
  let count = 0;
  for (let place = 0; place < json.length; place++) {
    const sign = json[place];
    if ((sign === 0x2c || sign === 0x5b || sign === 0x7b) && ++count > MOST_MEMBERS) return true;
  }
  return false;
}

async function readBody(request: IncomingMessage, longest: number, room: BodyRoom, holder: string): Promise<Buffer> {
  const tooLong = () => new Refusal(413, 'Слишком большой запрос.');
  if ((request.headers['content-encoding'] ?? 'identity') !== 'identity') throw invalid();
  if (Number(request.headers['content-length'] ?? 0) > longest) throw tooLong();
  let size = 0;
  const reading = new Promise<Buffer>((resolve, reject) => {
    const chunks: Buffer[] = [];
    const refuse = (failure: unknown) => {
      chunks.length = 0;
      request.off('data', keep);
      reject(failure);
    };
    const keep = (chunk: Buffer) => {
      if (size + chunk.length > longest) return refuse(tooLong());
      try {
        room.take(holder, chunk.length);
      } catch (failure) {
        return refuse(failure);
      }
      size += chunk.length;
      chunks.push(chunk);
    };
    request.on('data', keep);
    request.on('end', () => resolve(Buffer.concat(chunks)));
    request.on('error', reject);
  });
  return reading.finally(() => room.free(holder, size));
}

/** Lets the rest of a refused body go by: somebody who is still sending when the connection ends misses the answer. */
function passRest(request: IncomingMessage): Promise<void> {
  return new Promise(resolve => {
    let passed = 0;
    request.on('data', (chunk: Buffer) => {
      passed += chunk.length;
      if (passed > LONGEST_REST) resolve();
    });
    request.on('end', resolve);
    request.on('close', resolve);
  });
}

function refusalReply(error: unknown): Reply {
  if (error instanceof Refusal) return new Reply(error.status, { error: error.message, ...error.details });
  return new Reply(500, { error: FAILED });
}

function send(response: ServerResponse, reply: Reply | LongReply): void {
  const { status, type } = reply;
  const length = reply instanceof Reply ? reply.body.length : reply.length;
  response.setTimeout(LONGEST_UNREAD_MS);
  response.writeHead(status, { 'Content-Type': type, 'Content-Length': length, 'Cache-Control': 'no-store' });
  if (reply instanceof Reply) return void response.end(reply.body);
  pipeline(Readable.from(reply.chunks), response, () => {});
}
