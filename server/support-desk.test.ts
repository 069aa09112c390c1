/*
 * Plays both sides of the support desk: anna writes sealed messages to the support as to any
 * contact, and zoya reads and answers them in the clear through the administrators' endpoints. The
 * server runs with a movable clock, an invented amount of free disk space and a mailbox that only
 * collects letters. `write`, `announceFile` and `sendFile` bring things in for anna, `talks`,
 * `thread` and `read` show what zoya sees, and `answers` opens what has come back. Anna is new in
 * each test, while the server, zoya, the clock and the letters are shared.
 */
import { randomBytes } from 'node:crypto';
import { xsalsa20poly1305 } from '@noble/ciphers/salsa.js';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { parseCacheWarningResponse } from '@/app/prompts/cache-warning-rules';
import { deriveBoxKey } from '@/basics/box-key';
import type { Letter, Mail } from './ground/mail';
import { type RunningServer, startServer } from './start';
import { randomHex, registeredPerson, type TestPerson } from './testing/test-person';

/**
 * `vi.mock` is moved above the imports, so what its factory uses has to be hoisted as well. The
 * mock asks for the number at each call, which lets a test change it while the server is running.
 */
const disk = vi.hoisted(() => ({ free: 2 ** 40 }));
vi.mock('./ground/host-load', async original => ({ ...(await original<object>()), freeBytes: () => disk.free }));

/**
 * The server gets this array while it is still empty, since zoya can only register once the server
 * runs. Her login is then pushed into the same array; a new array would never reach the server.
 */
const administrators: string[] = [];
let server: RunningServer;
let zoya: TestPerson;
/**
 * Milliseconds that the server's clock is ahead of the real one. It only grows, so later tests
 * start with the days that earlier ones have skipped.
 */
let skipped = 0;
const letters: Letter[] = [];
/**
 * Each attempt to send takes one error from here and fails with it. When there are none left,
 * letters arrive.
 */
let failures: Error[] = [];
const mail: Mail = {
  check: async () => {},
  async send(_mailbox, letter) {
    const failure = failures.pop();
    if (failure) throw failure;
    letters.push(letter);
  },
};
beforeAll(async () => {
  // Only `setInterval` is faked, and before the server starts, so that its intervals fire when a
  // test says so. Other timers stay real, for the requests may need them.
  vi.useFakeTimers({ toFake: ['setInterval'] });
  const now = () => Date.now() + skipped;
  server = await startServer({ development: true, administrators, mail, now, log: () => {} });
  zoya = await registeredPerson('zoya', server);
  administrators.push(zoya.login);
});
afterEach(() => {
  // Otherwise the little space of one test would have files refused in the next.
  disk.free = 2 ** 40;
});
afterAll(() => server.close());

let anna: TestPerson;
let support: { publicKey: string; pairEpoch: string };
beforeEach(async () => {
  anna = await registeredPerson('anna', server);
  // There is no support contact until she asks for one.
  expect((await anna.get('/api/help/contact')).body).toEqual({});
  support = (await anna.post('/api/help/connect', { name: 'Anna' })).body.peer;
  expect(support).toMatchObject({ name: 'Служба поддержки', service: 'support' });
});

/**
 * The key comes from anna's secret key and the support's public one. It is the same in both
 * directions, so this both seals her messages and opens the answers.
 */
const cipher = (nonce: Uint8Array) =>
  xsalsa20poly1305(deriveBoxKey(anna.secretKey, Buffer.from(support.publicKey, 'hex')), nonce);

function sealed(id: string, type: string, data: object) {
  const nonce = randomBytes(24);
  const packet = { v: 1, id, from: anna.key, to: support.publicKey, mode: 'vps-relay', time: Date.now(), type, data };
  const ciphertext = Buffer.from(cipher(nonce).encrypt(Buffer.from(JSON.stringify(packet))));
  return { nonce: nonce.toString('hex'), ciphertext: ciphertext.toString('hex') };
}

/**
 * The outside says `text` whatever is sent, even for receipts and recordings: the real type stands
 * only in the sealed packet. The id can be given for packets that have to name themselves in their
 * data.
 */
async function write(type: string, data: object, id = randomHex(32)) {
  const { publicKey: recipient, pairEpoch } = support;
  const message = { recipient, pairEpoch, id, kind: 'message', contentType: 'text', ...sealed(id, type, data) };
  expect((await anna.post('/api/envelope', message)).status).toBe(200);
  return id;
}

