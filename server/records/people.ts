import { requireCleared } from '../ground/clearing';
import { readKey } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { digest, randomHex } from '../ground/secret';
import type { Server } from '../ground/server';
import { requireSealable } from './sealed-box';

/** Everybody who has a token. Most have a login too; who joined by a link may have none. */
export type Person = {
  readonly key: string;
  readonly accountId: string;
  readonly login: string | null;
};

export const peopleTables = `
  CREATE TABLE IF NOT EXISTS people (
    key TEXT PRIMARY KEY,
    account_id TEXT NOT NULL UNIQUE,
    token_hash TEXT NOT NULL UNIQUE,
    last_seen INTEGER NOT NULL DEFAULT 0
  ) STRICT;
  CREATE TABLE IF NOT EXISTS deleted_people (token_hash TEXT PRIMARY KEY) STRICT;
  CREATE TABLE IF NOT EXISTS logins (
    key TEXT PRIMARY KEY REFERENCES people ON DELETE CASCADE,
    login TEXT NOT NULL UNIQUE,
    email TEXT UNIQUE,
    phone TEXT UNIQUE,
    salt TEXT NOT NULL,
    proof_hash TEXT NOT NULL,
    revision INTEGER NOT NULL,
    updated INTEGER NOT NULL,
    recovery_proof_hash TEXT,
    recovery_root TEXT,
    recovery_vault TEXT,
    vault TEXT NOT NULL
  ) STRICT;`;

const PERSON = 'SELECT people.key, account_id AS accountId, login FROM people LEFT JOIN logins USING (key)';

/** Tokens are 32 random bytes, so their plain digest can neither be guessed nor searched for by its timing. */
export function personByToken({ sql }: Pick<Server, 'sql'>, token: string): Person | undefined {
  return sql<Person>(`${PERSON} WHERE token_hash = ?`).get(digest(token));
}

/** Whether somebody had this token whose account was deleted. Their devices tell them so; a stranger has only to sign in. */
export function wasDeleted({ sql }: Server, token: string): boolean {
  return sql('SELECT 1 FROM deleted_people WHERE token_hash = ?').get(digest(token)) !== undefined;
}

/** SQL for somebody in `people` who has an account: that of a deleted one may still be there for a while. */
export const HAS_ACCOUNT = `NOT EXISTS (SELECT 1 FROM clearings WHERE kind = 'person' AND id = people.key)`;

export function personByKey({ sql }: Server, key: string): Person | undefined {
  return sql<Person>(`${PERSON} WHERE people.key = ? AND ${HAS_ACCOUNT}`).get(key);
}

/** Somebody whom a request names by their key. */
export function requirePerson(server: Server, key: unknown): Person {
  const person = personByKey(server, readKey(key));
  if (!person) throw new Refusal(404, 'Такого аккаунта больше нет.');
  return person;
}

/** Lets a key in with its token. The same pair again changes nothing; a key that has another token is refused. */
export function admit(server: Server, key: string, token: string): void {
  const known = personByToken(server, token);
  if (known?.key === key) return;
  requireCleared(server, 'person', key);
  if (known || personByKey(server, key)) {
    throw new Refusal(409, 'Этот профиль уже подключён с другим доступом. Войдите в аккаунт.');
  }
  requireSealable(key);
  server
    .sql('INSERT INTO people (key, account_id, token_hash) VALUES (?, ?, ?)')
    .run(key, randomHex(32), digest(token));
}

/** Gives a known key another token: clients with the old one are strangers from now on. */
export function replaceToken(server: Server, key: string, token: string): void {
  const known = personByToken(server, token);
  if (known?.key === key) return;
  if (known) throw new Refusal(409, 'Этот профиль уже подключён с другим доступом. Войдите в аккаунт.');
  server.sql('UPDATE people SET token_hash = ? WHERE key = ?').run(digest(token), key);
  server.events.drop(key);
}
