/*
 * Drives the letter routes of one running server over HTTP and checks what each side is then told.
 * Before each test Anna and Boris are registered and connected anew, while Zoya and the server
 * stay the same throughout. A letter mostly goes through `write`, which creates it and sends its
 * message, then `take`, with which Boris acknowledges that message, and then the routes under
 * test. The server reads its clock from `time`, so tests move it by hand, and later expectations
 * build on the sum of these steps. One test calls `lettersOf` on a database in memory instead.
 */
import Database from 'better-sqlite3';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { WebSocket } from 'ws';
import { createSql } from './ground/database';
import type { Server } from './ground/server';
import { lettersOf, letterTables } from './records/letters';
import { pairTables } from './records/pairs';
import { type RunningServer, startServer } from './start';
import { connect, randomHex, registeredPerson, sendMessage, type TestPerson } from './testing/test-person';

/**
 * The server gets a function that reads this variable, so adding to it moves the server's clock at
 * once, without waiting. The tests only ever add to it.
 */
let time = Date.now();
let server: RunningServer;
let zoya: TestPerson;
beforeAll(async () => {
  server = await startServer({ development: true, now: () => time, log: () => {} });
  zoya = await registeredPerson('zoya', server);
});
afterAll(() => server.close());

let anna: TestPerson;
let boris: TestPerson;
let pairEpoch: string;
beforeEach(async () => {
  [anna, boris] = await Promise.all([registeredPerson('anna', server), registeredPerson('boris', server)]);
  pairEpoch = await connect(anna, boris);
});

/**
 * Gives the body alone and drops the status, so a refusal goes unnoticed here. Where the status
 * matters, tests call `post` themselves.
 */
const ask = async (person: TestPerson, path: string, body: object) =>
  (await person.post(`/api/social/${path}`, body)).body;

/** A letter of Anna's that is on its way to Boris. */
async function write(kind: 'support' | 'session') {
  // Record and message share this id, and the record is created first. That is why acknowledging
  // the message in `take` also counts as delivery of the letter.
  const id = randomHex(32);
  await ask(anna, `${kind}/create`, { id, peer: boris.key, pairEpoch });
  const { answer } = await sendMessage(anna, boris, pairEpoch, { id });
  expect(answer.status).toBe(200);
  return { owner: anna.key, peer: boris.key, id };
}

const take = (id: string) => boris.post('/api/ack', { items: [{ sender: anna.key, id }] });
const waiting = async () => (await boris.get('/api/inbox')).body.items.length;

it('a supportive letter is taken back until it is opened, and never by anybody else', async () => {
  const letter = await write('support');
  const { id } = letter;
  const sync = async (person: TestPerson) => (await ask(person, 'support/sync', { items: [letter] })).items[0];
  // Zoya names Anna's letter, but the answer carries Zoya's own key as owner: the recall is booked
  // under whoever asks. Anna's letter stays as it was, which the next expectations show.
  expect(await ask(zoya, 'support/recall', letter)).toMatchObject({ owner: zoya.key, revoked: true });
  expect(await sync(zoya)).toMatchObject({ missing: true, revoked: false });
  // `peer` is the other side as seen by the one who asks, so Boris reads Anna's key where the
  // letter itself has his.
  expect(await sync(boris)).toEqual({ ...letter, peer: anna.key, revoked: false, hidden: false });
  expect(await waiting()).toBe(1);

  expect(await ask(anna, 'support/recall', letter)).toEqual({ ...letter, revoked: true, hidden: true });
  expect(await waiting()).toBe(0);
  expect(await sync(boris)).toMatchObject({ revoked: true });
  // Creating a recalled letter again with the same id doesn't revive it, so a repeated request
  // can't undo the recall.
  expect(await ask(anna, 'support/create', { id, peer: boris.key, pairEpoch })).toMatchObject({ revoked: true });

  const opened = await write('support');
  await take(opened.id);
  expect(await ask(boris, 'support/open', { ...opened, legacyOpenedAt: time - 5 })).toMatchObject({
    openedAt: time - 5,
  });
  // The first opening counts: a second one without `legacyOpenedAt` still answers `time - 5`, not
  // `time`.
  expect(await ask(boris, 'support/open', opened)).toMatchObject({ openedAt: time - 5 });
  expect((await anna.post('/api/social/support/recall', opened)).status).toBe(409);
  // Once opened, a letter can only be put out of Anna's own sight. It isn't revoked, and Boris's
  // copy isn't hidden.
  const withdrawn = await ask(anna, 'support/delete', { ...opened, cancelPending: true });
  expect(withdrawn).toMatchObject({ revoked: false, hidden: true, pendingPurged: true });
  expect((await ask(boris, 'support/sync', { items: [opened] })).items).toMatchObject([{ hidden: false }]);
});

