/*
 * Opens the sealed records of a backup and holds what the ledgers promise against what the blobs
 * turn out to be. Ledgers are turned into expected blobs by key, and each blob is reduced to a
 * length and a digest, with its content kept only where it is needed again. What a single record
 * can prove is checked as it arrives; what takes several records waits for the end. There the
 * check runs both ways, from promise to blob and from blob back to promise. The first mismatch
 * throws.
 */
import { encodeUtf8, hex } from '@/core/crypto/codecs';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal } from '@/core/crypto/local-sealing';
import {
  parseSecureDeliveryFailureIndex,
  type SecureDeliveryFailureIndex,
} from '../protocol/journals/delivery-failures';
import {
  type LegacyArchiveManifest,
  type LegacyPublishedTransfer,
  legacyArchivePrefix,
  parseLegacyArchiveManifest,
  parseLegacyPublishedTransfers,
} from '../protocol/journals/legacy-archive-records';
import { legacyRecoveryPrefix, parseLegacyRecoveryBody } from '../protocol/journals/legacy-inbox-review';
import { SECURE_STORY_DRAFT } from '../protocol/journals/published-stories';
import { secureCanonical } from '../protocol/records/canonical-json';
import { secureProtocolRecoveryPrefix } from '../protocol/records/recovery-records';
import { strictSecureWire } from '../protocol/records/wire';
import { inspectSecureArchiveBlob } from './blob-checks';
import {
  demandWhole,
  type ExpectedArchiveBlob,
  inspectSecureArchiveLedger,
  lastName,
  readArchiveKey,
} from './ledger-checks';

/** `bytes` is the length of the sealed text. What needn't be looked at again has no value. */
type SeenBlob = { readonly bytes: number; readonly digest: string; readonly value?: unknown };

/**
 * `key` is the link key of what was being sent, and `token` names the manifest that holds it.
 */
type CancelRecord = { readonly key: string; readonly token: string };

/** Of these blobs `finish` reads the content once more. All others may be large, and are let go. */
const READ_AGAIN = /:(?:manifest|payload|received|drafts):/;

/**
 * Proves that the archives of secure chats in one backup are whole: `ledger` for each of their ledgers, then `blob` for each
 * blob, then `finish`. It begins anew with each backup.
 */
export class SecureArchiveBackupInspector {
  /**
   * By the key of the blob: what the ledgers say must be stored.
   */
  readonly #expected = new Map<string, ExpectedArchiveBlob>();
  readonly #blobs = new Map<string, SeenBlob>();
  /**
   * By the token of a failure: the length of its sealed receipt, which the row in the index must
   * state as `bytes`.
   */
  readonly #failureReceipts = new Map<string, number>();
  /**
   * By the whole key of the ledger, since a manifest looks up its note by the key it works out for
   * it.
   */
  readonly #cancellations = new Map<string, CancelRecord>();
  /** By the token of a manifest: the name of the note that what it holds isn't sent any more. */
  readonly #cancellationHashes = new Map<string, string>();
  /**
   * Stories with a marker record of their own. A publication whose id isn't among them is refused.
   */
  readonly #publishedIds = new Set<string>();
  #failures: SecureDeliveryFailureIndex['rows'] = [];
  #publications: readonly LegacyPublishedTransfer[] = [];

  constructor(
    private readonly identity: Identity,
    private readonly digest: (bytes: Uint8Array) => Promise<Uint8Array>,
  ) {}

