/*
 * Checks the content of one ledger and turns its rows into the list of blobs that must be stored
 * with it. The archive's name in the key picks the check. Where rows have a `ready` mark, one that
 * isn't ready refuses the whole ledger, since its blob may still be on its way. Ledgers that only
 * note a fact, such as receipts, cancellations and retirements, give an empty list. The small
 * helpers for failures and keys also serve the blob checks and the inspector.
 */
import { isExactRecord, isHex } from '@/basics/record-checks';
import { archiveFailure, secureArchiveKey } from '@/core/crypto/archive/archive-keys';
import { isCancelKey } from '../lifecycle/cancellations';
import { storyReviewRules } from '../lifecycle/recovery/story-review';
import { parseReceipt, parseStagedIndex } from '../lifecycle/staged/records';
import { nameOfStory, parsePublicationJournal, parseSecureStoryIndex } from '../lifecycle/stories/records';
import {
  parseSecureDeliveryFailureIndex,
  parseSecureDeliveryFailureReceipt,
  secureDeliveryFailureToken,
} from '../protocol/journals/delivery-failures';
import {
  type LegacyArchiveRow,
  parseLegacyArchiveIndex,
  parseLegacyPublishedTransfers,
} from '../protocol/journals/legacy-archive-records';
import { type LegacyRecoveryRow, parseLegacyRecoveryIndex } from '../protocol/journals/legacy-inbox-review';
import { parseSecureQuarantineJournal } from '../protocol/journals/quarantine';
import { parseRetirements } from '../protocol/profile/retirements';
import { parseSecureProtocolRecoveryIndex } from '../protocol/records/recovery-records';

/** A blob that must be stored beside a ledger. What is missing here isn't known of it. */
export type ExpectedArchiveBlob = {
  readonly key: string;
  /** The length of its sealed text. */
  readonly bytes?: number;
  /**
   * Taken from the canonical text of the opened content, not from the sealed text that `bytes`
   * measures.
   */
  readonly digest?: string;
  /** When the status in it ends. */
  readonly expires?: number;
  /**
   * The whole row goes along, because its bytes, parts and completeness can only be compared once
   * the payload and its parts are known.
   */
  readonly legacy?: LegacyRecoveryRow;
  /**
   * Given with the manifest only, not with the source, so that each row is compared once.
   */
  readonly recovered?: LegacyArchiveRow;
};

type Check = (value: unknown, place: { key: string; owner: string; rest: string }) => ExpectedArchiveBlob[];

/**
 * The `asserts` type lets the compiler rely on the condition after the call, for example that a
 * value isn't undefined.
 */
export function demandWhole(isSound: boolean): asserts isSound {
  if (!isSound) throw archiveFailure();
}

/** What `read` gives, of an archive whose own failure would tell people less than what became of their backup. */
export function whole<Value>(read: () => Value): Value {
  try {
    return read();
  } catch {
    throw archiveFailure();
  }
}

/** The name of an archive in the key of one of its records, and what follows the owner there. */
export function readArchiveKey(key: string, owner: string): { name: string; rest: string } {
  // From `roda.secure-staged.v3:OWNER:index` come the name `secure-staged` and the rest `index`. A
  // key that ends with the owner gives an empty rest. The owner must occur in the key, so the key
  // has to be checked before.
  const at = key.indexOf(owner);
  return { name: key.slice('roda.'.length, at - '.v3:'.length), rest: key.slice(at + owner.length + 1) };
}

/** Fails for a ledger that is damaged or still being written. Gives what must be stored beside it. */
export function inspectSecureArchiveLedger(key: string, value: unknown, owner: string): ExpectedArchiveBlob[] {
  demandWhole(secureArchiveKey(key, owner, 'ledger'));
  const { name, rest } = readArchiveKey(key, owner);
  return CHECKS[name]!(value, { key, owner, rest });
}

