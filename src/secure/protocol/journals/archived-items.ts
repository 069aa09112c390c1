/*
 * Reads and writes one owner's archive: an index of rows and, for an item's token, a source
 * descriptor, numbered parts and a manifest. Digests link them: the token is the digest of the
 * descriptor, the row holds the digest of the manifest, and the manifest holds the digest of its
 * parts. `verified` follows that chain from the row down, so a change to what is digested or
 * stored must keep every link in step. Changes to rows go through `changeRows`, which holds the
 * index within its limits.
 */
import { isIntegerWithin } from '@/basics/record-checks';
import { hasRoom } from '../records/record-list';
import {
  archiveLimits,
  demandArchive,
  type LegacyArchiveDescriptor,
  type LegacyArchiveIndex,
  type LegacyArchiveManifest,
  type LegacyArchivePart,
  type LegacyArchiveRow,
  legacyArchivePrefix,
  parseLegacyArchiveDescriptor,
  parseLegacyArchiveIndex,
  parseLegacyArchiveManifest,
  parseLegacyArchivePart,
} from './legacy-archive-records';
import { isSameRecord, type ProfileRecords, recordDigest, type StoredRecord } from './profile-records';

/** What the archive of old items stores of one open profile. */
export class ArchivedItems {
  constructor(
    readonly owner: string,
    readonly records: ProfileRecords,
  ) {}

  key(rest: string): string {
    return `${legacyArchivePrefix(this.owner)}:${rest}`;
  }

  async rows(): Promise<readonly LegacyArchiveRow[]> {
    return (await this.records.read(this.key('index'), readIndex)).rows;
  }

  async row(token: string): Promise<LegacyArchiveRow> {
    const row = (await this.rows()).find(listed => listed.token === token);
    demandArchive(row !== undefined);
    return row;
  }

  /** Fails when the archive has no room for what `update` makes of its rows. */
  async changeRows(update: (rows: readonly LegacyArchiveRow[]) => readonly LegacyArchiveRow[]): Promise<void> {
    await this.records.change(this.key('index'), readIndex, (index): LegacyArchiveIndex => {
      const rows = update(index.rows);
      // The same array back from `update` means no change. The limits are then not looked at, so
      // an archive that is already full still accepts a step that alters nothing.
      if (rows === index.rows) return index;
      if (hasRoom(rows, archiveLimits)) return { v: 3, rows };
      throw new Error('Архив переноса заполнен. Исходная очередь не подтверждена.');
    });
  }

  /** The row must be there. */
  changeRow(token: string, update: (row: LegacyArchiveRow) => LegacyArchiveRow): Promise<void> {
    return this.changeRows(rows => {
      const row = rows.find(listed => listed.token === token);
      demandArchive(row !== undefined);
      const next = update(row);
      // Compared by identity: `update` must give back the very row it got to say that nothing
      // changed. An equal copy counts as a change and makes a new array.
      return next === row ? rows : rows.map(listed => (listed === row ? next : listed));
    });
  }

  /** Stores a record that never changes: one that is there must say the same. Gives its stored length. */
  async keep(key: string, value: unknown, sealed = this.records.seal(value)): Promise<number> {
    const { held, length } = await this.records.keep(this.key(key), sealed);
    // `held` is what the store has after the call, which may come from an earlier one. Writing
    // equal content again therefore passes, and `length` is that of the record in the store.
    demandArchive(isSameRecord(held, value));
    return length;
  }

  /** Stores a small record that never changes, under its whole key in the ledger. */
  note(key: string, value: object): Promise<void> {
    // The key goes to the ledger as it is, without the archive's prefix. The callback answers
    // whether the record is there already, and fails when it says something else.
    return this.records.note(key, value, held => {
      demandArchive(held === undefined || isSameRecord(held, value));
      return held !== undefined;
    });
  }

  /**
   * Takes away the record alone. A row that lists it stays in the index until `changeRows` drops
   * it.
   */
  remove(key: string): Promise<void> {
    return this.records.remove(this.key(key));
  }

