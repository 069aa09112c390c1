/*
 * Sends requests through `serverFetch` to a local server that fails on demand, and counts how
 * often a watcher is told to go on. A failed request starts health checks that repeat while
 * somebody watches, and the watcher is called once the server answers after a failed check. The
 * record of servers that are away is shared by the whole module, so each test starts a server of
 * its own.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { network } from '@/platform/network-state.memory';
import { cutsTheConnection, replies, startFaultyServer } from '../test-server/faulty-server';
import { quickenTime } from '../test-server/quick-time';
import { watchServerReturn } from './server-return';
import { serverFetch } from './server-route';

const healthy = replies({ ok: true, version: 1 });

async function start() {
  const server = await startFaultyServer();
  const goOn = vi.fn();
  const unwatch = watchServerReturn(goOn);
  quickenTime(20);
  onTestFinished(async () => {
    // Without a watcher the repeated health checks stop, so this comes before the server closes.
    unwatch();
    vi.unstubAllGlobals();
    await server.close();
  });
  const ask = () => serverFetch(`${server.url}/api/inbox`).catch(() => {});
  const healthChecks = () => server.requests.filter(({ path }) => path === '/health').length;
  return { server, goOn, unwatch, ask, healthChecks };
}

test.each([
  ['is gone', cutsTheConnection],
  ['is out of reach of its gateway', replies({}, 502)],
])('after a server that %s whoever waits goes on once it answers again', async (_, away) => {
  const { server, goOn, ask, healthChecks } = await start();
  server.answer(away);
  await ask();
  // More than two checks show that the asking is repeated and not done just once. A 502 is an
  // answer, yet it starts the search as a broken connection does.
  await vi.waitFor(() => expect(healthChecks()).toBeGreaterThan(2));
  expect(goOn).not.toHaveBeenCalled();
  server.answer(healthy);
  await vi.waitFor(() => expect(goOn).toHaveBeenCalledTimes(1));
});

test('a page that shows late what it lacks hears of the server, too', async () => {
  const { server, unwatch, ask } = await start();
  unwatch();
  server.answer(cutsTheConnection);
  await ask();
  // The first pause of 500 ms runs out while nobody watches, so the search ends without a health
  // check. The origin stays noted as unanswered, and the next watcher takes the search up again.
  await new Promise(resolve => setTimeout(resolve, 2000));
  const goOn = vi.fn();
  onTestFinished(watchServerReturn(goOn));
  // The server must fail a health check first, or its return would not count as one.
  await vi.waitFor(() => expect(server.requests.length).toBeGreaterThan(1));
  server.answer(healthy);
  await vi.waitFor(() => expect(goOn).toHaveBeenCalledTimes(1));
});

test('a request that fails while the server is there makes nobody begin anew', async () => {
  const { server, goOn, ask, healthChecks } = await start();
  // The request is cut off but the health check after it succeeds, so the server never counts as
  // away.
  server.answer(cutsTheConnection, healthy);
  await ask();
  await vi.waitFor(() => expect(healthChecks()).toBe(1));
  await ask();
  expect(goOn).not.toHaveBeenCalled();
});

test('while one server is away, the answers of another make nobody begin anew', async () => {
  const [gone, there] = [await start(), await start()];
  gone.server.answer(cutsTheConnection);
  there.server.answer(healthy);
  await gone.ask();
  // Counting from more than one check makes sure that the first has failed and its server is noted
  // as away before the other answers.
  for (let checks = 1; checks < 4; checks++) {
    await vi.waitFor(() => expect(gone.healthChecks()).toBeGreaterThan(checks));
    await there.ask();
  }
  expect(gone.goOn).not.toHaveBeenCalled();
});

test('whoever waits goes on with the network of the device', async () => {
  const { goOn } = await start();
  // The first report counts as a return because nothing was known before it. The second changes
  // nothing, the third is the loss and the fourth the second return.
  for (const connected of [true, true, false, true]) network.change({ connected, type: 'wifi' });
  expect(goOn).toHaveBeenCalledTimes(2);
});
