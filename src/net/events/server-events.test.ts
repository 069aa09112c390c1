import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type WebSocket, WebSocketServer } from 'ws';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { accessClient, prepareAccess } from '@/net/api/access/access-client';
import type { ServerClient } from '@/net/api/client/server-client';
import { appState } from '@/platform/app-state.memory';
import { type RunningServer, startServer } from '../../../server/start';
import { type FaultyServer, replies, startFaultyServer } from '../test-server/faulty-server';
import { freePort } from '../test-server/free-port';
import { quickenTime } from '../test-server/quick-time';
import { type ServerEvent, watchServerEvents } from './server-events';

const invite = 'a'.repeat(64);
const token = 'b'.repeat(64);
let ends: (() => unknown)[];

beforeEach(() => {
  ends = [];
});
afterEach(async () => {
  vi.unstubAllGlobals();
  for (const end of ends.reverse()) await end();
});

/** The events as short words, oldest first. */
function noted(watch: (listener: (event: ServerEvent) => void) => () => void): string[] {
  const events: string[] = [];
  ends.push(watch(event => events.push(event.type === 'changed' ? event.topic : event.type)));
  return events;
}

test('a change on the server is told at once, and a server that was away is found again', async () => {
  resetDevice();
  await nativeProfile.initialize();
  const folder = mkdtempSync(join(tmpdir(), 'rivu-events-'));
  ends.push(() => rmSync(folder, { recursive: true }));
  const port = await freePort();
  const start = () => startServer({ folder, port, invites: [invite], log: () => {} });
  let server: RunningServer = await start();
  ends.push(() => server.close());
  await prepareAccess({ url: server.url, invite }, 'vps-relay');
  const client: ServerClient = await accessClient(server.url, 'vps-relay');
  ends.push(() => client.close());

  quickenTime(20);
  const events = noted(listener => client.watchEvents(listener));
  await vi.waitFor(() => expect(events).toEqual(['ready']));
  await client.request('/api/blocks', { peer: token, blocked: true });
  await vi.waitFor(() => expect(events).toEqual(['ready', 'personal']));
  expect(noted(listener => client.watchEvents(listener))).toEqual(['ready']);

  appState.change('background');
  appState.change('active');
  expect(events.at(-1)).toBe('ready');

  await server.close();
  await vi.waitFor(() => expect(events.at(-1)).toBe('disconnected'));
  await new Promise(resolve => setTimeout(resolve, 5000));
  server = await start();
  await vi.waitFor(() => expect(events.at(-1)).toBe('ready'));
  await client.request('/api/blocks', { peer: token, blocked: false });
  await vi.waitFor(() => expect(events.at(-1)).toBe('personal'));
});

/** A server whose event streams do what `play` makes them do. */
async function startStreams(play: (stream: WebSocket) => void): Promise<FaultyServer> {
  const server = await startFaultyServer(replies({ protocol: 1, ticket: token, expiresIn: 15_000 }));
  const streams = new WebSocketServer({ server: server.http, handleProtocols: () => 'rivu.events.v1' });
  streams.on('connection', play);
  ends.push(() => server.close());
  return server;
}

const READY = '{"type":"ready","protocol":1}';

test('an older server is told the token on the open stream, and only what it may say counts', async () => {
  const heard: string[] = [];
  const server = await startStreams(stream => {
    stream.on('message', data => heard.push(String(data)));
    stream.send('{"type":"changed","topic":"groups"}');
    stream.send(READY);
    stream.send('<html>');
    stream.send('{"type":"changed","topic":"calls"}');
    stream.send(Buffer.from('{"type":"changed","topic":"personal"}'));
    stream.send('{"type":"changed","topic":"social"}');
  });
  server.answer(replies({}, 404));
  const events = noted(listener => watchServerEvents(server.url, token, listener));
  await vi.waitFor(() => expect(events).toEqual(['ready', 'social']));
  await vi.waitFor(() => expect(heard).toEqual([JSON.stringify({ type: 'auth', token })]));
});

test('a stream that has gone silent is replaced', async () => {
  quickenTime(60);
  const server = await startStreams(stream => stream.send(READY));
  const events = noted(listener => watchServerEvents(server.url, token, listener));
  await vi.waitFor(() => expect(events.slice(0, 3)).toEqual(['ready', 'disconnected', 'ready']));
});

test('an admission that says something else is asked for again, and the last listener ends it all', async () => {
  quickenTime(20);
  const streams: WebSocket[] = [];
  const server = await startStreams(stream => {
    streams.push(stream);
    stream.send(READY);
  });
  const admission = { protocol: 1, ticket: token, expiresIn: 15_000 };
  server.answer(replies({ ...admission, expiresIn: 14_000 }), replies({}, 500), replies(admission));
  const listeners = [vi.fn(), vi.fn()];
  const stop = listeners.map(listener => watchServerEvents(server.url, token, listener));
  await vi.waitFor(() => expect(listeners[1]).toHaveBeenCalledWith({ type: 'ready' }));
  expect(server.requests).toHaveLength(3);
  stop[0]!();
  stop[0]!();
  expect(streams[0]!.readyState).toBe(1);
  stop[1]!();
  await vi.waitFor(() => expect(streams[0]!.readyState).toBe(3));
  expect(listeners[1]).toHaveBeenCalledTimes(1);
});
