/*
 * Tracks which archived statuses were published and clears away their copies once they have ended.
 * Marking one adds a committed row to the list of published transfers, then a lasting note under
 * its id, which wasPublished looks up. Cleanup moves an ended row to retiring, removes the item
 * and its blobs, and drops the row last. Each step can be repeated, so a cleanup that was cut
 * short continues from the row that is left.
 */
import { isHex, isIntegerWithin, type UnknownRecord } from '@/basics/record-checks';
import type { RecordList } from '../records/record-list';
import { parseSecureStoryDraft } from '../records/stories';
import type { ArchivedItems } from './archived-items';
import {
  demandArchive,
  type LegacyArchiveManifest,
  type LegacyPublishedTransfer,
  MOST_PUBLISHED,
  parseLegacyPublishedTransfers,
} from './legacy-archive-records';
import { isSameRecord } from './profile-records';

/** The summary of an item that is a secure status on its way out. */
export const SECURE_STORY_DRAFT = 'secure-story-draft';

type Published = RecordList<LegacyPublishedTransfer>;

/**
 * Takes an outgoing status of the owner that is ready and not cancelled, and `expires` must be the
 * time its own draft states.
 */
export async function markPublished(items: ArchivedItems, token: string, expires: number): Promise<void> {
  const { row, manifest } = await items.verifiedReady(token);
  const { source, link, opened } = manifest.descriptor;
  demandArchive(!row.cancelled && isOwnDraft(items, manifest) && link.kind === 'outgoing');
  const { story } = parseSecureStoryDraft((opened as UnknownRecord).secureDraft, Number.POSITIVE_INFINITY).manifest;
  demandArchive(isIntegerWithin(expires, 0) && story.expiresAt === expires);
  const transfer = { token, id: source.id, expires, parts: row.parts, phase: 'committed' } as const;
  await changePublished(items, published => {
    const listed = published.find(other => other.token === token);
    if (!listed) return [...published, transfer];
    // A repeat may find the row retiring already, so the phase is levelled before comparing.
    // Returning the same array then writes nothing and leaves the phase as it is.
    demandArchive(isSameRecord({ ...listed, phase: transfer.phase }, transfer));
    return published;
  });
  // If the work stops before this, the row is still listed and cleanup writes the note.
  await notePublished(items, source.id);
}

export async function wasPublished(items: ArchivedItems, id: string): Promise<boolean> {
  demandArchive(isHex(id, 32));
  return items.records.read(publishedKey(items, id), held => {
    if (held === undefined) return false;
    // The note must match exactly; a damaged one is an error, not a "no".
    demandArchive(isSameRecord(held, { v: 3, owner: items.owner, id }));
    return true;
  });
}

/** Removes the copies of statuses that were published and have ended. That they were published stays known. */
export async function cleanupPublished(items: ArchivedItems, now: number): Promise<void> {
  const { rows } = await items.records.read(items.key('published'), readPublished);
  for (const { token, id, expires, parts, phase } of rows) {
    // A status has ended once `expires` is reached: with 1000 for both it is cleaned up. Cancelled
    // items are left alone. The archive's rows are read anew here, as earlier rounds change them.
    if (expires > now || (await items.rows()).some(row => row.token === token && row.cancelled)) continue;
    // Comes before any removal, because afterwards the note alone tells that the status was
    // published.
    await notePublished(items, id);
    // The item can be verified only while it is whole. The retiring phase records that this was
    // done, so a later run skips it when the manifest may already be gone.
    if (phase === 'committed') {
      const { manifest } = await items.verified(token);
      demandArchive(isOwnDraft(items, manifest) && manifest.descriptor.source.id === id);
      await changePublished(items, published =>
        published.map(other => (other.token === token ? { ...other, phase: 'retiring' } : other)),
      );
    }
    // First: a listed item is always whole.
    await items.changeRows(listed =>
      listed.some(row => row.token === token) ? listed.filter(row => row.token !== token) : listed,
    );
    // The count comes from the published row, which outlasts the manifest.
    for (let index = 0; index < parts; index++) await items.remove(`part:${token}:${index}`);
    await items.remove(`manifest:${token}`);
    await items.remove(`source:${token}`);
    // Last, since this row is what leads an interrupted cleanup back to the remaining blobs.
    await changePublished(items, published => published.filter(other => other.token !== token));
  }
}

function isOwnDraft({ owner }: ArchivedItems, { descriptor }: LegacyArchiveManifest): boolean {
  const { source, summary } = descriptor;
  return source.kind === 'story' && source.author === owner && summary.type === SECURE_STORY_DRAFT;
}

function publishedKey(items: ArchivedItems, id: string): string {
  return items.key(`published-id:${id}`);
}

function notePublished(items: ArchivedItems, id: string): Promise<void> {
  return items.note(publishedKey(items, id), { v: 3, owner: items.owner, id });
}

function readPublished(held: unknown): Published {
  return held === undefined ? { v: 3, rows: [] } : parseLegacyPublishedTransfers(held);
}

async function changePublished(
  items: ArchivedItems,
  update: (rows: Published['rows']) => Published['rows'],
): Promise<void> {
  await items.records.change(items.key('published'), readPublished, (published): Published => {
    const rows = update(published.rows);
    // Passing the old object back tells the ledger change that nothing needs sealing or writing,
    // so updates must return the same array when they alter nothing.
    if (rows === published.rows) return published;
    if (rows.length > MOST_PUBLISHED) throw new Error('Журнал завершения историй заполнен. Черновик сохранён.');
    return { v: 3, rows };
  });
}
