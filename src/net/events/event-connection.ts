import { parseJsonRecord } from '@/basics/json';
import { timePassed } from '@/basics/time-passed';
import { steadyTimers } from '@/platform/steady-timers';
import { openWebSocket } from '@/platform/web-socket';
import { serverTransportFailed, serverTransportOrigin } from '../route/server-route';
import { requestEventTicket } from './event-ticket';

const TOPICS = ['groups', 'personal', 'secure', 'social'] as const;

export type ServerEvent =
  /** Events flow. Whatever changed before may have been missed: fetch. It repeats when the app comes to the front. */
  | { readonly type: 'ready' }
  | { readonly type: 'disconnected' }
  | { readonly type: 'changed'; readonly topic: (typeof TOPICS)[number] };

/** Takes the function to call when the device wakes up, and gives back the one that ends this. */
export type WakeSource = (wake: () => void) => () => void;

const PING_MS = 15_000;
const LONGEST_SILENCE_MS = 45_000;
const FIRST_DELAY_MS = 1000;
const LONGEST_DELAY_MS = 30_000;

/** One event stream of one server for one device token. It finds the server again by itself until it is closed. */
export class EventConnection {
  readonly listeners = new Set<(event: ServerEvent) => void>();
  ready = false;
  private closed = false;
  /** Failed attempts since the stream was last ready. */
  private attempt = 0;
  private lastSeen = 0;
  /** Ends the attempt that is under way: a later step of it then does nothing. */
  private admission = new AbortController();
  private socket: WebSocket | undefined;
  private endHeartbeat = () => {};
  private endRetry = () => {};
  private readonly stopLifecycle: () => void;

  constructor(
    private readonly base: string,
    private readonly token: string,
    lifecycle: WakeSource,
  ) {
    this.stopLifecycle = lifecycle(() => this.wake());
    this.connect();
  }

  emit(event: ServerEvent): void {
    for (const listener of [...this.listeners]) {
      try {
        listener(event);
      } catch {
        // The others must hear of it all the same, and the stream goes on.
      }
    }
  }

  /** Begins anew without any delay. */
  reconnect(): void {
    // A wake that was under way when the connection was closed still arrives.
    if (this.closed) return;
    this.drop();
    this.connect();
    this.emit({ type: 'disconnected' });
  }

  close(): void {
    this.closed = true;
    this.listeners.clear();
    this.drop();
    this.stopLifecycle();
  }

  private wake(): void {
    if (this.ready && !this.isSilent()) this.emit({ type: 'ready' });
    else this.reconnect();
  }

  private drop(): void {
    this.endRetry();
    this.endHeartbeat();
    this.admission.abort();
    const { socket } = this;
    this.socket = undefined;
    this.ready = false;
    socket?.close();
  }

  private connect(): void {
    this.admission = new AbortController();
    const { signal } = this.admission;
    this.open(signal).catch(() => {
      if (!signal.aborted) this.schedule();
    });
  }

  private async open(superseded: AbortSignal): Promise<void> {
    const origin = await serverTransportOrigin(this.base);
    if (superseded.aborted) return;
    const ticket = await requestEventTicket(this.base, origin, this.token, superseded);
    if (superseded.aborted) return;
    const protocols = ticket === undefined ? [] : ['rivu.events.v1', `rivu-ticket.${ticket}`];
    try {
      const socket = openWebSocket(`${origin.replace(/^http/, 'ws')}/api/events`, protocols);
      this.listen(socket, origin, ticket === undefined);
    } catch (error) {
      serverTransportFailed(this.base, origin);
      throw error;
    }
  }

  private listen(socket: WebSocket, origin: string, sendsToken: boolean): void {
    const whileCurrent =
      <Event>(react: (event: Event) => void) =>
      (event: Event) => {
        if (socket === this.socket) react(event);
      };
    this.socket = socket;
    this.lastSeen = Date.now();
    this.endHeartbeat = steadyTimers.every(PING_MS, () => this.beat(socket));
    socket.onopen = whileCurrent(() => {
      if (sendsToken) socket.send(JSON.stringify({ type: 'auth', token: this.token }));
    });
    socket.onmessage = whileCurrent(({ data }: MessageEvent) => this.receive(data));
    socket.onerror = whileCurrent(() => {
      serverTransportFailed(this.base, origin);
      socket.close();
    });
    socket.onclose = whileCurrent(() => {
      this.drop();
      this.schedule();
      this.emit({ type: 'disconnected' });
    });
  }

  private receive(data: unknown): void {
    const message = parseMessage(data);
    if (message?.type === 'ready' && message.protocol === 1) {
      this.ready = true;
      this.attempt = 0;
      this.lastSeen = Date.now();
      this.emit({ type: 'ready' });
    } else if (this.ready && (message?.type === 'pong' || message?.type === 'changed')) {
      this.lastSeen = Date.now();
      const topic = message.type === 'changed' && TOPICS.find(known => known === message.topic);
      if (topic) this.emit({ type: 'changed', topic });
    }
  }

  private beat(socket: WebSocket): void {
    if (this.isSilent()) this.reconnect();
    else if (this.ready && socket.readyState === 1) socket.send('{"type":"ping"}');
  }

  private isSilent(): boolean {
    return timePassed(this.lastSeen) > LONGEST_SILENCE_MS;
  }

  private schedule(): void {
    const delay = Math.min(LONGEST_DELAY_MS, FIRST_DELAY_MS * 2 ** Math.min(this.attempt, 5));
    this.attempt += 1;
    this.endRetry = steadyTimers.after(delay * (0.8 + 0.4 * Math.random()), () => this.connect());
  }
}

function parseMessage(data: unknown): { readonly [member: string]: unknown } | undefined {
  return typeof data === 'string' ? parseJsonRecord(data) : undefined;
}