/**
 * Other tests leave talks on the same server, so only anna's are kept.
 */
const talks = async () =>
  (await zoya.get('/api/admin/help')).body.items.filter((talk: { publicKey: string }) => talk.publicKey === anna.key);
const thread = async (before = '') => (await zoya.get(`/api/admin/help/thread?user=${anna.key}${before}`)).body;

/** What the support has written to Anna. */
const answers = async () =>
  (await anna.get('/api/inbox')).body.items.map(({ nonce, ciphertext }: Record<string, string>) => {
    const clear = cipher(Buffer.from(nonce!, 'hex')).decrypt(Buffer.from(ciphertext!, 'hex'));
    return JSON.parse(Buffer.from(clear).toString()).data.text;
  });

it('a request is answered once, for what was read of it', async () => {
  await write('text', { text: 'Help!' });
  // A receipt is a message as well, but nothing that waits for an answer: `pending` stays at 1.
  await write('receipt', { status: 'read' });
  expect(await talks()).toEqual([
    { publicKey: anna.key, name: anna.login, login: anna.login, pending: 1, latest: true },
  ]);
  // `through` marks the last message zoya has read. The next one arrives after it, so her answer
  // settles the first and leaves one of the two pending.
  const { items, lastIncoming: through } = await thread();
  expect(items).toMatchObject([{ direction: 'in', text: 'Help!', answered: false, attachments: [] }]);
  const replyTo = { id: randomHex(32), author: support.publicKey, text: 'Which phone?' };
  await write('text', { text: 'Still there?', replyTo });
  expect(await talks()).toMatchObject([{ pending: 2 }]);

  const answer = { recipient: anna.key, text: 'Here we are', id: randomHex(32), through };
  // The same answer under the same id is accepted twice but reaches anna once. With another text,
  // the id is refused.
  for (let time = 0; time < 2; time++) expect((await zoya.post('/api/admin/help/reply', answer)).status).toBe(200);
  expect(await answers()).toEqual(['Here we are']);
  expect((await zoya.post('/api/admin/help/reply', { ...answer, text: 'Other' })).status).toBe(409);
  expect(await talks()).toMatchObject([{ pending: 1 }]);
  expect((await thread()).items).toMatchObject([
    { answered: true },
    { answered: false, text: 'Still there?', quoted: 'Which phone?' },
    { direction: 'out', text: 'Here we are', actor: zoya.login },
  ]);
});

it('what somebody takes back is no longer there for the administrators, whether they have seen it or not', async () => {
  const texts = async () => (await thread()).items.map(({ text }: { text: string }) => text);
  const password = await write('text', { text: 'My password is 1234' });
  const second = await write('text', { text: 'And that of the bank' });
  await write('text', { text: 'Help!' });
  expect(await texts()).toHaveLength(3);
  // The deletion names its own packet in `messageId`, so the id is needed before the packet is
  // sealed. The second message is taken back in the other way, by a plain request.
  const packet = randomHex(32);
  await write('receipt', { messageId: packet, messageDeletion: { v: 1, ids: [password] } }, packet);
  await anna.post('/api/personal/revoke', { peer: support.publicKey, id: second });
  expect(await texts()).toEqual(['Help!']);
  expect(await talks()).toMatchObject([{ pending: 1 }]);
});

/** Announces a file of so many bytes. */
async function announceFile(bytes: number, parts: number) {
  const id = randomHex(32);
  const attachment = { name: 'log.txt', mime: 'text/plain', bytes, parts, kind: 'file' };
  const { publicKey: recipient, pairEpoch } = support;
  // One header serves both requests, so the file and the message that announces it share an id and
  // a sealed packet.
  const header = { recipient, pairEpoch, id, ...sealed(id, 'attachment', { attachment }) };
  const { status } = await anna.post('/api/files/start', { ...header, bytes, parts, mediaKind: 'video' });
  // A file that is refused gets no message. The status goes back to the caller, since some tests
  // expect the refusal.
  if (status === 200) await anna.post('/api/envelope', { ...header, kind: 'message', contentType: 'attachment' });
  return { id, status };
}

