import { wrongReply } from '@/basics/wrong-reply';
import { fieldReaders } from '@/net/api/records/field-readers';

export type ConsentRecord = {
  id: string;
  login: string;
  publicKey: string;
  acceptedAt: number;
  version: string;
  region: string;
  language: string;
  /** Agreed to the processing of data in a document of its own. */
  dataConsent: boolean;
  /** Until when the record is kept; missing while the account exists. */
  retainedUntil?: number;
  documents: { id: string; title: string; paragraphs: string[] }[];
  digest: string;
};

/** What somebody agreed to. `reply` is what the server said, for the file. */
export type ConsentLookup = { accountExists: boolean; records: ConsentRecord[]; reply: unknown };

const { record } = fieldReaders(wrongReply);

export function parseConsentLookup(reply: unknown): ConsentLookup {
  const { accountExists, items } = record(reply);
  if (!Array.isArray(items)) throw wrongReply();
  return { accountExists: accountExists === true, records: items.map(parseConsent), reply };
}

function parseConsent(value: unknown): ConsentRecord {
  const consent = record(value);
  const { documents } = record(consent.document);
  if (!Array.isArray(documents)) throw wrongReply();
  const retainedUntil = consent.retained_until;
  return {
    id: textOf(consent.id),
    login: textOf(consent.login),
    publicKey: textOf(consent.public_key),
    acceptedAt: timeOf(consent.accepted_at),
    version: textOf(consent.version),
    region: textOf(consent.region),
    language: textOf(consent.language),
    dataConsent: consent.data_consent === true,
    ...(retainedUntil != null && { retainedUntil: timeOf(retainedUntil) }),
    documents: documents.map(record).map(({ id, title, paragraphs }) => ({
      id: textOf(id),
      title: textOf(title),
      paragraphs: Array.isArray(paragraphs) ? paragraphs.map(textOf) : [],
    })),
    digest: textOf(consent.digest),
  };
}

/** The server writes times as numbers or as ISO texts. */
function timeOf(value: unknown): number {
  const time = typeof value === 'number' ? value : Date.parse(textOf(value));
  if (Number.isNaN(time)) throw wrongReply();
  return time;
}

const textOf = (value: unknown): string => (value == null ? '' : String(value));
