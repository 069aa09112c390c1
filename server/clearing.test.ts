/*
 * Checks that a deletion too large to finish at once takes effect for readers immediately, while
 * the rows go bit by bit. The database is filled directly while the server is down, then people
 * act over HTTP. Counting the rows ends the server and starts it again, so a poll for the final
 * counts also shows that the work goes on after being cut short.
 */
import { expect, it, vi } from 'vitest';
import { keptServer } from './testing/kept-server';
import { changeGroup, groupOf, inboxOf, newGroup } from './testing/test-group';
import { type Answer, connect, randomHex, registeredPerson, sendMessage, type TestPerson } from './testing/test-person';

/**
 * Has to be large enough that rows are still left when the first count is taken; with a few, the
 * check for unfinished work would fail.
 */
const MANY = 5000;

/** Anna has written so much to Boris and into their group that it takes a while to delete it. */
async function muchWritten() {
  // Handed over empty, because Boris has no login before he registers. His is pushed into the same
  // array afterwards.
  const administrators: string[] = [];
  const kept = keptServer({ administrators });
  const first = await kept.start();
  const [anna, boris] = await Promise.all([registeredPerson('anna', first), registeredPerson('boris', first)]);
  administrators.push(boris.login);
  await connect(anna, boris);
  const groupId = await newGroup(anna, [boris]);
  await kept.end(database => {
    // Yields 1, 2 and so on up to 5000: the last step starts from 4999, as the condition is tested
    // before adding. The text is put before two inserts, since such a table lives for one
    // statement.
    const numbers = `WITH RECURSIVE numbers (seq) AS (VALUES (1) UNION ALL SELECT seq + 1 FROM numbers WHERE seq < ${MANY})`;
    // A day ahead, so that rows vanish by the deletion under test and not because they have run
    // out.
    const later = Date.now() + 86_400_000;
    // The last insert joins messages and members without a condition, so each message gets a row
    // for each membership: two members make 10,000 rows. The message number doubles as its place
    // in the history, and last_seq is raised to match the highest.
    database.exec(`
      ${numbers} INSERT INTO envelopes (recipient, sender, id, state, is_message, expires, digest, nonce, ciphertext)
        SELECT '${boris.key}', '${anna.key}', lower(hex(randomblob(16))), 0, 1, ${later}, '', x'00', x'00' FROM numbers;
      ${numbers} INSERT INTO group_messages
          (message, group_id, sender, id, author, revision, kind, created_at, expires, digest, size, nonce, ciphertext)
        SELECT seq, group_id, person, lower(hex(randomblob(16))), membership, 1, 'text', 1, ${later}, '', 1, x'00', x'00'
        FROM numbers, group_members WHERE person = '${anna.key}';
      INSERT INTO group_rows (membership, seq, message, state, nonce, ciphertext)
        SELECT membership, message, message, 0, x'00', x'00' FROM group_messages, group_members;
      UPDATE group_members SET last_seq = ${MANY}`);
  });
  await kept.start(anna, boris);
  /** Ends the server, wherever it is, and lets it go on. */
  const countRest = async () => {
    const rest = await kept.end(database =>
      database
        .prepare(
          `SELECT (SELECT count(*) FROM envelopes) AS envelopes, (SELECT count(*) FROM group_messages) AS messages,
             (SELECT count(*) FROM group_deletions) AS deletions, (SELECT count(*) FROM people) AS people`,
        )
        .get(),
    );
    // Both people are passed along because the tests go on sending requests through the same two
    // objects.
    await kept.start(anna, boris);
    return rest as Record<'envelopes' | 'messages' | 'deletions' | 'people', number>;
  };
  return { anna, boris, groupId, countRest };
}

const ALL = { envelopes: MANY, messages: MANY, deletions: 0, people: 2 };
/** Boris's devices learn of each message that they have to drop. */
const ERASED = { envelopes: 0, messages: 0, deletions: MANY, people: 1 };
const proofOf = ({ key: publicKey, login, proof }: TestPerson) => ({
  ...{ publicKey, login, proof },
  requestId: randomHex(64),
});

