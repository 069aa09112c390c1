/*
 * Lets clients hold a WebSocket open over which they hear that a topic of theirs has changed. A
 * caller first gets a ticket for a person, the client brings it along in its upgrade request, and
 * a valid one puts the socket among that person's connections. Changes are looked up there by
 * person, gathered for a moment and sent to each of the sockets. Tickets and connections live in
 * memory only, so a restart forgets both.
 */
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import { isAllowedOrigin } from './origins';
import { randomHex } from './secret';
import type { Events } from './server';

export type EventTopic = 'personal' | 'groups' | 'secure' | 'social';

const PROTOCOL = 'rivu.events.v1';
export const TICKET_MS = 15_000;
const PING = /^\s*\{\s*"type"\s*:\s*"ping"\s*\}\s*$/;
const LONGEST_SILENCE_MS = 45_000;
/** Changes of one topic within this time are told once. */
const GATHERING_MS = 50;

export type EventStream = Events & {
  /** Takes over a request that wants to become a WebSocket. */
  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void;
  close(): void;
};

/** Tells connected clients that something changed, never what. A lost event harms nothing: clients poll as well. */
export function createEventStream(now: () => number): EventStream {
  // Clients offer their ticket as a protocol, too: answering with the fixed name keeps it out of
  // the response.
  const server = new WebSocketServer({ noServer: true, maxPayload: 4096, handleProtocols: () => PROTOCOL });
  const tickets = new Map<string, { person: string; until: number }>();
  const connections = new Map<string, Set<WebSocket>>();
  const gathering = new Set<string>();
  const heardAt = new WeakMap<WebSocket, number>();

  const upkeep = setInterval(() => {
    for (const [ticket, { until }] of tickets) if (until <= now()) tickets.delete(ticket);
    for (const socket of server.clients) {
      // Only messages count as a sign of life, and the check runs every 15 s: a silent socket
      // falls about 45 to 60 s after its last one.
      if (performance.now() - (heardAt.get(socket) ?? 0) > LONGEST_SILENCE_MS) socket.terminate();
    }
  }, 15_000);
  upkeep.unref();

  function admit(socket: WebSocket, person: string): void {
    const own = connections.get(person) ?? new Set();
    connections.set(person, own.add(socket));
    heardAt.set(socket, performance.now());
    socket.on('message', (data, isBinary) => {
      heardAt.set(socket, performance.now());
      if (!isBinary && PING.test(data.toString())) socket.send('{"type":"pong"}');
    });
    socket.on('error', () => socket.terminate());
    socket.on('close', () => {
      own.delete(socket);
      if (own.size === 0 && connections.get(person) === own) connections.delete(person);
    });
    socket.send('{"type":"ready","protocol":1}');
  }

  return {
    ticket(person) {
      const ticket = randomHex(64);
      tickets.set(ticket, { person, until: now() + TICKET_MS });
      return ticket;
    },
    changed(people, topic) {
      for (const person of new Set(people)) {
        const change = `${topic} ${person}`;
        // The first change starts the timer and later ones join it: changes at 0, 20 and 49 ms
        // make one message at about 50, and one at 60 makes another.
        if (!connections.has(person) || gathering.has(change)) continue;
        gathering.add(change);
        // The transaction under way ends before any timer runs, so nobody is told of a change that can't be read yet.
        setTimeout(() => {
          gathering.delete(change);
          for (const socket of connections.get(person) ?? []) socket.send(`{"type":"changed","topic":"${topic}"}`);
        }, GATHERING_MS).unref();
      }
    },
    drop(person) {
      // Unused tickets go as well, or one of them would still open a new connection.
      for (const [ticket, held] of tickets) if (held.person === person) tickets.delete(ticket);
      for (const socket of connections.get(person) ?? []) socket.close(1008);
    },
    upgrade(request, socket, head) {
      const offered = (request.headers['sec-websocket-protocol'] ?? '').split(',').map(protocol => protocol.trim());
      const ticket = offered.find(protocol => protocol.startsWith('rivu-ticket.'))?.slice('rivu-ticket.'.length) ?? '';
      const held = tickets.get(ticket);
      // Gone before the checks, so a ticket serves for one attempt, even a failed one.
      tickets.delete(ticket);
      const isAdmitted =
        held !== undefined &&
        held.until > now() &&
        offered.includes(PROTOCOL) &&
        request.url === '/api/events' &&
        isAllowedOrigin(request.headers.origin, request.headers.host);
      if (!isAdmitted) {
        // Without a listener, an error on this raw socket would be thrown as an uncaught
        // exception.
        socket.on('error', () => socket.destroy());
        socket.end('HTTP/1.1 401 Unauthorized\r\nConnection: close\r\nContent-Length: 0\r\n\r\n');
        return;
      }
      server.handleUpgrade(request, socket, head, client => admit(client, held.person));
    },
    close() {
      clearInterval(upkeep);
      // Closing the WebSocket server alone leaves its clients connected.
      for (const socket of server.clients) socket.terminate();
      server.close();
    },
  };
}