/** Announces a file, and sends its parts. */
async function sendFile(bytes: number, parts: readonly Buffer[]) {
  const { id } = await announceFile(bytes, parts.length);
  // The newest entry is the last one. Its `seq` is what `read` takes to find the file.
  const { seq, attachments } = (await thread()).items.at(-1);
  expect(attachments).toEqual([{ part: 0, name: 'log.txt', bytes }]);
  // It is still on its way.
  expect((await read(seq)).status).toBe(425);
  for (const [index, part] of parts.entries()) {
    // Each part is a sealed packet of its own under the id of the file, and its index stands both
    // inside and outside.
    const data = { index, base64: part.toString('base64') };
    await anna.post('/api/files/part', { id, part: index, ...sealed(id, 'file-part', data) });
  }
  return seq;
}

const read = (entry: number) => zoya.get(`/api/admin/help/file?entry=${entry}&part=0`);

it('a file is read from its sealed parts, a recording from its message', async () => {
  const content = randomBytes(600_000);
  // Two full parts of 262,144 bytes and a rest of 75,712: `subarray` stops at the end of the
  // content.
  const parts = [0, 1, 2].map(index => content.subarray(index * 262_144, (index + 1) * 262_144));
  expect((await read(await sendFile(content.length, parts))).body).toEqual({
    name: 'log.txt',
    base64: content.toString('base64'),
  });
  // One that isn't what it was said to be breaks off.
  await expect(read(await sendFile(content.length, [...parts.slice(0, 2), randomBytes(5)]))).rejects.toThrow();

  // Four characters of base64 hold three bytes, as `bytes` says. The message has no file name, so
  // the one expected below is made by the server.
  await write('voice', { voice: { mime: 'audio/mp4', duration: 5, bytes: 3, base64: 'QUJD' } });
  const recording = (await thread()).items.at(-1);
  expect((await read(recording.seq)).body).toEqual({ name: 'voice.m4a', base64: 'QUJD' });
});

it('a file goes with its request, and until then counts for whoever has sent it', async () => {
  // A film has 100 MiB, and the space set below leaves 250 MiB above 2 ** 29. Two films make 200
  // and fit, a third would make 300. The invented number doesn't shrink as files come in, so the
  // refusal rests on what the server has counted for anna.
  const announceFilm = () => announceFile(100 * 2 ** 20, 400);
  // There is room for two.
  disk.free = 2 ** 29 + 250 * 2 ** 20;
  const { id } = await announceFilm();
  await announceFilm();
  await thread();
  expect(await announceFilm()).toMatchObject({ status: 429 });
  // Taking back the message of the first film frees its 100 MiB, so there is room for one again.
  await write('receipt', { messageDeletion: { v: 1, ids: [id] } });
  await thread();
  expect(await announceFilm()).toMatchObject({ status: 200 });
});

it('a recording counts, too, as long as administrators may hear it', async () => {
  // 3,600,000 characters of base64 are the 2,700,000 bytes stated. Two such recordings take about
  // 5.15 MiB of the 5.5 allowed below, which leaves too little for a file of 4 MiB.
  const voice = { mime: 'audio/mp4', duration: 60, bytes: 2_700_000, base64: 'QUJD'.repeat(900_000) };
  for (let sent = 0; sent < 2; sent++) await write('voice', { voice });
  await thread();
  // The file alone would fit.
  disk.free = 2 ** 29 + 5.5 * 2 ** 20;
  const { status } = await announceFile(2 ** 22, 16);
  expect(status).toBe(429);
});

it('what a changed app writes keeps nobody else waiting', async () => {
  // Turning this `mime` into a string throws, because its `toString` and `valueOf` are numbers. It
  // passes through JSON unharmed, so it does reach the server, which has to drop it and go on to
  // the next message.
  await write('voice', { voice: { mime: { toString: 1, valueOf: 1 }, duration: 5, bytes: 3, base64: 'QUJD' } });
  await write('text', { text: 'Help!' });
  expect(await talks()).toMatchObject([{ pending: 1 }]);
});

it('long talks are read page by page', async () => {
  // Two more than a page holds. The first page has the newest 30, and `nextBefore` leads to the
  // two oldest; it is missing where nothing older is left.
  for (let index = 0; index < 32; index++) await write('text', { text: `${index}` });
  const newest = await thread();
  expect(newest.items).toHaveLength(30);
  const older = await thread(`&before=${newest.nextBefore}`);
  expect(older.items.map(({ text }: { text: string }) => text)).toEqual(['0', '1']);
  expect(older.nextBefore).toBeUndefined();
});

