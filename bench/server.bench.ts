/*
 * Checks that a server with much in its database stays about as quick as one with little. Both
 * set-ups work alike: a first server registers the people, it is closed, the tables are filled
 * directly, and a second server opens the same folder. One pair of servers delivers an envelope to
 * an inbox with few or many waiting, the other looks through a short or a long list of accounts.
 * Each set-up returns the work to measure and a `close` that also deletes the folder.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openDatabase } from '../server/ground/database';
import { startServer } from '../server/start';
import { connect, randomHex, registeredPerson, sendMessage } from '../server/testing/test-person';
import { compare } from './compare';

/** Two people on a server of their own. The second has five devices, and has left `waiting` envelopes in the inbox of each. */
async function crowdedInbox(waiting: number) {
  const folder = mkdtempSync(join(tmpdir(), 'rivu-bench-'));
  const first = await startServer({ folder, development: true, log: () => {} });
  const anna = await registeredPerson('anna', first);
  const boris = await registeredPerson('boris', first);
  const epoch = await connect(anna, boris);
  const devices = Array.from({ length: 5 }, () => randomHex(32));
  // Asking for the inbox makes the device known to the server; the rows for `late_envelopes` below
  // are built from `inbox_devices`.
  for (const device of devices) await boris.get(`/api/inbox?device=${device}`);
  await first.close();

  const database = openDatabase(folder);
  const store = database.prepare(
    `INSERT INTO envelopes (recipient, sender, id, state, is_message, expires, digest, nonce, ciphertext)
     VALUES (?, ?, lower(hex(randomblob(16))), ?, 1, ?, '', randomblob(24), randomblob(400))`,
  );
  // One transaction for all rows, as a commit for each of 100,000 inserts would take far longer.
  database.transaction(() => {
    // Half of them one device has taken.
    for (let stored = 0; stored < waiting; stored++) store.run(boris.key, anna.key, stored % 2, Date.now() + 1e9);
    // Pairs each envelope of state 1 with the devices numbered above 1, which thus still wait for
    // it. Of 100,000 envelopes 50,000 have that state, since `stored % 2` alternates.
    database.exec(`INSERT INTO late_envelopes SELECT device, sender, is_message, seq FROM envelopes, inbox_devices
      WHERE state = 1 AND device > 1`);
  })();
  database.close();

  const server = await startServer({ folder, log: () => {} });
  // The second server has an address of its own, so both people must be pointed to it.
  anna.url = boris.url = server.url;
  return {
    async deliver() {
      const { id, answer } = await sendMessage(anna, boris, epoch);
      for (const device of devices) {
        // All five devices acknowledge, so the new envelope is left waiting for none of them and
        // the runs stay alike.
        const taken = await boris.post('/api/ack', { items: [{ sender: anna.key, id }], device });
        if (answer.status !== 200 || taken.status !== 200) throw new Error('The envelope was not delivered.');
      }
    },
    async close() {
      await server.close();
      rmSync(folder, { recursive: true });
    },
  };
}

const few = await crowdedInbox(10);
const many = await crowdedInbox(100_000);
await compare('deliver one envelope: 10 stored, 100,000 stored', {
  wanted: 3 / 4,
  baseline: few.deliver,
  candidate: many.deliver,
});
await few.close();
await many.close();

/** An administrator on a server with `count` other accounts. */
async function crowdedList(count: number) {
  const folder = mkdtempSync(join(tmpdir(), 'rivu-bench-'));
  const first = await startServer({ folder, development: true, log: () => {} });
  const anna = await registeredPerson('anna', first);
  await first.close();

  const database = openDatabase(folder);
  const person = database.prepare('INSERT INTO people (key, account_id, token_hash) VALUES (?, ?, ?)');
  const login = database.prepare(
    `INSERT INTO logins (key, login, salt, proof_hash, revision, updated, vault) VALUES (?, ?, '', '', 1, 1, ?)`,
  );
  // Makes the rows heavy: 10,000 accounts carry 500 MB of vaults, which a search that read them
  // would have to drag along.
  const vault = 'v'.repeat(50_000);
  database.transaction(() => {
    for (let added = 0; added < count; added++) {
      const key = randomHex(64);
      person.run(key, randomHex(32), randomHex(64));
      login.run(key, `user-${randomHex(10)}`, vault);
    }
  })();
  database.close();

  const server = await startServer({ folder, administrators: [anna.login], log: () => {} });
  anna.url = server.url;
  return {
    async find() {
      // The start of the list, a search by name, and a page near its end: of the random hex names
      // about one in 32 begins with f8 or higher.
      for (const query of ['', 'query=anna', 'after=user-f8']) {
        const { users } = (await anna.get(`/api/admin/users?${query}`)).body;
        if (users.length === 0) throw new Error('Nobody was found.');
      }
    },
    async close() {
      await server.close();
      rmSync(folder, { recursive: true });
    },
  };
}

const village = await crowdedList(100);
const town = await crowdedList(10_000);
await compare('look through the accounts: 100, 10,000', {
  wanted: 2 / 3,
  baseline: village.find,
  candidate: town.find,
});
await village.close();
await town.close();
