import type { Server } from '../ground/server';

/** Where somebody is at home, as administrators have written it: by that they choose who gets a message to many. */
export type Territory = {
  readonly publicKey: string;
  readonly region: string;
  readonly city: string;
  /** 0 while nobody has written anything. */
  readonly revision: number;
};

export const territoryTables = `
  CREATE TABLE IF NOT EXISTS territories (
    key TEXT PRIMARY KEY REFERENCES people ON DELETE CASCADE,
    region TEXT NOT NULL,
    city TEXT NOT NULL,
    revision INTEGER NOT NULL
  ) STRICT;`;

export const TERRITORIES = 'SELECT key AS publicKey, region, city, revision FROM territories';

export function territoryOf({ sql }: Server, publicKey: string): Territory {
  const held = sql<Territory>(`${TERRITORIES} WHERE key = ?`).get(publicKey);
  return held ?? { publicKey, region: '', city: '', revision: 0 };
}