it('whoever has hardly any room for temporary files is told once a day, in their language', async () => {
  const report = async (episodeId: string, language = 'ru') => {
    const { body } = await anna.post('/api/help/cache-warning', { v: 1, episodeId, language });
    return parseCacheWarningResponse(body, anna.key);
  };
  // The warning has to arrive even though she has removed the support, so its answer brings the
  // contact along.
  await anna.post('/api/contacts/remove', { peer: support.publicKey, id: randomHex(32) });
  const [first, second] = [randomHex(32), randomHex(32)];
  const sent = await report(first, 'de');
  expect(sent).toMatchObject({ status: 'sent', messageId: first, peer: { publicKey: support.publicKey } });
  // An episode that is already known gets its old answer again, although the language is now
  // another. Only a new episode runs into the daily limit.
  expect(await report(first)).toEqual({ ...sent, status: 'duplicate' });
  expect(await report(second)).toMatchObject({ status: 'cooldown' });
  expect(await answers()).toEqual([expect.stringContaining('Einstellungen')]);

  skipped += 86_400_000;
  expect(await report(second)).toMatchObject({ status: 'sent', messageId: second });
  // The limit has passed, but the first episode is still remembered and not sent again.
  expect(await report(first)).toMatchObject({ status: 'duplicate' });
  expect(await answers()).toHaveLength(2);
  // Another day, so that the block is the reason for the refusal and not the limit.
  skipped += 86_400_000;
  await anna.post('/api/blocks', { peer: support.publicKey, blocked: true });
  expect(await report(randomHex(32))).toMatchObject({ status: 'blocked' });
});

it('nobody else reads the talks, and whoever has left the support is not written to', async () => {
  for (const path of ['', `/thread?user=${anna.key}`, '/file?entry=1&part=0']) {
    expect((await anna.get(`/api/admin/help${path}`)).status).toBe(403);
  }
  await write('text', { text: 'Help!' });
  await anna.post('/api/contacts/remove', { peer: support.publicKey, id: randomHex(32) });
  const answer = { recipient: anna.key, text: 'Here we are', id: randomHex(32) };
  expect((await anna.post('/api/admin/help/reply', answer)).status).toBe(403);
  // Zoya may answer in general, but not somebody who has removed the support, even though a
  // request of theirs was there before.
  expect((await zoya.post('/api/admin/help/reply', answer)).status).toBe(409);
  expect(await answers()).toEqual([]);
});

it('whoever answers hears by mail that somebody waits, once an hour at most, and nothing of what they wrote', async () => {
  // Moves the clock, lets the intervals fire once it has moved, and counts the letters of this
  // round alone. The array is emptied in place because the mailbox keeps pushing into the same
  // one.
  const lettersAfter = async (hours: number) => {
    skipped += hours * 3_600_000;
    letters.length = 0;
    vi.advanceTimersByTime(10_000);
    // A letter that couldn't be sent is known to be lost.
    await Promise.resolve();
    return letters.length;
  };
  await zoya.post('/api/admin/email-sender', { revision: 0, email: 'help@example.org', password: 'abcd' });
  expect((await zoya.get('/api/admin/help')).body.email).toBe('help@example.org');
  // Others may wait already.
  await lettersAfter(0);
  // A receipt brings no letter, even with an hour gone by.
  await write('receipt', { status: 'read' });
  expect(await lettersAfter(1)).toBe(0);
  await write('text', { text: 'Help!' });
  expect(await lettersAfter(0)).toBe(1);
  expect(letters).toEqual([{ to: 'help@example.org', subject: 'Rivu / Vodudi: support', text: expect.any(String) }]);
  expect(letters[0]!.text).not.toMatch(new RegExp(`Help!|${anna.login}`));
  await write('text', { text: 'Still there?' });
  expect(await lettersAfter(0)).toBe(0);
  // One failure for three hours: the first letter is lost, the next hour brings it after all, and
  // the third stays quiet because nobody has written since.
  failures = [new Error('The mail server is silent.')];
  expect([await lettersAfter(1), await lettersAfter(1), await lettersAfter(1)]).toEqual([0, 1, 0]);
});