  async stored(key: string): Promise<StoredRecord> {
    const record = await this.records.get(this.key(key));
    demandArchive(record !== undefined);
    return record;
  }

  async descriptor(token: string): Promise<LegacyArchiveDescriptor> {
    const { held } = await this.stored(`source:${token}`);
    const descriptor = parseLegacyArchiveDescriptor(held, this.owner);
    // The digest is taken of the parsed descriptor, so one that was altered, or lies under another
    // item's token, fails here.
    demandArchive((await recordDigest(descriptor)) === token);
    return descriptor;
  }

  /** The descriptor of an item that has a part `index`. */
  async withPart(token: string, index: number): Promise<LegacyArchiveDescriptor> {
    const descriptor = await this.descriptor(token);
    // Parts count from 0: with 3 parts, 2 is the last index that passes, and 3 or -1 fails.
    demandArchive(isIntegerWithin(index, 0, descriptor.parts - 1));
    return descriptor;
  }

  async part(token: string, index: number): Promise<LegacyArchivePart | undefined> {
    const record = await this.records.get(this.key(`part:${token}:${index}`));
    // A part that isn't there gives undefined instead of failing, unlike `stored`, so a caller can
    // ask which parts are still to come.
    return record && parseLegacyArchivePart(record.held, this.owner, token, index);
  }

  async keepPart(part: LegacyArchivePart): Promise<LegacyArchivePart> {
    const { token, index } = part;
    // Parsed before it is stored, with the token and index that also make its key, so that `part`
    // can read it back by the same two.
    const sound = parseLegacyArchivePart(part, this.owner, token, index);
    await this.keep(`part:${token}:${index}`, sound);
    return sound;
  }

  /** What a manifest says of a part. */
  async pinnedPart(token: string, index: number): Promise<LegacyArchiveManifest['parts'][number]> {
    const { held, length: bytes } = await this.stored(`part:${token}:${index}`);
    // `bytes` is the length of the stored record, not of the content within. `verified` adds up
    // these lengths.
    return { index, digest: await recordDigest(parseLegacyArchivePart(held, this.owner, token, index)), bytes };
  }

  /** Reads all of an item back. Fails when anything is missing, or isn't what was written. */
  async verified(token: string): Promise<{ row: LegacyArchiveRow; manifest: LegacyArchiveManifest }> {
    const row = await this.row(token);
    const stored = await this.stored(`manifest:${token}`);
    const manifest = parseLegacyArchiveManifest(stored.held, this.owner);
    const source = await this.stored(`source:${token}`);
    demandArchive(
      (await recordDigest(manifest.descriptor)) === token &&
        (await recordDigest(manifest)) === row.digest &&
        isSameRecord(source.held, manifest.descriptor),
    );
    let bytes = stored.length + source.length;
    for (const part of manifest.parts) {
      // The digest and length are worked out anew from the stored part. Only once they equal the
      // manifest's is `part.bytes` fit to be added.
      demandArchive(isSameRecord(await this.pinnedPart(token, part.index), part));
      bytes += part.bytes;
    }
    // With a manifest of 300, a source of 200 and parts of 1000 and 500, the row must say 2000
    // bytes and 2 parts.
    demandArchive(row.bytes === bytes && row.parts === manifest.parts.length);
    return { row, manifest };
  }

  async verifiedReady(token: string): Promise<{ row: LegacyArchiveRow; manifest: LegacyArchiveManifest }> {
    const item = await this.verified(token);
    // Asked last, after the whole item was read back. `verified` alone also takes a row that isn't
    // ready.
    demandArchive(item.row.ready);
    return item;
  }
}

/**
 * No record yet is an empty archive, which lets the first `changeRows` start from nothing. A
 * record that is there must parse.
 */
function readIndex(held: unknown): LegacyArchiveIndex {
  return held === undefined ? { v: 3, rows: [] } : parseLegacyArchiveIndex(held);
}