  /**
   * Checks one ledger and keeps what `finish` needs of it. The shape is checked first, and the
   * later steps rely on that.
   */
  ledger(key: string, sealed: string): void {
    const owner = this.identity.publicKey;
    const value = decryptLocal(sealed, this.identity);
    for (const blob of inspectSecureArchiveLedger(key, value, owner)) {
      // A blob promised twice is refused; otherwise the later promise would replace the earlier
      // one, which would then go unchecked.
      demandWhole(!this.#expected.has(blob.key));
      this.#expected.set(blob.key, blob);
    }
    const { name, rest } = readArchiveKey(key, owner);
    if (name === 'secure-delivery-failures') {
      if (rest === 'index') this.#failures = parseSecureDeliveryFailureIndex(value).rows;
      else this.#failureReceipts.set(rest, sealed.length);
    }
    if (name !== 'legacy-recovered') return;
    if (rest === 'published') this.#publications = parseLegacyPublishedTransfers(value).rows;
    if (rest.startsWith('published-id:')) this.#publishedIds.add(lastName(rest));
    // The cast holds because the ledger check has already demanded exactly `v`, `owner`, `key` and
    // `token` here.
    if (rest.startsWith('cancel:')) this.#cancellations.set(key, value as CancelRecord);
  }

  /**
   * Checks one blob against its own key and notes its length and digest. Whether a ledger promised
   * it is only asked in `finish`.
   */
  async blob(key: string, sealed: string): Promise<void> {
    const owner = this.identity.publicKey;
    const value = decryptLocal(sealed, this.identity);
    inspectSecureArchiveBlob(key, value, owner);
    if (key.startsWith(secureProtocolRecoveryPrefix(owner))) {
      // The receipt's digest is that of the old wire alone, not of the whole record, so it needs a
      // hash of its own.
      const { wire, receipt } = value as { wire: { wire: string }; receipt: { oldWireDigest: string } };
      demandWhole((await this.#hex(strictSecureWire(wire.wire))) === receipt.oldWireDigest);
    }
    // The digest is taken from the canonical text of the opened value, but `bytes` from the sealed
    // text, because the ledgers count them that way.
    const digest = await this.#hex(encodeUtf8(secureCanonical(value)));
    // When the pattern doesn't match, `false` is spread, which adds no field, and the content
    // isn't held.
    this.#blobs.set(key, { bytes: sealed.length, digest, ...(READ_AGAIN.test(key) && { value }) });
    if (!key.startsWith(`${legacyArchivePrefix(owner)}:manifest:`)) return;
    const { descriptor } = value as LegacyArchiveManifest;
    // Its source has the same token, and so says the same.
    demandWhole((await this.#hex(encodeUtf8(secureCanonical(descriptor)))) === lastName(key));
    const { link } = descriptor;
    // Worked out here because hashing is asynchronous and `finish` is not.
    if (link.kind === 'outgoing') {
      this.#cancellationHashes.set(lastName(key), await this.#hex(encodeUtf8(link.key)));
    }
  }

  /** Fails unless all that was promised has come, and nothing else. */
  finish(): void {
    // The loop below starts from the rows and would not notice a receipt that no row lists; the
    // equal count catches it.
    demandWhole(this.#failures.length === this.#failureReceipts.size);
    for (const { token, bytes } of this.#failures) demandWhole(this.#failureReceipts.get(token) === bytes);
    for (const expected of this.#expected.values()) this.#checkPromised(expected);
    // Begins with the blobs the ledgers name. Parts aren't among them: they are added as their
    // manifest or payload names them, so this must be complete before the leftovers are looked
    // for.
    const claimed = new Set(this.#expected.keys());
    for (const [key, { value }] of this.#blobs) {
      if (key.startsWith(this.#archived('manifest:'))) this.#checkManifest(key, value, claimed);
      if (key.startsWith(this.#reviewed('payload:'))) this.#checkReviewed(key, value, claimed);
    }
    const { publicKey: owner } = this.identity;
    const listed = [`${secureProtocolRecoveryPrefix(owner)}:`, this.#archived(''), this.#reviewed('')];
    // In these three archives a blob that nothing claimed is refused, such as a part whose
    // manifest doesn't mention it.
    for (const key of this.#blobs.keys()) demandWhole(claimed.has(key) || !listed.some(start => key.startsWith(start)));
    for (const [key, cancelled] of this.#cancellations) this.#checkCancelled(key, cancelled);
    for (const transfer of this.#publications) this.#checkPublished(transfer);
  }

  async #hex(bytes: Uint8Array): Promise<string> {
    return hex(await this.digest(bytes));
  }

  /**
   * Keys in the two legacy archives of this owner. An empty `rest` gives the bare prefix, as
   * `finish` uses it.
   */
  #archived = (rest: string) => `${legacyArchivePrefix(this.identity.publicKey)}:${rest}`;
  #reviewed = (rest: string) => `${legacyRecoveryPrefix(this.identity.publicKey)}:${rest}`;

  /**
   * Fails for a blob that never came, so callers needn't test for undefined.
   */
  #blob(key: string): SeenBlob {
    const blob = this.#blobs.get(key);
    demandWhole(blob !== undefined);
    return blob;
  }

  #checkPromised({ key, bytes, digest, expires }: ExpectedArchiveBlob): void {
    const blob = this.#blob(key);
    // What the ledger doesn't state is replaced by the blob's own value and so matches itself. A
    // quarantine row, for instance, gives only `bytes`, and its digest isn't compared.
    demandWhole((bytes ?? blob.bytes) === blob.bytes && (digest ?? blob.digest) === blob.digest);
    if (expires === undefined) return;
    // Only story ledgers give `expires`, and the pattern above keeps the content of their blobs
    // for this.
    const { manifest } = blob.value as { manifest: { story: { expiresAt: number } } };
    demandWhole(manifest.story.expiresAt === expires);
  }

  /**
   * Ties a manifest to its row, its source and its parts, which all share one token.
   */
  #checkManifest(key: string, value: unknown, claimed: Set<string>): void {
    const token = lastName(key);
    const { parts } = parseLegacyArchiveManifest(value, this.identity.publicKey);
    const row = this.#expected.get(key)?.recovered;
    const source = this.#blob(this.#archived(`source:${token}`));
    // A manifest without a row fails here too, as undefined never equals a length.
    demandWhole(row?.parts === parts.length && source.digest === token);
    let bytes = this.#blob(key).bytes + source.bytes;
    for (const part of parts) {
      const partKey = this.#archived(`part:${token}:${part.index}`);
      const held = this.#blob(partKey);
      demandWhole(held.digest === part.digest && held.bytes === part.bytes);
      claimed.add(partKey);
      bytes += held.bytes;
    }
    // The row counts everything stored under the token. With a manifest of 100, a source of 80 and
    // two parts of 50 it must say 280.
    demandWhole(row.bytes === bytes);
    const cancelKey = this.#archived(`cancel:${this.#cancellationHashes.get(token)}`);
    // A row marked as cancelled needs its note. The other direction, from note to row, is checked
    // in `#checkCancelled`.
    demandWhole(!row.cancelled || this.#cancellations.has(cancelKey));
  }

  /**
   * Like `#checkManifest`, but there is no source blob: the row's bytes are those of the payload
   * and its parts.
   */
  #checkReviewed(key: string, value: unknown, claimed: Set<string>): void {
    const { parts, complete, partDigests } = parseLegacyRecoveryBody(value, this.identity.publicKey);
    const row = this.#expected.get(key)?.legacy;
    let { bytes } = this.#blob(key);
    for (const { index, digest } of partDigests) {
      const partKey = this.#reviewed(`part:${lastName(key)}:${index}`);
      const held = this.#blob(partKey);
      demandWhole(held.digest === digest);
      claimed.add(partKey);
      bytes += held.bytes;
    }
    demandWhole(row?.bytes === bytes && row.parts === parts && row.complete === complete);
  }

  /**
   * A cancel record must point to a manifest that is there, whose row is marked as cancelled, and
   * its own name must be the hash of the key it cancels.
   */
  #checkCancelled(key: string, { key: cancelled, token }: CancelRecord): void {
    const manifestKey = this.#archived(`manifest:${token}`);
    const { link } = (this.#blob(manifestKey).value as LegacyArchiveManifest).descriptor;
    demandWhole(this.#expected.get(manifestKey)?.recovered?.cancelled === true);
    demandWhole(link.kind === 'outgoing' && link.key === cancelled);
    demandWhole(key === this.#archived(`cancel:${this.#cancellationHashes.get(token)}`));
  }

  /**
   * A published transfer must be a story of this owner, stored as a draft under the token, with
   * the same id, number of parts and end.
   */
  #checkPublished({ token, id, parts, expires }: LegacyPublishedTransfer): void {
    const { descriptor } = this.#blob(this.#archived(`manifest:${token}`)).value as LegacyArchiveManifest;
    const { source, summary, opened } = descriptor;
    demandWhole(source.kind === 'story' && source.author === this.identity.publicKey && source.id === id);
    demandWhole(summary.type === SECURE_STORY_DRAFT && descriptor.parts === parts && this.#publishedIds.has(id));
    // `opened` has no certain shape, so a missing step gives undefined, which doesn't equal the
    // stated end.
    const { secureDraft } = opened as { secureDraft?: { manifest?: { story?: { expiresAt?: number } } } };
    demandWhole(secureDraft?.manifest?.story?.expiresAt === expires);
  }
}
