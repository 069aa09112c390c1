/*
 * Checks that a page of the administrator's list of accounts takes at most 1.5 times as long with
 * 10,000 accounts as with 100. Each size gets its own server and temporary folder, and the rows go
 * straight into the database while no server runs on it.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openDatabase } from '../server/ground/database';
import { startServer } from '../server/start';
import { registeredPerson } from '../server/testing/test-person';
import { compare } from './compare';

/** A server with `count` accounts, and an administrator who looks through them. */
async function crowdedServer(count: number) {
  const folder = mkdtempSync(join(tmpdir(), 'rivu-bench-'));
  // Runs only to register anna, since the second start needs her login to make her an
  // administrator.
  const first = await startServer({ folder, development: true, log: () => {} });
  const anna = await registeredPerson('anna', first);
  await first.close();

  const database = openDatabase(folder);
  const addPerson = database.prepare(
    'INSERT INTO people (key, account_id, token_hash) VALUES (?, lower(hex(randomblob(16))), ?)',
  );
  const addLogin = database.prepare(
    `INSERT INTO logins (key, login, salt, proof_hash, revision, updated, vault) VALUES (?, ?, '', '', 1, 1, '')`,
  );
  // One transaction for all rows, so that 20,000 inserts don't each wait for a commit of their
  // own.
  database.transaction(() => {
    for (let number = 0; number < count; number++) {
      const key = number.toString(16).padStart(64, '0');
      addPerson.run(key, key);
      addLogin.run(key, `user-${String(number).padStart(5, '0')}`);
    }
  })();
  database.close();

  const server = await startServer({ folder, administrators: [anna.login], log: () => {} });
  // The second server may listen at another address than the one anna registered with.
  anna.url = server.url;
  return {
    async look() {
      const { body } = await anna.get('/api/admin/users?after=&query=');
      if (body.users?.length !== 100) throw new Error('There is no such page.');
    },
    async close() {
      await server.close();
      rmSync(folder, { recursive: true });
    },
  };
}

/**
 * 100 rows are enough for the full page that `look` insists on, so both sides return equally many
 * accounts.
 */
const few = await crowdedServer(100);
const many = await crowdedServer(10_000);
await compare('a page of accounts: 100 there, 10,000 there', {
  wanted: 1 / 1.5,
  baseline: few.look,
  candidate: many.look,
});
await few.close();
await many.close();
