import { randomUUID } from 'node:crypto';
import type { Socket } from 'node:dgram';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { areas } from './areas';
import { createBodyRoom } from './ground/body-room';
import { clearingTables, createClearingUp } from './ground/clearing';
import { createSql, openDatabase, openTables } from './ground/database';
import { countHoldings } from './ground/disk-room';
import { createEventStream } from './ground/event-stream';
import { gmail, type Mail } from './ground/mail';
import { mapTile } from './ground/map-tiles';
import { isLoopback } from './ground/origins';
import { answerApi } from './ground/requests';
import { loadSecret } from './ground/secret';
import type { Aftermath, Route, Server } from './ground/server';
import { serveSite } from './ground/site';
import { createTries } from './ground/tries';
import { openWeb, type Web } from './ground/web';
import { codeLetter, senderMailbox } from './records/email-sender';
import { personByToken, wasDeleted } from './records/people';
import { createInstances } from './records/presence';
import { createRoomMaker } from './records/room-maker';
import { openRelaySocket, serveRelay } from './relay/relay';
import { relayAccessOf } from './relay/relay-access';
import { tableSteps } from './table-steps';

const UPKEEP_MS = 10_000;
/** Clients ask every few seconds: a connection that ended between two questions would cost the second one. */
const IDLE_MS = 75_000;

const LASTING = { 'Cache-Control': 'public, max-age=86400' };

export type ServerSettings = {
  /** Where everything is kept; without it a temporary folder that goes with the server. */
  readonly folder?: string;
  /** 0, which is the default, takes any free port. */
  readonly port?: number;
  readonly host?: string;
  /** A proxy on this machine names in `X-Forwarded-For` who asks. */
  readonly hasProxy?: boolean;
  /** The built browser app, served from the same port. */
  readonly site?: string;
  /** Mail codes are written to the log and calls confirm themselves. The server then listens on this machine alone. */
  readonly development?: boolean;
  /** A lower-case UUID of version 4. Without it the server makes one and keeps it. */
  readonly serverId?: string;
  readonly invites?: readonly string[];
  readonly emailOnlyRecovery?: boolean;
  /** People read and accept the sample documents before they register. */
  readonly asksConsent?: boolean;
  /** Devices that want to can move their chats to secure rooms. */
  readonly hasSecureRelay?: boolean;
  /** The logins of those who choose the quality of their calls, and may measure how fast they are connected. */
  readonly dedicated?: readonly string[];
  /** The logins or public keys of the first administrators: each name counts once. */
  readonly administrators?: readonly string[];
  /** Which of the product's servers this is. The one abroad keeps less of what people do. */
  readonly region?: 'ru' | 'eea';
  readonly mail?: Mail;
  readonly web?: Web;
  readonly now?: () => number;
  readonly log?: (line: string) => void;
};

export type RunningServer = {
  readonly url: string;
  readonly port: number;
  readonly serverId: string;
  /** The last code that was sent to this address (development only). */
  codeFor(email: string): string | undefined;
  close(): Promise<void>;
};

export async function startServer(settings: ServerSettings = {}): Promise<RunningServer> {
  const { host = '127.0.0.1', port = 0, development = false } = settings;
  if (development && !isLoopback(host)) {
    throw new Error(`Development settings are for this machine alone: the server can't listen on ${host} with them.`);
  }
  const relay = await openRelaySocket(host, port);
  // The port first: a second server started by mistake must not touch the folder.
  const http = createServer({ keepAliveTimeout: IDLE_MS });
  await new Promise<void>((resolve, reject) => {
    http.once('error', reject);
    http.listen(port, host, resolve);
  }).catch(error => {
    relay.close();
    throw error;
  });
  const stopListening = async () => {
    // Whoever ends the server twice does no harm.
    if (http.listening) relay.close();
    const closed = new Promise(resolve => http.close(resolve));
    http.closeAllConnections();
    await closed;
  };

  const folder = settings.folder ?? mkdtempSync(join(tmpdir(), 'rivu-'));
  try {
    // Nothing below waits, so the first request finds everything in place.
    const work = openWork(folder, relay, settings);
    http.on('request', work.answer);
    http.on('upgrade', work.upgrade);
    const { port: takenPort } = http.address() as AddressInfo;
    return {
      url: `http://${host.includes(':') ? `[${host}]` : host}:${takenPort}`,
      port: takenPort,
      serverId: work.serverId,
      codeFor: work.codeFor,
      async close() {
        work.stop();
        await stopListening();
        work.closeDatabase();
        if (settings.folder === undefined) rmSync(folder, { recursive: true, force: true });
      },
    };
  } catch (error) {
    await stopListening();
    throw error;
  }
}

