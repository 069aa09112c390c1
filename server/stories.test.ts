/*
 * Runs one real server for all the tests and talks to its story endpoints over HTTP. A story
 * travels in a fixed order: start announces it with a sealed box for each recipient, then come the
 * parts, then the commit that makes it visible. `publish` walks that path as anna, while `idsFor`
 * and `partFor` read the result back as whichever person a test names. The clock and zoya are
 * shared by the tests, but anna and boris are registered afresh for each one, so stories, blocks
 * and limits of theirs don't carry over.
 */
import { randomBytes } from 'node:crypto';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { STATUS_STORY_DURATION_MS } from '@/core/formats/special-content';
import { type RunningServer, startServer } from './start';
import { connect, randomHex, registeredPerson, someBox, type TestPerson } from './testing/test-person';

/**
 * The server reads this variable at each look at its clock. It stands still until a test adds to
 * it, which is why timestamps can be compared exactly, and no test sets it back.
 */
let time = Date.now();
let server: RunningServer;
let zoya: TestPerson;
beforeAll(async () => {
  server = await startServer({ development: true, now: () => time, log: () => {} });
  // She is never connected to anna, yet `newStory` names her as a recipient: being addressed must
  // not be enough to see a story.
  zoya = await registeredPerson('zoya', server);
});
afterAll(() => server.close());

let anna: TestPerson;
let boris: TestPerson;
beforeEach(async () => {
  [anna, boris] = await Promise.all([registeredPerson('anna', server), registeredPerson('boris', server)]);
  await connect(anna, boris);
});

/**
 * Five bytes over one full part, so that there are two parts and the last one is short.
 */
const BYTES = FILE_PART_BYTES + 5;
/**
 * A sealed box is 16 bytes longer than its content. The content is random, for the server can only
 * check the length: `sealed(6)` is one byte too long for the last part and is refused.
 */
const sealed = (bytes: number) => ({ nonce: randomHex(48), ciphertext: randomBytes(bytes + 16).toString('base64') });

/**
 * `changes` come last and win over the defaults. With nothing but an old id, the result still has
 * new boxes, so to the server it is a different story under the same id.
 */
function newStory(changes = {}) {
  const recipients = [anna, boris, zoya].map(({ key: peer }) => ({ peer, ...someBox() }));
  const times = { createdAt: time, expiresAt: time + STATUS_STORY_DURATION_MS };
  return { id: randomHex(32), ...times, bytes: BYTES, parts: 2, recipients, ...changes };
}

const ask = (person: TestPerson, path: string, body: object) => person.post(`/api/stories/${path}`, body);

async function publish(story = newStory()) {
  const { id } = story;
  const parts = [sealed(FILE_PART_BYTES), sealed(5)];
  expect((await ask(anna, 'files/start', story)).body).toEqual({ committed: false });
  // The parts go one after another, and their answers aren't checked here: a part that failed
  // would show in the commit below.
  for (const [part, box] of parts.entries()) await ask(anna, 'files/part', { id, part, ...box });
  expect((await ask(anna, 'commit', { id })).status).toBe(200);
  // The boxes are kept just as they were sent, to be compared with what a viewer downloads.
  return { ...story, content: parts };
}

const idsFor = async (person: TestPerson): Promise<string[]> =>
  (await person.get('/api/stories/index')).body.peers.flatMap(({ ids }: { ids: string[] }) => ids);
const partFor = (person: TestPerson, id: string, part = 0) =>
  person.get(`/api/stories/files/part?owner=${anna.key}&id=${id}&part=${part}`);

it('a status is there for its viewers once it is whole, and for nobody else', async () => {
  const story = newStory();
  const { id } = story;
  await ask(anna, 'files/start', story);
  await ask(anna, 'files/part', { id, part: 0, ...sealed(FILE_PART_BYTES) });
  expect((await ask(anna, 'commit', { id })).status).toBe(400);
  expect((await ask(anna, 'files/part', { id, part: 1, ...sealed(6) })).status).toBe(400);
  expect(await idsFor(boris)).toEqual([]);
  expect((await partFor(boris, id)).status).toBe(410);

  const { content, recipients, createdAt, expiresAt, id: whole } = await publish();
  expect((await boris.get('/api/stories/index')).body).toEqual({ peers: [{ owner: anna.key, ids: [whole] }] });
  // Boris is second in the list that `newStory` builds. His answer holds his own box without
  // `peer`, and nothing of the boxes for the others.
  const { peer: _, ...box } = recipients[1]!;
  expect((await boris.get(`/api/stories?owner=${anna.key}`)).body).toEqual({
    items: [{ id: whole, createdAt, expiresAt, ...box }],
  });
  expect((await partFor(boris, whole, 1)).body).toEqual(content[1]);
  expect(await idsFor(anna)).toEqual([whole]);
  expect(await idsFor(zoya)).toEqual([]);
  expect((await partFor(zoya, whole)).status).toBe(410);
});

