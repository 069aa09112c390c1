import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { isAbortError } from '@/basics/abort';
import { streamingFetch } from './http';
import { createFetch, withWholeReads } from './http-client';

let server: Server;
let base: string;

beforeAll(async () => {
  server = createServer((request, response) => {
    if (request.url === '/moved') response.writeHead(302, { location: '/slow' }).end();
    else if (request.url === '/slow') response.writeHead(200).write('first');
    else response.end('whole');
  });
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  server.closeAllConnections();
  server.close();
});

test('a reply arrives while it is still being sent, and an abort ends it', async () => {
  const control = new AbortController();
  const reply = await streamingFetch(`${base}/slow`, { signal: control.signal });
  const reader = reply.clone().body!.getReader();
  expect(new TextDecoder().decode((await reader.read()).value)).toBe('first');
  const text = reply.text();
  control.abort();
  await expect(text).rejects.toSatisfy(isAbortError);
  await expect(streamingFetch(base, { signal: control.signal })).rejects.toSatisfy(isAbortError);
});

test('a refused redirect hands nothing over, even where the platform follows it', async () => {
  const careless = createFetch((url, options) => fetch(url, { ...options, redirect: 'follow' }));
  await expect(careless(`${base}/moved`, { redirect: 'error' })).rejects.toThrow('Network request failed');
  expect(await (await careless(`${base}?a=1#part`, { redirect: 'error' })).text()).toBe('whole');
});

test('a server that is not there reads alike on every device', async () => {
  await expect(streamingFetch('http://127.0.0.1:1/')).rejects.toThrow(new TypeError('Network request failed'));
});

test('half of a reply is a failed one, whatever the platform makes of it', async () => {
  const control = new AbortController();
  // A compressed reply has no length.
  const cut = async (_: string, options?: RequestInit) => {
    const isPlain = new Headers(options?.headers).get('Accept-Encoding') === 'identity';
    return new Response('{"a":1}', { headers: isPlain ? { 'Content-Length': '9' } : {} });
  };
  const aborted = async () => {
    setTimeout(() => control.abort());
    const late = new Response('half');
    late.text = () => new Promise(resolve => setTimeout(() => resolve('half'), 5));
    return late;
  };
  await expect((await createFetch(withWholeReads(cut))(base)).json()).rejects.toThrow('Network request failed');
  const reply = await createFetch(aborted)(base, { signal: control.signal });
  await expect(reply.text()).rejects.toSatisfy(isAbortError);
});
