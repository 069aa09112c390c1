/*
 * Keeps a digest of each request that a person has had carried out, so that a repetition does
 * nothing and the same id with other content is refused.
 */
import { readId } from '../ground/fields';
import { INVALID_REQUEST, Refusal } from '../ground/refusal';
import { digest } from '../ground/secret';
import type { Request, Server } from '../ground/server';
import { RETENTION_MS } from './inbox';

export const answeredRequestTables = `
  CREATE TABLE IF NOT EXISTS answered_requests (
    person TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
    id TEXT NOT NULL,
    digest TEXT NOT NULL,
    expires INTEGER NOT NULL,
    PRIMARY KEY (person, id)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS answered_requests_by_expiry ON answered_requests (expires);`;

/** Carries a request out once: a device repeats one, under the same `requestId`, when its answer was lost. */
export function carryOutOnce({ sql, now }: Server, person: string, body: Request['body'], work: () => void): void {
  const id = readId(body.requestId);
  // Covers the whole body in the order of its keys, so a repetition has to be sent exactly as
  // before.
  const content = digest(JSON.stringify(body));
  const answered = sql<{ digest: string }>('SELECT digest FROM answered_requests WHERE person = ? AND id = ?').get(
    person,
    id,
  );
  if (answered && answered.digest !== content) throw new Refusal(409, INVALID_REQUEST);
  if (answered) return;
  // Runs before the record is written: if it throws, nothing is remembered and the device may try
  // again.
  work();
  sql('INSERT INTO answered_requests VALUES (?, ?, ?, ?)').run(person, id, content, now() + RETENTION_MS);
}