it('a repeated upload changes nothing, and one that a killed app began starts anew', async () => {
  const story = await publish();
  const { id } = story;
  // `content` was added by `publish`. Without it, `start` is the very body that was sent the first
  // time, so the repetition is recognised and answered with `committed: true`.
  const { content, ...start } = story;
  expect((await ask(anna, 'files/start', start)).body).toEqual({ committed: true });
  expect((await ask(anna, 'files/start', newStory({ id }))).status).toBe(409);

  const cut = newStory();
  await ask(anna, 'files/start', cut);
  await ask(anna, 'files/part', { id: cut.id, part: 0, ...sealed(FILE_PART_BYTES) });
  const anew = newStory({ id: cut.id });
  expect((await ask(anna, 'files/start', anew)).status).toBe(409);
  // Until now the unfinished upload has kept its id from a different start. Five minutes later the
  // same body is accepted, and the first part that viewers get is the new one.
  time += 300_000;
  const { content: parts } = await publish(anew);
  expect((await partFor(boris, cut.id)).body).toEqual(parts[0]);
});

it('what its author deletes is gone for all, and a late upload does not bring it back', async () => {
  const { id, content, ...rest } = await publish();
  // The answer is 200 although the story isn't his, and the next line shows that anna's story
  // stays.
  expect((await ask(boris, 'delete', { id })).status).toBe(200);
  expect(await idsFor(boris)).toEqual([id]);
  const unknown = newStory();
  // The second round deletes an id that the server has never seen. That must be remembered too,
  // since a deletion may overtake the upload it is meant for.
  for (const story of [{ id, ...rest }, unknown]) {
    expect((await ask(anna, 'delete', { id: story.id })).status).toBe(200);
    expect((await ask(anna, 'files/start', story)).status).toBe(410);
    expect((await ask(anna, 'files/part', { id: story.id, part: 0, ...content[0] })).status).toBe(410);
    expect((await ask(anna, 'commit', { id: story.id })).status).toBe(410);
  }
  expect([await idsFor(anna), await idsFor(boris)]).toEqual([[], []]);
});

it('it ends for whoever is blocked or no longer a contact, and for all after a day', async () => {
  const { id } = await publish();
  // Whoever of the two does the blocking, boris loses the story. Unblocking brings it back, so a
  // block hides a story without deleting it.
  for (const [one, other] of [
    [anna, boris],
    [boris, anna],
  ] as const) {
    await one.post('/api/blocks', { peer: other.key, blocked: true });
    expect([await idsFor(boris), (await partFor(boris, id)).status]).toEqual([[], 410]);
    await one.post('/api/blocks', { peer: other.key, blocked: false });
    expect(await idsFor(boris)).toEqual([id]);
  }
  // Unlike a block, this is final for the stories already there: after a new connection boris sees
  // only what is published from then on.
  await anna.post('/api/contacts/remove', { peer: boris.key, id: randomHex(32) });
  await connect(anna, boris);
  expect(await idsFor(boris)).toEqual([]);
  const next = await publish();
  expect(await idsFor(boris)).toEqual([next.id]);
  // The clock now stands exactly at `expiresAt`, which already counts as over, for the author as
  // well.
  time += STATUS_STORY_DURATION_MS;
  expect([await idsFor(anna), await idsFor(boris), (await partFor(anna, next.id)).status]).toEqual([[], [], 410]);
});

it('the author alone learns who has looked, and what they think of it', async () => {
  const { id } = await publish();
  const story = { owner: anna.key, id };
  const engagement = async (person: TestPerson) =>
    (await person.get(`/api/stories/engagement?owner=${anna.key}&id=${id}`)).body;
  // All three report a view, but only that of boris counts: anna is the author, and zoya may not
  // see the story.
  for (const person of [anna, boris, zoya]) await ask(person, 'view', story);
  const view = { publicKey: boris.key, viewedAt: time, reaction: '' };
  expect(await engagement(anna)).toEqual({ viewCount: 1, viewers: [view], myReaction: '' });
  expect((await ask(zoya, 'reaction', { ...story, emoji: '👍' })).status).toBe(410);
  expect((await ask(boris, 'reaction', { ...story, emoji: '🍕' })).status).toBe(400);
  await ask(boris, 'reaction', { ...story, emoji: '👍' });
  expect((await engagement(anna)).viewers).toEqual([{ ...view, reaction: '👍' }]);
  // A viewer gets his own reaction back, but a count of zero and no viewers, though there is one.
  expect(await engagement(boris)).toEqual({ viewCount: 0, viewers: [], myReaction: '👍' });
  await ask(boris, 'reaction', { ...story, emoji: '' });
  expect((await engagement(boris)).myReaction).toBe('');
});

it('nobody has more than fifteen at a time', async () => {
  const small = () => newStory({ bytes: 1, parts: 1 });
  const add = async (story = small()) => {
    // The limit is applied at the start, so this is the status that counts. For a refused story
    // the two calls below are made all the same, and their answers are ignored.
    const begun = await ask(anna, 'files/start', story);
    await ask(anna, 'files/part', { id: story.id, part: 0, ...sealed(1) });
    await ask(anna, 'commit', { id: story.id });
    return begun.status;
  };
  for (let count = 0; count < 15; count++) expect(await add()).toBe(200);
  expect(await add()).toBe(409);
  const ids = await idsFor(boris);
  expect(ids).toHaveLength(15);
  await ask(anna, 'delete', { id: ids[0] });
  expect(await add()).toBe(200);
});

it('deletions of what never was come to an end', async () => {
  const remove = () => ask(zoya, 'delete', { id: randomHex(32) });
  // A thousand deletions, ten at a time, after which the next is refused. They are zoya's, who
  // outlives the test, so a later test that deletes something as her could be refused as well.
  for (let count = 0; count < 100; count++) await Promise.all(Array.from({ length: 10 }, remove));
  expect((await remove()).status).toBe(429);
});
