/*
 * Checks which key texts count as archive keys, of which kind and for which owner, and how blob
 * keys are picked out of a mixed list. One table drives the checks of single keys: each row gives
 * a family name, what follows the owner, and the expected kind or `undefined`.
 */
import { expect, test } from 'vitest';
import {
  secureArchiveBlobPrefixes,
  secureArchiveFamilyKey,
  secureArchiveKey,
  selectSecureArchiveBlobKeys,
} from './archive-keys';

/**
 * 64 hex digits, as an owner must have. `h64` has the same length but other digits, so it can also
 * serve as a different owner.
 */
const owner = 'a1'.repeat(32);
const h64 = 'b2'.repeat(32);
const h32 = 'c3'.repeat(16);

// Rows with `undefined` sit just past the edge of a pattern: part 79 is taken and 80 isn't, `05`
// fails for its leading zero, and a line break at the end fails because `$` without the `m` flag
// matches only at the very end.
test.each([
  ['secure-protocol-recovery', ':index', 'ledger'],
  ['secure-protocol-recovery', `:record:${h32}:${h32}`, 'blob'],
  ['secure-delivery-failures', `:${h64}:${h32}:${h32}`, 'ledger'],
  ['secure-staged', `:receipt:${h64}`, 'ledger'],
  ['secure-staged', `:payload:${h64}`, 'blob'],
  ['secure-stories', ':received', 'ledger'],
  ['secure-stories', `:received:${h64}:${h32}`, 'blob'],
  ['secure-stories', `:publication:${h64}:${h32}`, 'ledger'],
  ['legacy-story-review', `:${h64}:${h32}`, 'blob'],
  ['legacy-inbox-review', `:part:${h64}:99`, 'blob'],
  ['legacy-inbox-review', `:part:${h64}:100`, undefined],
  ['legacy-recovered', `:part:${h64}:0`, 'blob'],
  ['legacy-recovered', `:part:${h64}:79`, 'blob'],
  ['legacy-recovered', `:part:${h64}:80`, undefined],
  ['legacy-recovered', `:part:${h64}:05`, undefined],
  ['legacy-recovered', `:published-id:${h32}`, 'ledger'],
  ['security-events', '', 'ledger'],
  ['security-events', ':index', undefined],
  ['secure-quarantine', `:${h32}`, 'blob'],
  ['secure-quarantine', `:${h32.toUpperCase()}`, undefined],
  ['secure-quarantine', `:${h32}\n`, undefined],
  ['secure-quarantine', '', undefined],
  ['secure-media-draft', `:${h64}:${h32}`, 'blob'],
  ['secure-retirements', '', 'ledger'],
])('%s%s is of the kind %s', (name, rest, kind) => {
  const key = `roda.${name}.v3:${owner}${rest}`;
  expect(secureArchiveKey(key, owner, 'ledger')).toBe(kind === 'ledger');
  expect(secureArchiveKey(key, owner, 'blob')).toBe(kind === 'blob');
  expect(secureArchiveKey(key, h64, 'blob') || secureArchiveKey(key, h64, 'ledger')).toBe(false);
  // Holds for the malformed rows too, as only the prefix is compared.
  expect(secureArchiveFamilyKey(key)).toBe(true);
});

test('blobs are picked from a list that holds archive keys only', () => {
  const blob = `roda.secure-quarantine.v3:${owner}:${h32}`;
  const ledger = `roda.secure-staged.v3:${owner}:index`;
  // The repeated blob comes out once, and the ledger key is left out without failing the list.
  expect(selectSecureArchiveBlobKeys([blob, ledger, blob], owner)).toEqual([blob]);
  expect(() => selectSecureArchiveBlobKeys([blob, 'roda.contacts.v1'], owner)).toThrow('Защищённый архив повреждён');
  expect(secureArchiveFamilyKey('roda.contacts.v1')).toBe(false);
  // Eight of the eleven families have a blob form; delivery failures, security events and
  // retirements have only ledger keys.
  expect(secureArchiveBlobPrefixes(owner)).toHaveLength(8);
  expect(secureArchiveBlobPrefixes(owner)).toContain(`roda.secure-quarantine.v3:${owner}:`);
});
