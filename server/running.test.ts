/*
 * Tests the server from outside, as a separate process where a kill or a failed start matters and
 * within the test's own process elsewhere. The helper for the first kind spawns the program,
 * gathers what it prints from both outputs and takes the address from the first line. Unless a
 * test says otherwise, these processes use one data folder, so a server started after a kill has
 * to answer for what the one before it accepted. The other tests lay out a folder or a site
 * beneath the same temporary folder and look at modes, answers and open files.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { fstatSync, mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { createServer, connect as openSocket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, it, vi } from 'vitest';
import { startServer } from './start';
import { connect, randomHex, registeredPerson, sendMessage, someBox } from './testing/test-person';

const folder = mkdtempSync(join(tmpdir(), 'rivu-test-'));
const running = new Set<ChildProcess>();
afterAll(() => {
  for (const child of running) child.kill('SIGKILL');
  rmSync(folder, { recursive: true });
});

/** Starts the server as a program of its own and waits for what it says first. */
async function run(settings: Record<string, string>) {
  // Port 0 lets the system choose a free one, so several servers can run at once. The settings of
  // a test come last and so win over these defaults.
  const child = spawn(process.execPath, ['--import', 'tsx', 'server/main.ts'], {
    env: { ...process.env, RIVU_PORT: '0', RIVU_DATA: join(folder, 'data'), RIVU_DEVELOPMENT: '1', ...settings },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  running.add(child);
  // Listened for before anything is awaited, so an exit during the start isn't missed. It gives
  // the exit code and the signal: [0, null] after an orderly end.
  const ended = once(child, 'exit').finally(() => running.delete(child));
  const lines: string[] = [];
  // The reason for not starting may come on either output, and one piece of data may hold several
  // lines.
  for (const output of [child.stdout, child.stderr]) {
    output.on('data', (data: Buffer) => lines.push(...data.toString().trim().split('\n')));
  }
  await expect.poll(() => lines.length).toBeGreaterThan(0);
  // The reply may be here before the line.
  const codeFor = (email: string) => vi.waitFor(() => lines.findLast(line => line.includes(email))!.split(': ')[1]);
  // The last word of the first line is an address only where the server has started. A test of a
  // failed start reads the lines instead.
  return { child, lines, ended, codeFor, url: lines[0]!.split(' ').at(-1)! };
}

it('what was answered outlives a kill at any moment', async () => {
  let server = await run({});
  const anna = await registeredPerson('anna', server);
  const boris = await registeredPerson('boris', server);
  const epoch = await connect(anna, boris);
  const file = { id: randomHex(32), recipient: boris.key, pairEpoch: epoch, bytes: 524_288, parts: 2, ...someBox() };
  await anna.post('/api/files/start', file);

  const answered: string[] = [];
  // The parts sent are 0, 1 and 0 again, so the file is whole after the second round, and a part
  // that was stored before a kill can be sent once more.
  for (let kills = 0; kills < 3; kills++) {
    const stored = await anna.post('/api/files/part', { id: file.id, part: kills % 2, ...someBox(262_000) });
    expect(stored.status).toBe(200);
    // Messages are under way from both sides when the server dies.
    const senders = [0, 1, 2, 3].map(async () => {
      // Ends only when a request throws because the server is gone. An id counts only once its
      // answer has come: what became of the others is open.
      for (;;) {
        const { id, answer } = await sendMessage(anna, boris, epoch);
        if (answer.status === 200) answered.push(id);
      }
    });
    // Counted from the start of this round, so at least 21 more messages are answered before each
    // kill.
    const enough = answered.length + 20;
    await expect.poll(() => answered.length).toBeGreaterThan(enough);
    server.child.kill('SIGKILL');
    // The senders are bound to fail here, so their errors are let go. The old process must have
    // ended before the next one opens the same folder.
    await Promise.allSettled([...senders, server.ended]);
    server = await run({});
    // The new server has chosen another port.
    anna.url = boris.url = server.url;
  }

  const received: string[] = [];
  // Only what is acknowledged leaves the inbox, so without the acknowledgement this would never
  // come to an empty one.
  for (;;) {
    const { items } = (await boris.get('/api/inbox')).body;
    if (items.length === 0) break;
    received.push(...items.map(({ id }: { id: string }) => id));
    await boris.post('/api/ack', { items: items.map(({ sender, id }: Record<string, string>) => ({ sender, id })) });
  }
  expect(new Set(received).size).toBe(received.length);
  // Checked in one direction only: a message may have been stored although the kill took its
  // answer, and then it arrives without being in this list.
  expect(answered.filter(id => !received.includes(id))).toEqual([]);
  const status = await boris.get(`/api/files/status?sender=${anna.key}&id=${file.id}`);
  expect(status.body.ready).toBe(true);

  server.child.kill('SIGTERM');
  expect(await server.ended).toEqual([0, null]);
});

it('keeps what it stores to itself, also in a folder that others may read', async () => {
  const open = join(folder, 'open');
  mkdirSync(open, { mode: 0o755 });
  writeFileSync(join(open, 'rivu.sqlite'), '', { mode: 0o644 });
  const server = await startServer({ folder: open, log: () => {} });
  // The mask keeps the rights of the group and of others: 0o644 leaves 0o044, so the file made
  // above passes only if the server narrows it. Looked at while the server runs, so files that it
  // keeps beside the database count too.
  expect(readdirSync(open).map(name => [name, statSync(join(open, name)).mode & 0o077])).toEqual(
    readdirSync(open).map(name => [name, 0]),
  );
  await server.close();
});

it('says in one line why it does not start', async () => {
  const other = createServer().listen(0, '127.0.0.1');
  await once(other, 'listening');
  const { port } = other.address() as { port: number };
  // A plain file stands where the data folder should be.
  writeFileSync(join(folder, 'taken'), '');
  const reasons: [Record<string, string>, RegExp][] = [
    [{ RIVU_PORT: String(port) }, /^Port \d+ is busy/],
    [{ RIVU_DATA: join(folder, 'taken') }, /^Can't write to the data folder/],
    [{ RIVU_HOST: '0.0.0.0' }, /^The server didn't start: Development settings/],
  ];
  await Promise.all(
    reasons.map(async ([settings, reason]) => {
      const { lines, ended } = await run(settings);
      expect(await ended).toEqual([1, null]);
      // The whole output is compared, so a stack trace after the reason would fail.
      expect(lines).toEqual([expect.stringMatching(reason)]);
    }),
  );
  other.close();
});

it('delivers the browser app, and nothing beside it', async () => {
  const site = join(folder, 'site');
  mkdirSync(join(site, 'static'), { recursive: true });
  writeFileSync(join(folder, 'secret.txt'), 'secret');
  writeFileSync(join(site, '.env'), 'secret');
  writeFileSync(join(site, 'index.html'), '<p>Rivu');
  const lasting = `static/entry-${randomHex(32)}.js`;
  writeFileSync(join(site, lasting), 'run()');
  const server = await startServer({ site, log: () => {} });
  const get = async (path: string, headers = {}) => {
    const response = await fetch(server.url + path, { headers });
    return { status: response.status, text: await response.text(), headers: response.headers };
  };
  for (const path of ['/', '/chat/anna', '/open.html']) {
    const page = await get(path);
    expect(page.headers.get('referrer-policy')).toBe('no-referrer');
    expect(page.headers.get('content-security-policy')).toContain("frame-ancestors 'self'");
    expect([page.text, page.headers.get('content-type')]).toEqual(['<p>Rivu', 'text/html; charset=utf-8']);
    expect(page.headers.get('content-length')).toBe('7');
    expect((await get(path, { 'If-None-Match': page.headers.get('etag') })).status).toBe(304);
  }
  const script = await get(`/${lasting}`);
  expect(script.headers.get('content-type')).toBe('text/javascript; charset=utf-8');
  expect(script.headers.get('cache-control')).toContain('immutable');
  // Six characters a thousand times make 6000. That is the length after unpacking, which fetch
  // does by itself, so the header alone tells how it travelled.
  writeFileSync(join(site, 'large.js'), 'run();'.repeat(1000));
  for (const packing of ['br', 'gzip', null]) {
    const large = await get('/large.js', { 'Accept-Encoding': packing ?? 'br;q=0' });
    expect([large.text.length, large.headers.get('content-encoding')]).toEqual([6000, packing]);
    expect(large.headers.get('vary')).toBe('Accept-Encoding');
  }
  // An escaped slash isn't resolved by fetch, so that path reaches the server as written. A lone
  // percent sign can't be decoded and must still end in a 404.
  for (const path of ['/missing.js', '/%2e%2e/secret.txt', '/..%2fsecret.txt', '/.env', '/%00', '/%']) {
    const { status, text } = await get(path);
    expect({ path, status, leaks: text.includes('secret') }).toEqual({ path, status: 404, leaks: false });
  }
  expect((await get('/health')).text).toBe('{"ok":true,"version":1}');

  // Files that stay open behind people who left would soon be all that the server may open.
  const film = join(site, 'film.mp4');
  // At 16 MiB it is far from sent when the visitor leaves after the first piece.
  writeFileSync(film, Buffer.alloc(2 ** 24));
  const { ino } = statSync(film);
  // Other tests open files as well.
  const isFilm = (descriptor: string) => {
    // A descriptor from the list may be closed by now, such as the one that read the list.
    try {
      return fstatSync(Number(descriptor)).ino === ino;
    } catch {
      return false;
    }
  };
  // The server runs in this process, so its open files are among these.
  const openFiles = () => readdirSync('/dev/fd').filter(isFilm).length;
  const before = openFiles();
  for (let visitors = 0; visitors < 30; visitors++) {
    const socket = openSocket(server.port, '127.0.0.1').on('error', () => {});
    socket.write('GET /film.mp4 HTTP/1.1\r\nHost: localhost\r\n\r\n');
    await once(socket, 'data');
    socket.destroy();
  }
  // If every visitor left a file open, there would be 30 more.
  await expect.poll(openFiles).toBeLessThan(before + 15);
  await server.close();
});
