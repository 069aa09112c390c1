import type { ClientRequest } from 'node:http';
import { setImmediate } from 'node:timers';
import { NativeFailure, nativeModule, SharedObject, threaded } from './expo-core';
import { type Internet, unpacked } from './internet';

type State = 'new' | 'started' | 'received' | 'streaming' | 'canceled' | 'complete' | 'failed';
type RequestInit = { credentials: string; headers: [string, string][]; method: string; redirect: string };

const joined = (parts: Uint8Array[]) => new Uint8Array(Buffer.concat(parts));

/** `expo/fetch`. */
export function fetchModule(internet: Internet) {
  class NativeResponse extends SharedObject {
    private state: State = 'new';
    private parts: Uint8Array[] = [];
    private waiting: { states: State[]; go: () => void }[] = [];
    private init = { headers: [] as [string, string][], status: -1, statusText: '', url: '' };
    error: Error | undefined;
    redirect = 'follow';
    bodyUsed = false;

    get _rawHeaders() {
      return this.init.headers;
    }
    get status() {
      return this.init.status;
    }
    get statusText() {
      return this.init.statusText;
    }
    get url() {
      return this.init.url;
    }
    get redirected() {
      return false;
    }

    become(state: State) {
      this.state = state;
      const [ready, others] = [[] as typeof this.waiting, [] as typeof this.waiting];
      for (const each of this.waiting) (each.states.includes(state) ? ready : others).push(each);
      this.waiting = others;
      for (const { go } of ready) go();
    }
    reaches(...states: State[]): Promise<void> {
      if (states.includes(this.state)) return Promise.resolve();
      return new Promise(go => this.waiting.push({ states, go }));
    }
    /** Tells JavaScript in a turn of its own. */
    private tell(event: string, value?: unknown) {
      setImmediate(() => this.emit(event, value));
    }

    fail(error: Error) {
      if (!['started', 'received', 'streaming', 'canceled'].includes(this.state)) return;
      if (this.state === 'streaming') this.tell('didFailWithError', error.message);
      this.error = error;
      this.become('failed');
      this.tell('readyForJSFinalization');
    }

    receive(url: string, response: Parameters<typeof unpacked>[0]) {
      const { headers, body } = unpacked(response);
      const { statusCode = 0, statusMessage = '' } = response;
      if (this.redirect === 'error' && statusCode >= 300 && statusCode < 400 && response.headers.location) {
        response.destroy();
        return this.fail(
          new NativeFailure('ERR_FETCH_REDIRECT', "Redirect is not allowed when redirect mode is 'error'"),
        );
      }
      this.init = { headers, status: statusCode, statusText: statusMessage, url };
      this.become('received');
      // It ends as complete however it ended: what came until then counts as the whole reply.
      let isOver = false;
      const end = (error?: Error) => {
        if (isOver) return;
        isOver = true;
        if (error && this.state === 'streaming') this.tell('didFailWithError', error.message);
        else if (this.state === 'streaming') this.tell('didComplete');
        this.become('complete');
        this.tell('readyForJSFinalization');
      };
      body.on('data', (part: Buffer) => {
        if (this.state === 'received') this.parts.push(part);
        else if (this.state === 'streaming') this.tell('didReceiveResponseData', new Uint8Array(part));
      });
      body.on('end', () => end());
      body.on('error', end);
      response.on('close', () =>
        setImmediate(end, response.complete ? undefined : new Error('unexpected end of stream')),
      );
    }

    private take() {
      this.bodyUsed = true;
      return joined(this.parts.splice(0));
    }
    async startStreaming() {
      if (this.state === 'complete') return this.take();
      if (this.state !== 'received') return null;
      this.become('streaming');
      this.tell('didReceiveResponseData', this.take());
      return null;
    }
    async cancelStreaming() {
      if (this.state === 'streaming') this.become('canceled');
    }
    async arrayBuffer() {
      await this.reaches('complete');
      return this.take().buffer;
    }
    async text() {
      await this.reaches('complete');
      return Buffer.from(this.take()).toString();
    }
  }

  class NativeRequest extends SharedObject {
    private sent: ClientRequest | undefined;
    constructor(private readonly response: NativeResponse) {
      super();
    }
    async start(url: string, { headers, method, redirect }: RequestInit, body: Uint8Array | null) {
      const { response } = this;
      response.redirect = redirect;
      response.become('started');
      try {
        this.sent = internet.request(url, { method, headers, body }, reply => response.receive(url, reply));
        this.sent.on('error', error => response.fail(error));
      } catch (error) {
        response.fail(error as Error);
      }
      await response.reaches('received', 'failed');
      if (response.error) throw response.error;
    }
    async cancel() {
      if (!this.sent) return;
      this.response.fail(new NativeFailure('ERR_FETCH_REQUEST_CANCELED', 'Fetch request has been canceled'));
      this.sent.destroy();
    }
  }

  for (const [type, names] of [
    [NativeResponse, ['startStreaming', 'cancelStreaming', 'arrayBuffer', 'text']],
    [NativeRequest, ['start', 'cancel']],
  ] as const) {
    const { prototype } = type as unknown as { prototype: Record<string, (...values: unknown[]) => unknown> };
    for (const name of names) prototype[name] = threaded(`${type.name}.${name}`, prototype[name]!);
  }
  return nativeModule('ExpoFetchModule', { NativeResponse, NativeRequest });
}