it('a letter for two opens at one moment, when both have waited for it', async () => {
  const letter = await write('session');
  const { id } = letter;
  const ready = async (person: TestPerson, isReady = true) =>
    (await ask(person, 'session/ready', { owner: anna.key, id, ready: isReady })).sessions[0];
  // Before Boris has acknowledged the message, being ready counts for nothing, hence 0. Afterwards
  // each call holds for 5 seconds, and as soon as both are ready the opening is set 3 seconds
  // ahead.
  expect((await ready(anna)).ownReadyUntil).toBe(0);
  await take(id);
  expect(await ready(anna)).toMatchObject({ delivered: true, peer: boris.key, ownReadyUntil: time + 5000 });
  expect(await ready(boris)).toMatchObject({ peer: anna.key, peerReadyUntil: time + 5000, openAt: time + 3000 });
  expect((await ready(boris, false)).openAt).toBeUndefined();

  // Kept as a number, because `time` moves on. The second `ready` comes 1200 ms later and must
  // leave the moment where it is, not shift it to 4200.
  const openAt = time + 3000;
  await ready(boris);
  time += 1200;
  expect(await ready(boris)).toMatchObject({ openAt });
  time += 2000;
  // By now 3200 ms have passed, so the letter is open. The second id is unknown to the server and
  // still gets an entry, as undelivered, so answers line up with questions.
  const { items, serverTime } = await ask(anna, 'session/sync', { items: [letter, { ...letter, id: randomHex(32) }] });
  expect([serverTime, items]).toMatchObject([time, [{ openAt }, { delivered: false, peer: boris.key }]]);
  time += 60_000;
  // After the moment has passed, leaving no longer clears `openAt`, and a recall is refused.
  expect(await ready(anna, false)).toMatchObject({ openAt });
  expect((await anna.post('/api/social/session/recall', letter)).status).toBe(409);
});

it('both sides hear of the moment itself, when nothing else happens any more', async () => {
  const { id } = await write('session');
  await take(id);
  const { ticket } = (await boris.post('/api/events/ticket', {})).body;
  const address = `${server.url.replace('http', 'ws')}/api/events`;
  const socket = new WebSocket(address, ['rivu.events.v1', `rivu-ticket.${ticket}`]);
  const heard: number[] = [];
  socket.on('message', data => data.toString().includes('social') && heard.push(performance.now()));
  for (const person of [anna, boris]) await ask(person, 'session/ready', { owner: anna.key, id, ready: true });
  const fixed = performance.now();
  // Measured in real time, since `time` stands still here. Messages about the readiness itself
  // arrive close to 0 ms and don't suffice; one must follow about 3 seconds later. While nothing
  // has been heard, the difference is NaN, which fails the comparison, and the poll goes on.
  await expect.poll(() => heard.at(-1)! - fixed).toBeGreaterThan(2900);
  socket.close();
});

it('whoever comes back to the room of a letter on another device, or with a new page, is there at once', async () => {
  const { id } = await write('session');
  const tell = (person: TestPerson, instance: string, seq: number, here: boolean) =>
    ask(person, 'session/presence', { owner: anna.key, id, instance, seq, here });
  // Looking is itself a report of presence, so each look needs a higher number than the last.
  let looks = 0;
  const seen = async () => (await tell(boris, 'phone', ++looks, true)).peer;
  await tell(anna, 'phone', 50, true);
  await tell(anna, 'phone', 52, false);
  // Number 51 arrives after 52 and is outdated, so Anna stays away. The laptop may start at 1
  // because each instance has its own count, and the phone's leaving with 53 doesn't take the
  // laptop along.
  await tell(anna, 'phone', 51, true);
  expect(await seen()).not.toBe('here');
  expect(await tell(anna, 'laptop', 1, true)).toMatchObject({ self: 'here', peer: 'here' });
  await tell(anna, 'phone', 53, false);
  expect(await seen()).toBe('here');
});

