import { isHex } from '@/basics/record-checks';

/** Small records in the key-value store, or larger ones in the blob store. */
export type ArchiveKeyKind = 'ledger' | 'blob';

/** Of an archive of secure messaging: what its keys begin with, and what may follow the owner in them. */
type Family = { prefix: string; ledger: RegExp; blob: RegExp };

const HEX_32 = '[0-9a-f]{32}';
const HEX_64 = '[0-9a-f]{64}';
const LONGEST_KEY = 512;

const protocolRecovery = family('secure-protocol-recovery', [':index'], [`:record:${HEX_32}:${HEX_32}`]);
const deliveryFailures = family('secure-delivery-failures', [':index', `:${HEX_64}:${HEX_32}:${HEX_32}`], []);
const staged = family('secure-staged', [':index', `:receipt:${HEX_64}`], [`:payload:${HEX_64}`]);
const stories = family(
  'secure-stories',
  [':received', ':drafts', ':publication-counter', `:publication:${HEX_64}:${HEX_32}`],
  [`:received:${HEX_64}:${HEX_32}`, `:drafts:${HEX_64}:${HEX_32}`],
);
const storyReview = family('legacy-story-review', [':index'], [`:${HEX_64}:${HEX_32}`]);
const inboxReview = family('legacy-inbox-review', [':index'], [`:payload:${HEX_64}`, `:part:${HEX_64}:[1-9]?[0-9]`]);
const legacyRecovered = family(
  'legacy-recovered',
  [':index', ':published', `:published-id:${HEX_32}`, `:cancel:${HEX_64}`],
  [`:source:${HEX_64}`, `:manifest:${HEX_64}`, `:part:${HEX_64}:[1-7]?[0-9]`],
);
const securityEvents = family('security-events', [''], []);
const quarantine = family('secure-quarantine', [], [`:${HEX_32}`]);
const mediaDrafts = family('secure-media-draft', [], [`:${HEX_64}:${HEX_32}`]);
const retirements = family('secure-retirements', [''], []);

const FAMILIES = [
  protocolRecovery,
  deliveryFailures,
  staged,
  stories,
  storyReview,
  inboxReview,
  legacyRecovered,
  securityEvents,
  quarantine,
  mediaDrafts,
  retirements,
];

// Clean-up and backups go through the blobs in this order.
const BLOB_FAMILIES = [
  protocolRecovery,
  staged,
  stories,
  storyReview,
  inboxReview,
  legacyRecovered,
  quarantine,
  mediaDrafts,
];

function family(name: string, ledger: string[], blob: string[]): Family {
  // Without any form the pattern is `(?!)`, which matches nothing; `^(?:)$` would match the empty rest.
  const whole = (forms: string[]) => (forms.length ? new RegExp(`^(?:${forms.join('|')})$`) : /(?!)/);
  return { prefix: `roda.${name}.v3:`, ledger: whole(ledger), blob: whole(blob) };
}

/** The failure of everything that copies whole archives: better no copy than one with a gap. */
export function archiveFailure(): Error {
  return new Error('Защищённый архив повреждён или ещё сохраняется. Полная копия не создана, ничего не пропущено.');
}

/** True when `key` is a key of that kind in one of the archives of `owner`. No key is of both kinds. */
export function secureArchiveKey(key: string, owner: string, kind: ArchiveKeyKind): boolean {
  if (!isHex(owner, 64) || typeof key !== 'string' || key.length > LONGEST_KEY) return false;
  return FAMILIES.some(
    ({ prefix, [kind]: rest }) => key.startsWith(prefix + owner) && rest.test(key.slice(prefix.length + owner.length)),
  );
}

/** True for everything that looks like an archive's key, of any owner and however it goes on. */
export function secureArchiveFamilyKey(key: string): boolean {
  return FAMILIES.some(({ prefix }) => key.startsWith(prefix));
}

/** What the keys of all archive blobs of `owner` begin with. */
export function secureArchiveBlobPrefixes(owner: string): string[] {
  return BLOB_FAMILIES.map(({ prefix }) => `${prefix}${owner}:`);
}

/** The blob keys among `keys`, each once. One key that belongs to no archive of `owner` fails the whole list. */
export function selectSecureArchiveBlobKeys(keys: readonly string[], owner: string): string[] {
  const blobs = new Set<string>();
  for (const key of keys) {
    if (secureArchiveKey(key, owner, 'blob')) blobs.add(key);
    else if (!secureArchiveKey(key, owner, 'ledger')) throw archiveFailure();
  }
  return [...blobs];
}
