/*
 * Runs `answerApi` behind a real HTTP server on the loopback address and checks that clients who
 * leave long answers unread are refused more until they let go.
 */
import { createServer, type IncomingMessage, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import Database from 'better-sqlite3';
import { expect, it } from 'vitest';
import { createBodyRoom } from './body-room';
import { answerApi } from './requests';
import { forAnyone } from './server';

it('who reads no answers gets no more of them', async () => {
  const api = {
    database: new Database(':memory:'),
    routes: new Map([['GET /api/long', forAnyone(() => ({ text: 'x'.repeat(3e7) }))]]),
    serverId: '',
    bodies: createBodyRoom(),
    personByToken: () => undefined,
    wasDeleted: () => false,
    log: () => {},
  };
  const server = createServer((incoming, response) => {
    void answerApi(api, incoming, response, new URL(incoming.url!, 'http://server'));
  });
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  const ask = () =>
    new Promise<IncomingMessage>((resolve, reject) => {
      // Resolves once the headers are there and leaves the body unread. Without an agent, each
      // request has a connection of its own.
      const asked = request({ port, path: '/api/long', agent: false }, resolve);
      asked.on('error', reject).end();
    });
  const unread: IncomingMessage[] = [];
  for (let count = 0; count < 6; count++) unread.push(await ask());
  expect(unread.map(({ statusCode }) => statusCode)).toEqual([200, 200, 200, 429, 429, 429]);
  for (const answer of unread) answer.destroy();
  // The server learns a little later that the connections are gone, hence the polling. Each probe
  // is destroyed at once, so as not to hold an unread answer itself.
  await expect.poll(async () => (await ask()).destroy().statusCode).toBe(200);
  // `close` alone would wait for connections that are still busy.
  server.closeAllConnections();
  server.close();
});