it('a letter for two that nobody has opened is declined, taken back, or off when somebody leaves', async () => {
  const declined = await write('session');
  await ask(boris, 'session/seen', declined);
  await ask(boris, 'session/delete', { ...declined, confirmValuable: false });
  const [seen] = (await anna.get('/api/social/state')).body.sessions;
  expect(seen).toMatchObject({ id: declined.id, recipientSeenAt: time, declinedAt: time });
  // Empties the inbox of this message, so that `waiting` below counts only the letters of the
  // loop.
  await take(declined.id);

  // This id was never created: a deletion that arrives ahead of its letter must still leave a
  // revoked record.
  const late = { owner: anna.key, peer: boris.key, id: randomHex(32) };
  for (const withdrawn of [await write('session'), late]) {
    const reply = await ask(anna, 'session/delete', { ...withdrawn, confirmValuable: true, cancelPending: true });
    expect(reply.pendingPurged).toBe(true);
    expect(reply.sessions.find((session: { id: string }) => session.id === withdrawn.id)).toMatchObject({
      revoked: true,
    });
    expect(await waiting()).toBe(0);
  }

  const left = await write('session');
  await take(left.id);
  for (const person of [anna, boris]) await ask(person, 'session/ready', { owner: anna.key, id: left.id, ready: true });
  // Both were ready at 0, so the opening is due at 3000. Anna leaves at 2000, and at 4000 the
  // letter must still be closed.
  time += 2000;
  await ask(anna, 'session/ready', { owner: anna.key, id: left.id, ready: false });
  time += 2000;
  const { items } = await ask(boris, 'session/sync', { items: [left] });
  expect(items[0].openAt).toBeUndefined();

  // Taken back or declined in the last second, it never counts as opened.
  for (const [person, last] of [
    [anna, 'session/recall'],
    [boris, 'session/delete'],
  ] as const) {
    const letter = await write('session');
    await take(letter.id);
    for (const side of [anna, boris]) await ask(side, 'session/ready', { owner: anna.key, id: letter.id, ready: true });
    time += 2000;
    await ask(person, last, letter);
    time += 2000;
    expect((await ask(anna, 'session/sync', { items: [letter] })).items[0].openAt).toBeUndefined();
    // Recall answers 409 for an opened letter, so 200 confirms that this one never was.
    expect((await anna.post('/api/social/session/recall', letter)).status).toBe(200);
  }
});

it('a contact who floods somebody with letters hides none of the others', () => {
  const database = new Database(':memory:');
  // Without foreign keys, rows can name people for whom no records exist.
  database.exec(`PRAGMA foreign_keys = OFF; ${letterTables}${pairTables}
    INSERT INTO pairs VALUES ('anna', 'boris', '', 0, 1, 1, 0), ('zoya', 'boris', '', 0, 1, 1, 0)`);
  const sql = createSql(database);
  const add = sql(`INSERT INTO letters
    (owner, id, recipient, kind, created, delivered, revoked, ownerHidden, recipientHidden, ownerReady, recipientReady)
    VALUES (?, ?, 'boris', 'together', ?, 0, 0, 0, 0, 0, 0)`);
  add.run('anna', 'hers', 1);
  // Anna's letter is the oldest of 1001. A plain cut to the newest 1000 would drop exactly hers,
  // so the one left out has to be Zoya's.
  for (let index = 0; index < 1000; index++) add.run('zoya', `${index}`, 2 + index);
  const listed = lettersOf({ sql } as Server, 'boris', 'together').map(({ id }) => id);
  expect(listed).toHaveLength(1000);
  expect(listed).toContain('hers');
});

it('one contact alone can’t take all places that somebody has for letters', async () => {
  const ids = Array.from({ length: 450 }, () => randomHex(32));
  const create = (id: string) => anna.post('/api/social/support/create', { id, peer: boris.key, pairEpoch });
  for (const { status } of await Promise.all(ids.map(create))) expect(status).toBe(200);
  const next = randomHex(32);
  expect((await create(next)).status).toBe(409);
  // An id that already exists takes no further place, so it passes even when a new one is refused.
  // A place becomes free once Boris hides a letter.
  expect((await create(ids[0]!)).status).toBe(200);
  await ask(boris, 'support/hide', { owner: anna.key, peer: boris.key, id: ids[0] });
  expect((await create(next)).status).toBe(200);
});
