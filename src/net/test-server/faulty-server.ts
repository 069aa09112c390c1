import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';

export type SeenRequest = {
  readonly method: string;
  /** With its query. */
  readonly path: string;
  readonly headers: IncomingMessage['headers'];
  readonly body: Buffer;
};

/** Answers one request in whatever way a healthy server never would. */
export type Answer = (response: ServerResponse, request: SeenRequest) => void;

export type FaultyServer = {
  readonly url: string;
  /** For a test that answers WebSockets as well. */
  readonly http: Server;
  /** All that arrived, oldest first. */
  readonly requests: SeenRequest[];
  /** From now on; a list is used up one by one, and its last answer stays. */
  answer(...answers: readonly Answer[]): void;
  close(): Promise<void>;
};

/** A server for the failures that the local server doesn't have. */
export async function startFaultyServer(...first: readonly Answer[]): Promise<FaultyServer> {
  const requests: SeenRequest[] = [];
  let answers = [...first];
  const http = createServer(async (request, response) => {
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk);
    const seen = {
      method: request.method ?? '',
      path: request.url ?? '',
      headers: request.headers,
      body: Buffer.concat(chunks),
    };
    requests.push(seen);
    const answer = answers.length > 1 ? answers.shift() : answers[0];
    answer?.(response, seen);
  });
  await new Promise<void>(resolve => http.listen(0, '127.0.0.1', resolve));
  return {
    url: `http://127.0.0.1:${(http.address() as AddressInfo).port}`,
    http,
    requests,
    answer(...next) {
      answers = [...next];
    },
    async close() {
      const closed = new Promise(resolve => http.close(resolve));
      http.closeAllConnections();
      await closed;
    },
  };
}

export const replies =
  (value: unknown, status = 200): Answer =>
  response =>
    void response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(value));

/** The head and perhaps the beginning of a body, then nothing more. */
export const stalls =
  (beginning = ''): Answer =>
  response => {
    response.writeHead(200, { 'Content-Type': 'application/json' }).flushHeaders();
    if (beginning) response.write(beginning);
  };

/** A letter every four seconds. */
export const trickles =
  (body: string): Answer =>
  async response => {
    for (const letter of body) {
      response.write(letter);
      await new Promise(resolve => setTimeout(resolve, 4000));
    }
    response.end();
  };

export const neverAnswers: Answer = () => {};
export const cutsTheConnection: Answer = response => void response.destroy();

export const redirects =
  (location: string): Answer =>
  response =>
    void response.writeHead(307, { Location: location }).end();