const CHECKS: { readonly [archive: string]: Check } = {
  'secure-protocol-recovery': (value, place) =>
    ready(parseSecureProtocolRecoveryIndex(value).rows).map(({ id, bytes, digest }) => {
      return { key: beside(place, `record:${id}`), bytes, digest };
    }),

  'secure-delivery-failures': (value, { owner, rest }) => {
    // A receipt is stored under a token worked out from its content, so a receipt under another's
    // name is refused. That index and receipts match is left to the inspector.
    if (rest === 'index') ready(parseSecureDeliveryFailureIndex(value).rows);
    else demandWhole(secureDeliveryFailureToken(parseSecureDeliveryFailureReceipt(value, owner)) === rest);
    return [];
  },

  'secure-staged': (value, place) => {
    if (place.rest !== 'index') {
      demandWhole(whole(() => parseReceipt(value)).token === lastName(place.key));
      return [];
    }
    return ready(whole(() => parseStagedIndex(value)).rows).map(({ token, bytes, digest }) => {
      return { key: beside(place, `payload:${token}`), bytes, digest };
    });
  },

  'security-events': (value, { owner }) =>
    parseSecureQuarantineJournal(value, archiveFailure().message).rows.map(({ id, bytes }) => {
      // These blobs lie in an archive with another name, so the key is written out in full instead
      // of being built with `beside`.
      return { key: `roda.secure-quarantine.v3:${owner}:${id}`, bytes };
    }),

  'legacy-inbox-review': (value, place) =>
    ready(parseLegacyRecoveryIndex(value).rows).map(legacy => {
      // No `bytes` here: the row counts the payload together with its parts, and the inspector
      // compares that sum.
      return { key: beside(place, `payload:${legacy.token}`), digest: legacy.digest, legacy };
    }),

  'legacy-recovered': (value, place) => {
    const { owner, rest } = place;
    if (rest === 'index') {
      // Each row promises two blobs. The token is itself the digest of the source, while the row's
      // `digest` is that of the manifest.
      return ready(parseLegacyArchiveIndex(value).rows).flatMap(recovered => [
        { key: beside(place, `source:${recovered.token}`), digest: recovered.token },
        { key: beside(place, `manifest:${recovered.token}`), digest: recovered.digest, recovered },
      ]);
    }
    if (rest === 'published') {
      // One publication in another phase is enough to refuse the ledger, because it isn't settled
      // yet.
      demandWhole(parseLegacyPublishedTransfers(value).rows.every(({ phase }) => phase === 'committed'));
    } else if (rest.startsWith('published-id:')) {
      demandWhole(isExactRecord(value, ['v', 'owner', 'id']) && value.v === 3 && value.owner === owner);
      demandWhole(isHex(value.id, 32) && value.id === lastName(rest));
    } else {
      // What is left is a cancel record. That its name fits the cancelled key is checked by the
      // inspector, which can hash.
      demandWhole(isExactRecord(value, ['v', 'owner', 'key', 'token']) && value.v === 3 && value.owner === owner);
      demandWhole(isCancelKey(value.key, owner) && isHex(value.token, 64));
    }
    return [];
  },

  'secure-retirements'(value) {
    whole(() => parseRetirements(value));
    return [];
  },

  'legacy-story-review': (value, place) =>
    ready(whole(() => storyReviewRules.parse(value)).rows).map(({ author, id, bytes }) => {
      return { key: beside(place, `${author}:${id}`), bytes };
    }),

  'secure-stories': (value, { key, owner, rest }) => {
    if (rest === 'received' || rest === 'drafts') {
      return ready(whole(() => parseSecureStoryIndex(value, rest)).rows).map(row => {
        // Received stories may have any author, but drafts must be the owner's own.
        demandWhole(rest === 'received' || row.author === owner);
        // The lane stays in the key: the ledger `received` has its blobs under `received:` and the
        // name of the story.
        return { key: `${key}:${nameOfStory(row)}`, bytes: row.bytes, expires: row.expires };
      });
    }
    if (rest === 'publication-counter') whole(() => parsePublicationJournal(value));
    else {
      demandWhole(isExactRecord(value, ['v', 'owner', 'room', 'id']) && value.v === 3 && value.owner === owner);
      // The room and id inside must be those in the key, or the note would speak for another
      // publication.
      demandWhole(rest === `publication:${value.room}:${value.id}`);
    }
    return [];
  },
};

/**
 * Gives the rows back unchanged so that calls can be chained. An empty list passes.
 */
function ready<Row extends { readonly ready: boolean }>(rows: readonly Row[]): readonly Row[] {
  demandWhole(rows.every(row => row.ready));
  return rows;
}

function beside({ key, rest }: { key: string; rest: string }, name: string): string {
  // Cuts `rest` off the end and puts `name` there: a key ending in `:index` becomes one ending in
  // `:payload:` and the token.
  return key.slice(0, key.length - rest.length) + name;
}

export function lastName(key: string): string {
  // Without a colon `lastIndexOf` gives -1, so the slice starts at 0 and the whole text comes
  // back.
  return key.slice(key.lastIndexOf(':') + 1);
}
