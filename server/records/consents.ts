import type { Server } from '../ground/server';
import { type Consent, legalEdition } from './legal-documents';

/** After an account has gone, for as long as somebody could ask what was agreed. */
const RETENTION_MS = 3 * 365 * 86_400_000;

/** Who agreed to what. The record and the text stay when the account goes: `expires` is set then. */
export const consentTables = `
  CREATE TABLE IF NOT EXISTS agreements (
    id INTEGER PRIMARY KEY,
    key TEXT NOT NULL,
    login TEXT NOT NULL,
    accepted_at INTEGER NOT NULL,
    region TEXT NOT NULL,
    language TEXT NOT NULL,
    data_consent INTEGER NOT NULL,
    digest TEXT NOT NULL REFERENCES legal_editions,
    expires INTEGER
  ) STRICT;
  CREATE INDEX IF NOT EXISTS agreements_by_key ON agreements (key);
  CREATE INDEX IF NOT EXISTS agreements_by_login ON agreements (login);
  CREATE INDEX IF NOT EXISTS agreements_by_expiry ON agreements (expires);
  CREATE TABLE IF NOT EXISTS legal_editions (digest TEXT PRIMARY KEY, edition TEXT NOT NULL) STRICT;`;

export function keepConsent({ sql, now }: Server, key: string, login: string, consent: Consent): void {
  const { region, language, dataConsent } = consent;
  const { digest, version, documents } = legalEdition(region, language, true);
  sql('INSERT OR IGNORE INTO legal_editions VALUES (?, ?)').run(digest, JSON.stringify({ version, documents }));
  sql(
    `INSERT INTO agreements (key, login, accepted_at, region, language, data_consent, digest)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
  ).run(key, login, now(), region, language, dataConsent ? 1 : 0, digest);
}

/** The account goes, and with it the reason to keep its consent for ever. */
export function releaseConsents({ sql, now }: Server, key: string): void {
  sql('UPDATE agreements SET expires = ? WHERE key = ? AND expires IS NULL').run(now() + RETENTION_MS, key);
}

type ConsentRow = {
  readonly id: number;
  readonly key: string;
  readonly login: string;
  readonly accepted_at: number;
  readonly region: string;
  readonly language: string;
  readonly data_consent: 0 | 1;
  readonly digest: string;
  readonly expires: number | null;
  readonly edition: string;
};

/** Every consent given under a login or with a key, the latest first. */
export function findConsents({ sql }: Server, name: string): object[] {
  return sql<ConsentRow>(
    'SELECT * FROM agreements JOIN legal_editions USING (digest) WHERE ? IN (key, login) ORDER BY id DESC',
  )
    .all(name)
    .map(({ key, data_consent, expires, edition, ...record }) => {
      const { version, documents } = JSON.parse(edition);
      return {
        ...record,
        public_key: key,
        version,
        data_consent: data_consent === 1,
        ...(expires !== null && { retained_until: expires }),
        document: { documents },
      };
    });
}
