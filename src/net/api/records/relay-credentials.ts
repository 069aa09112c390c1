import { isRecord, isTextWithin, type UnknownRecord } from '@/basics/record-checks';
import { RIVU_LOGICAL_ORIGINS, RIVU_SERVICE_TURN_HOST } from '@/net/deployment';

/** A relay for calls, with access for a limited time. */
export type TurnServer = { urls: string[]; username: string; credential: string };

type Entry = {
  /** The hosts that the servers were accepted for. */
  readonly trust: string;
  servers: readonly TurnServer[];
  /** From when to when `servers` may be handed out. */
  since: number;
  until: number;
  pending?: Promise<TurnServer[]>;
};

const MOST_ENTRIES = 16;
const LONGEST_LIFETIME = 3_600_000;
/** A call that begins with the credentials must still be able to use them. */
const RESERVE = 120_000;
/** Without blanks and "\": programs disagree on where the host ends then. */
const ADDRESS = /^turns?:[^/?#\\\s]+(\?transport=(udp|tcp))?$/;

const entries = new Map<string, Entry>();

/**
 * The relays of a client, asked for once and then kept nearly as long as they hold. `key` is the client's `turnKey`, `host` the
 * name of its server; `trustedHosts` says where its relays may be. Callers at the same time share one request.
 */
export function cachedTurn(
  key: string,
  host: string,
  fetch: () => Promise<unknown>,
  now: () => number = Date.now,
  trustedHosts: readonly string[] = [host],
): Promise<TurnServer[]> {
  const trust = trustedHosts.join('\n');
  const held = entries.get(key);
  const entry: Entry = held?.trust === trust ? held : { trust, servers: [], since: 0, until: 0 };
  const start = now();
  // A clock that went back would keep them long after they have expired.
  if (start >= entry.since && start < entry.until) return Promise.resolve(copyOf(entry.servers));
  if (entry.pending !== undefined) return entry.pending;
  if (!held && entries.size >= MOST_ENTRIES) entries.delete(entries.keys().next().value!);
  entries.set(key, entry);

  const pending = renew(entry, start, async () => {
    const reply = await fetch();
    return { reply, servers: serviceTurnServers(reply, host, trustedHosts) };
  }).finally(() => {
    if (entry.pending === pending) delete entry.pending;
  });
  entry.pending = pending;
  return pending;
}

/** Drops the relay credentials kept under a client's `turnKey`. */
export function invalidateTurn(key: string): void {
  entries.delete(key);
}

async function renew(
  entry: Entry,
  start: number,
  read: () => Promise<{ reply: unknown; servers: TurnServer[] }>,
): Promise<TurnServer[]> {
  const { reply, servers } = await read();
  const lifetime = lifetimeOf(reply as UnknownRecord, servers, start);
  if (lifetime !== undefined && lifetime <= 0) throw new Error('Истёк срок доступа TURN.');
  entry.servers = servers;
  entry.since = start;
  entry.until = lifetime === undefined ? 0 : start + Math.max(0, Math.min(lifetime, LONGEST_LIFETIME) - RESERVE);
  return copyOf(servers);
}

/** By the server's own clock where it tells the time, else by the seconds that a user name for a limited time begins with. */
function lifetimeOf(reply: UnknownRecord, servers: readonly TurnServer[], start: number): number | undefined {
  const lifetime = timeOf(reply.expiresAt) - timeOf(reply.serverTime);
  if (Number.isFinite(lifetime)) return lifetime;
  const expiries = servers.flatMap(({ username }) => /^\d+(?=:|$)/.exec(username) ?? []);
  return expiries.length ? Math.min(...expiries.map(Number)) * 1000 - start : undefined;
}

function timeOf(value: unknown): number {
  return typeof value === 'number' || (typeof value === 'string' && value.trim()) ? Number(value) : Number.NaN;
}

/** Accepts the relays of a reply when they stand where this client's relays may be. */
export function serviceTurnServers(
  reply: unknown,
  host: string,
  trustedHosts: readonly string[] = [host],
): TurnServer[] {
  const [trusted, ...more] = trustedHosts;
  const isServiceHost =
    trusted === RIVU_SERVICE_TURN_HOST && RIVU_LOGICAL_ORIGINS.some(origin => new URL(origin).hostname === host);
  if (!trusted || more.length > 0 || (trusted !== host && !isServiceHost)) {
    throw new Error('Untrusted TURN service policy');
  }
  return ownTurnServers(reply, trusted);
}

export function ownTurnServers(reply: unknown, trustedHost: string): TurnServer[] {
  const servers = isRecord(reply) ? reply.iceServers : undefined;
  if (!Array.isArray(servers) || servers.length < 1 || servers.length > 4) {
    throw new Error('Сервер не вернул подходящую конфигурацию TURN.');
  }
  return servers.map(server => parseServer(server, trustedHost));
}

function parseServer(server: unknown, trustedHost: string): TurnServer {
  const { username, credential, urls }: UnknownRecord = isRecord(server) ? server : {};
  if (!isTextWithin(username, 1, 256) || !isTextWithin(credential, 1, 256)) throw new Error('Неверные реквизиты TURN.');
  const addresses: unknown[] = Array.isArray(urls) ? urls : [urls];
  if (urls === undefined || addresses.length < 1 || addresses.length > 8) {
    throw new Error('Неверный список адресов TURN.');
  }
  return { urls: addresses.map(address => parseAddress(address, trustedHost)), username, credential };
}

function parseAddress(address: unknown, trustedHost: string): string {
  let url: URL;
  try {
    if (typeof address !== 'string' || !ADDRESS.test(address)) throw new TypeError('not the form of a relay');
    url = new URL(address.replace(/^turns?:/, 'https://'));
  } catch {
    throw new Error('Неверный адрес TURN.');
  }
  if (url.hostname !== trustedHost.toLowerCase() || url.username || url.password || url.hash) {
    throw new Error('TURN должен находиться на указанном вами VPS.');
  }
  return address as string;
}

function copyOf(servers: readonly TurnServer[]): TurnServer[] {
  return servers.map(({ urls, username, credential }) => ({ urls: [...urls], username, credential }));
}
