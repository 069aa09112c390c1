import { decodeBase64, encodeMediaBase64, hex, unhex } from '@/core/crypto/codecs';
import { cancelRecordKey, isCancelKey, isCancelRecord } from '../../lifecycle/cancellations';
import { ArchivedItems } from './archived-items';
import {
  archiveFailure,
  demandArchive,
  hasBase64Parts,
  type LegacyArchiveDescriptor,
  type LegacyArchiveManifest,
  type LegacyArchivePart,
  type LegacyArchiveRow,
  type LegacyArchiveSource,
  parseLegacyArchiveDescriptor,
  parseLegacyArchiveManifest,
} from './legacy-archive-records';
import { ProfileRecords, type RecordSources, recordDigest } from './profile-records';
import { cleanupPublished, markPublished, wasPublished } from './published-stories';

/** A sealed part in the encoding that its source uses. */
export type ArchivedPart = Pick<LegacyArchivePart, 'nonce' | 'ciphertext'>;

/**
 * What exists only on the old ways moves in here: `prepare`, `putPart` for each part, `finish`. Then its source may go, with
 * `acknowledge` or `cancel`, which read all of the copy back first. Whatever breaks off goes on when it is called again.
 */
export type LegacyRecoveryArchive = {
  /** Gives the item's token. */
  prepare(owner: string, descriptor: LegacyArchiveDescriptor): Promise<string>;
  descriptor(owner: string, token: string): Promise<LegacyArchiveDescriptor>;
  putPart(owner: string, token: string, index: number, part: ArchivedPart): Promise<LegacyArchivePart>;
  /** Nothing for a part that isn't there yet. */
  part(owner: string, token: string, index: number): Promise<ArchivedPart | undefined>;
  /** `contentDigest` is that of the whole file. */
  finish(owner: string, token: string, contentDigest?: string): Promise<LegacyArchiveManifest>;
  /** Drops an item that can't be finished, or is no longer to be sent. Any other that is ready stays. */
  discard(owner: string, descriptor: LegacyArchiveDescriptor): Promise<void>;
  verify(owner: string, token: string): Promise<LegacyArchiveManifest>;
  /** Calls `acknowledge` once for an item that was received. */
  acknowledge(
    owner: string,
    token: string,
    acknowledge: (source: LegacyArchiveSource) => Promise<unknown>,
  ): Promise<LegacyArchiveManifest>;
  /** Calls `cancelSend` once for an own item, which is then never sent in the old way. */
  cancel(owner: string, token: string, cancelSend: () => Promise<unknown>): Promise<LegacyArchiveManifest>;
  /** Whether what waits under `key` was cancelled. */
  cancelled(owner: string, key: string): Promise<boolean>;
  /** The first item with a fitting descriptor, read back whole; nothing when none is ready. */
  find(
    owner: string,
    isWanted: (descriptor: LegacyArchiveDescriptor) => boolean,
  ): Promise<{ readonly row: LegacyArchiveRow; readonly manifest: LegacyArchiveManifest } | undefined>;
  /** Rows that aren't ready have no manifest. */
  list(owner: string): Promise<(LegacyArchiveRow & { readonly manifest?: LegacyArchiveManifest })[]>;
  /** The copy of a secure status goes once it has ended. */
  markPublished(owner: string, token: string, expires: number): Promise<void>;
  wasPublished(owner: string, id: string): Promise<boolean>;
  cleanupPublished(owner: string, now: number): Promise<void>;
};

// What the archive sets aside for an item before it knows its size.
const ROOM_FOR_PART = 1_600_000;
const ROOM_FOR_MANIFEST = 32_768;