// A case gives the title, the deed and what differs from ALL in the end. Removing a contact, for
// instance, leaves 0 envelopes but still 5000 group messages.
it.each<[string, (anna: TestPerson, boris: TestPerson, groupId: string) => Promise<Answer>, object]>([
  [
    'a contact is removed',
    (anna, boris) => anna.post('/api/contacts/remove', { peer: boris.key, id: randomHex(32) }),
    { envelopes: 0 },
  ],
  ['a group is deleted', (anna, _boris, groupId) => changeGroup(anna, groupId, 'delete'), { messages: 0 }],
  ['an account is deleted', anna => anna.post('/api/accounts/delete', proofOf(anna)), ERASED],
  [
    'an administrator deletes an account',
    (anna, boris) => boris.post('/api/admin/users/delete', proofOf(anna)),
    ERASED,
  ],
])('when %s nobody reads what was written, nor waits until all of it is deleted', async (_end, act, gone) => {
  const rest = { ...ALL, ...gone };
  const { anna, boris, groupId, countRest } = await muchWritten();
  expect((await act(anna, boris, groupId)).status).toBe(200);
  const isLeft = (part: { envelopes: number; messages: number }) => part.envelopes + part.messages;
  // For a removed contact the end sum is 5000 and the start was 10,000, so more than 5000 must
  // remain here. Otherwise the request would have waited for the whole deletion.
  expect(isLeft(await countRest())).toBeGreaterThan(isLeft(rest));
  if (rest.envelopes === 0) expect((await boris.get('/api/inbox')).body.items).toEqual([]);
  if (rest.messages === 0) {
    expect(await inboxOf(boris)).toEqual([]);
    // An answer without items counts as an empty history.
    const { items = [] } = (await boris.get(`/api/groups/history?groupId=${groupId}`)).body;
    expect(items).toEqual([]);
  }
  expect((await boris.get('/api/admin/users')).body.users).toHaveLength(rest.people);
  await expect.poll(countRest, { interval: 1000, timeout: 60_000 }).toEqual(rest);
});

it('two who part and meet again have nothing of before, and lose nothing new', async () => {
  const { anna, boris, countRest } = await muchWritten();
  await anna.post('/api/contacts/remove', { peer: boris.key, id: randomHex(32) });
  // Connecting may fail while the old pair is being cleared, so it is tried again every 200
  // milliseconds for up to a minute.
  const epoch = await vi.waitFor(() => connect(anna, boris), { interval: 200, timeout: 60_000 });
  const { id } = await sendMessage(anna, boris, epoch);
  expect((await boris.get('/api/inbox')).body.items).toMatchObject([{ id }]);
  // Counted once, without polling: when connecting has succeeded, the 5000 old envelopes must be
  // gone already and only the new one be there.
  expect(await countRest()).toEqual({ ...ALL, envelopes: 1 });
});

it('what can’t be deleted holds up nothing else', async () => {
  const kept = keptServer();
  const server = await kept.start();
  const [anna, boris] = await Promise.all([registeredPerson('anna', server), registeredPerson('boris', server)]);
  const epoch = await connect(anna, boris);
  await sendMessage(anna, boris, epoch);
  await sendMessage(boris, anna, epoch);
  // The trigger makes any deletion of Anna's envelopes fail, and the clearing row asks for just
  // that. Boris's envelope has long expired, so it must go in spite of the failing work beside it.
  await kept.end(database =>
    database.exec(`
      CREATE TRIGGER stuck BEFORE DELETE ON envelopes WHEN OLD.recipient = '${anna.key}' BEGIN
        SELECT RAISE(ABORT, 'stuck');
      END;
      INSERT INTO clearings (kind, id, peer) VALUES ('person', '${anna.key}', '');
      UPDATE envelopes SET expires = 1 WHERE recipient = '${boris.key}'`),
  );
  await kept.start();
  const findRest = async () => {
    const rest = await kept.end(database => database.prepare('SELECT recipient FROM envelopes').all());
    await kept.start();
    return rest;
  };
  await expect.poll(findRest, { timeout: 15_000 }).toEqual([{ recipient: anna.key }]);
});

it('a history that a member has cleared, or that waited for somebody who declines, is gone at once', async () => {
  const { anna, boris, groupId } = await muchWritten();
  const { epoch } = (await groupOf(boris, groupId)).members[1]!;
  expect(await inboxOf(boris)).toHaveLength(100);
  await boris.post('/api/groups/history/clear', { requestId: randomHex(32), groupId, epoch });
  expect(await inboxOf(boris)).toEqual([]);
  // Boris has cleared only his own view; Anna still gets a full page of 50.
  expect((await anna.get(`/api/groups/history?groupId=${groupId}`)).body.items).toHaveLength(50);
});

it('whoever removes a contact, and then deletes their account, leaves no trace of the two', async () => {
  const { anna, boris, countRest } = await muchWritten();
  await anna.post('/api/contacts/remove', { peer: boris.key, id: randomHex(32) });
  await anna.post('/api/accounts/delete', proofOf(anna));
  // The second deletion begins without waiting for the first, and the two together must end in the
  // same counts as deleting the account alone.
  await expect.poll(countRest, { interval: 1000, timeout: 60_000 }).toEqual(ERASED);
});