/** Opens the folder and all areas. */
function openWork(folder: string, relay: Socket, settings: ServerSettings) {
  const { development = false, site, now = Date.now, log = console.log, mail = gmail, web = openWeb() } = settings;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const database = openDatabase(folder, settings.folder !== undefined);
  openTables(database, [clearingTables, ...areas.map(area => area.tables ?? '')].join('\n'), tableSteps);
  countHoldings(
    database,
    areas.flatMap(area => area.holdings ?? []),
  );
  const sql = createSql(database);
  const events = createEventStream(now);
  const tries = createTries(now);
  const codes = new Map<string, string>();

  const follow: Aftermath = {
    acknowledged(recipient, sender, id) {
      for (const { after } of works) after?.acknowledged?.(recipient, sender, id);
    },
    finished(recipient, sender, id) {
      for (const { after } of works) after?.finished?.(recipient, sender, id);
    },
    withdrawn(recipient, sender, id) {
      for (const { after } of works) after?.withdrawn?.(recipient, sender, id);
    },
    revoked(sender, id) {
      for (const { after } of works) after?.revoked?.(sender, id);
    },
    pairEnded(one, other) {
      for (const { after } of works) after?.pairEnded?.(one, other);
    },
  };
  const server: Server = {
    sql,
    folder,
    now,
    secret: loadSecret(folder),
    tries,
    events,
    instances: createInstances({ sql, now }),
    follow,
    clearing: { soon: () => clearing.soon(), isDone: note => clearing.isDone(note) },
    relayPort: relay.address().port,
    confirmation: {
      confirmsCalls: development,
      sendsLetters: () => development || senderMailbox(server) !== undefined,
      sendCode(email, code) {
        if (development) {
          codes.set(email, code);
          log(`Code for ${email}: ${code}`);
        }
        const mailbox = senderMailbox(server);
        if (mailbox) mail.send(mailbox, codeLetter(email, code)).catch(error => log(`Mail: ${error.message}`));
      },
      showCode: (login, code) => log(`Code for ${login}: ${code}`),
    },
    mail,
    web,
    settings: {
      serverId: settings.serverId ?? keptServerId(sql),
      invites: settings.invites ?? [],
      emailOnlyRecovery: settings.emailOnlyRecovery ?? false,
      asksConsent: settings.asksConsent ?? false,
      hasSecureRelay: settings.hasSecureRelay ?? false,
      dedicated: settings.dedicated ?? [],
      administrators: settings.administrators ?? [],
      region: settings.region ?? 'ru',
    },
  };
  const works = areas.map(area => area.open(server));
  const clearing = createClearingUp({
    ...{ database, sql, now, log },
    // An area refers to those above it in the list.
    works: works.toReversed(),
    expiring: areas.flatMap(area => area.expiring ?? []),
    makeRoom: createRoomMaker(server),
  });
  // An earlier run may have left something.
  clearing.soon();
  serveRelay(relay, { access: userName => relayAccessOf(server, userName), now });

  const routes = new Map<string, Route>();
  for (const [name, route] of works.flatMap(work => Object.entries(work.routes))) {
    if (routes.has(name)) throw new Error(`Two areas answer ${name}.`);
    routes.set(name, route);
  }
  const { serverId } = server.settings;
  const api = {
    database,
    routes,
    serverId,
    bodies: createBodyRoom(),
    hasProxy: settings.hasProxy ?? false,
    log,
    personByToken: (token: string) => personByToken(server, token),
    wasDeleted: (token: string) => wasDeleted(server, token),
  };

  const upkeep = setInterval(() => {
    try {
      tries.sweep();
      server.instances.sweep();
      clearing.work();
      for (const { upkeep } of works) if (upkeep) database.transaction(upkeep)();
      database.pragma('incremental_vacuum(256)');
    } catch (error) {
      log(`Clearing up: ${(error as Error).message}`);
    }
  }, UPKEEP_MS);
  upkeep.unref();

  return {
    serverId,
    upgrade: events.upgrade,
    codeFor: (email: string) => codes.get(email),
    answer(request: IncomingMessage, response: ServerResponse) {
      const url = addressOf(request);
      if (!url) return void response.writeHead(400, { 'Content-Length': 0 }).end();
      const tile = mapTile(url.pathname);
      if (tile) return void response.writeHead(200, { 'Content-Type': 'image/png', ...LASTING }).end(tile);
      const isApi = site === undefined || url.pathname.startsWith('/api/') || url.pathname === '/health';
      const answer = isApi ? answerApi(api, request, response, url) : serveSite(site, request, response, url.pathname);
      answer.catch((error: Error) => {
        log(`${request.method} ${url.pathname}: ${error.stack}`);
        response.destroy();
      });
    },
    stop() {
      clearInterval(upkeep);
      clearing.stop();
      events.close();
    },
    closeDatabase: () => database.close(),
  };
}

function addressOf(request: IncomingMessage): URL | undefined {
  try {
    return new URL(request.url ?? '', 'http://server');
  } catch {
    return undefined;
  }
}

/** The name by which clients recognise this server, made at its first start. */
function keptServerId(sql: Server['sql']): string {
  sql('CREATE TABLE IF NOT EXISTS identity (server_id TEXT NOT NULL) STRICT').run();
  sql('INSERT INTO identity SELECT ? WHERE NOT EXISTS (SELECT 1 FROM identity)').run(randomUUID());
  return sql<{ server_id: string }>('SELECT server_id FROM identity').get()!.server_id;
}