export function createLegacyRecoveryArchive(sources: RecordSources): LegacyRecoveryArchive {
  async function open(owner: string): Promise<ArchivedItems> {
    return new ArchivedItems(owner, await ProfileRecords.open(owner, sources, { profile: archiveFailure().message }));
  }

  return {
    async prepare(owner, descriptor) {
      const items = await open(owner);
      const item = parseLegacyArchiveDescriptor(descriptor, owner);
      const token = await recordDigest(item);
      const sealed = items.records.seal(item);
      const { parts } = item;
      const bytes = 2 * sealed.length + ROOM_FOR_PART * parts + ROOM_FOR_MANIFEST;
      const flags = { ready: false, acknowledged: false, cancelled: false };
      await items.changeRows(rows => {
        const listed = rows.find(row => row.token === token);
        return listed ? rows : [...rows, { token, digest: token, bytes, parts, ...flags }];
      });
      await items.keep(`source:${token}`, item, sealed);
      return token;
    },

    async descriptor(owner, token) {
      return (await open(owner)).descriptor(token);
    },

    async putPart(owner, token, index, { nonce, ciphertext }) {
      const items = await open(owner);
      const isBase64 = hasBase64Parts(await items.withPart(token, index));
      const text = isBase64 ? ciphertext : encodeMediaBase64(unhex(ciphertext));
      return items.keepPart({ v: 3, owner, token, index, nonce, ciphertext: text });
    },

    async part(owner, token, index) {
      const items = await open(owner);
      const isBase64 = hasBase64Parts(await items.withPart(token, index));
      const part = await items.part(token, index);
      if (!part) return undefined;
      const { nonce, ciphertext } = part;
      return { nonce, ciphertext: isBase64 ? ciphertext : hex(decodeBase64(ciphertext)) };
    },

    async finish(owner, token, contentDigest) {
      const items = await open(owner);
      const descriptor = await items.descriptor(token);
      const parts: LegacyArchiveManifest['parts'][number][] = [];
      for (let index = 0; index < descriptor.parts; index++) parts.push(await items.pinnedPart(token, index));
      const manifest = parseLegacyArchiveManifest(
        { v: 3, descriptor, parts, ...(contentDigest !== undefined && { contentDigest }) },
        owner,
      );
      const digest = await recordDigest(manifest);
      const source = await items.stored(`source:${token}`);
      const length = await items.keep(`manifest:${token}`, manifest);
      const bytes = parts.reduce((sum, part) => sum + part.bytes, source.length + length);
      await items.changeRow(token, row => (row.ready ? row : { ...row, digest, bytes }));
      await items.verified(token);
      await items.changeRow(token, row => (row.ready ? row : { ...row, ready: true }));
      return manifest;
    },

    async discard(owner, descriptor) {
      const items = await open(owner);
      const token = await recordDigest(parseLegacyArchiveDescriptor(descriptor, owner));
      const row = (await items.rows()).find(listed => listed.token === token);
      if (!row || (row.ready && !row.cancelled)) return;
      // First: a ready item is always whole.
      await items.changeRow(token, listed => (listed.ready ? { ...listed, ready: false, cancelled: false } : listed));
      for (let index = 0; index < row.parts; index++) await items.remove(`part:${token}:${index}`);
      await items.remove(`manifest:${token}`);
      await items.remove(`source:${token}`);
      await items.changeRows(rows => rows.filter(listed => listed.token !== token || listed.ready));
    },

    async verify(owner, token) {
      return (await (await open(owner)).verifiedReady(token)).manifest;
    },

    async acknowledge(owner, token, acknowledge) {
      const items = await open(owner);
      const { row, manifest } = await items.verifiedReady(token);
      const { link, source } = manifest.descriptor;
      if (link.kind === 'outgoing' || row.acknowledged) return manifest;
      await acknowledge(source);
      await items.changeRow(token, listed => ({ ...listed, acknowledged: true }));
      return manifest;
    },

    async cancel(owner, token, cancelSend) {
      const items = await open(owner);
      const { row, manifest } = await items.verifiedReady(token);
      const { link } = manifest.descriptor;
      demandArchive(link.kind === 'outgoing');
      if (row.cancelled) return manifest;
      await cancelSend();
      await items.note(await cancelRecordKey(owner, link.key), { v: 3, owner, key: link.key, token });
      await items.changeRow(token, listed => ({ ...listed, cancelled: true }));
      return manifest;
    },

    async cancelled(owner, key) {
      demandArchive(isCancelKey(key, owner));
      const items = await open(owner);
      return items.records.read(await cancelRecordKey(owner, key), held => {
        demandArchive(held === undefined || isCancelRecord(held, owner, key));
        return held !== undefined;
      });
    },

    async find(owner, isWanted) {
      const items = await open(owner);
      for (const { token, ready } of await items.rows()) {
        if (ready && isWanted(await items.descriptor(token))) return items.verified(token);
      }
      return undefined;
    },

    async list(owner) {
      const items = await open(owner);
      const listed = [];
      for (const row of await items.rows()) {
        listed.push(row.ready ? { ...row, manifest: (await items.verified(row.token)).manifest } : row);
      }
      return listed;
    },

    markPublished: async (owner, token, expires) => markPublished(await open(owner), token, expires),
    wasPublished: async (owner, id) => wasPublished(await open(owner), id),
    cleanupPublished: async (owner, now) => cleanupPublished(await open(owner), now),
  };
}
