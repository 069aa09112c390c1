import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { openDatabase } from '../ground/database';
import { type RunningServer, type ServerSettings, startServer } from '../start';
import type { TestPerson } from './test-person';

/** A server whose folder outlives it for the rest of the test: between two runs one can look into its database, and change it. */
export function keptServer(settings: ServerSettings = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'rivu-'));
  let server: RunningServer | undefined;
  const end = async () => {
    await server?.close();
    server = undefined;
  };
  onTestFinished(async () => {
    await end();
    rmSync(folder, { recursive: true });
  });
  return {
    /** `people` have met it before. */
    async start(...people: TestPerson[]): Promise<RunningServer> {
      server = await startServer({ folder, development: true, log: () => {}, ...settings });
      for (const person of people) person.url = server.url;
      return server;
    },
    async end<Result>(look: (database: ReturnType<typeof openDatabase>) => Result): Promise<Result> {
      await end();
      const database = openDatabase(folder);
      try {
        return look(database);
      } finally {
        database.close();
      }
    },
  };
}
