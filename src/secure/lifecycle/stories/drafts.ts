/*
 * Keeps own statuses while they are being published, in two places: the draft itself in the
 * `drafts` lane, and its sealed parts with a copy of the draft in a transfer of the recovery
 * archive. A publication saves the draft, then its parts, which gives a token, and marks that
 * token as published; a cancellation goes by the same token. The lane is opened anew for each call
 * that needs it, while the transfers are shared by the methods of one archive.
 */
import { digestFile } from '@/core/crypto/codecs';
import { decryptStoryPart, type SealedStoryPart } from '@/core/crypto/story-packets';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { createLegacyRecoveryArchive } from '@/secure/protocol/journals/legacy-archive';
import type { LegacyArchiveDescriptor, LegacyArchiveManifest } from '@/secure/protocol/journals/legacy-archive-records';
import { isSameRecord, ProfileRecords, type RecordSources } from '@/secure/protocol/journals/profile-records';
import { SECURE_STORY_DRAFT } from '@/secure/protocol/journals/published-stories';
import { demandStory, parseSecureStoryDraft, type SecureStoryDraft } from '@/secure/protocol/records/stories';
import { STORIES_CHANGED, StoryLane } from './lanes';
import { storiesKey } from './records';

/** A draft with its sealed file. */
export type SecureStoryTransfer = {
  readonly token: string;
  readonly draft: SecureStoryDraft;
  readonly parts: readonly SealedStoryPart[];
  readonly cancelled: boolean;
};

/**
 * Own secure statuses from the moment when their keys are drawn until they are published or cancelled, so that a publication
 * that broke off goes on with the very same bytes.
 */
export type SecureStoryDrafts = {
  draft(owner: string, id: string): Promise<SecureStoryDraft | undefined>;
  /** Fails when the status is kept with other viewers or another file. */
  saveDraft(owner: string, draft: SecureStoryDraft): Promise<SecureStoryDraft>;
  drafts(owner: string): Promise<SecureStoryDraft[]>;
  /** Gives the token of the transfer. */
  saveDraftParts(owner: string, draft: SecureStoryDraft, parts: readonly SealedStoryPart[]): Promise<string>;
  draftParts(owner: string, id: string): Promise<SecureStoryTransfer | undefined>;
  markDraftPublished(owner: string, token: string, expires: number): Promise<void>;
  /** Drops what was published and has ended. */
  cleanupDraftTransfers(owner: string): Promise<void>;
  draftTransferCancelled(owner: string, id: string): Promise<boolean>;
  /** `action` takes the status back from the server. */
  cancelDraftTransfer(owner: string, token: string, action: () => Promise<unknown>): Promise<LegacyArchiveManifest>;
  /** Its file goes, too, unless it was stored whole and not cancelled. */
  discardDraft(owner: string, id: string): Promise<void>;
};

export function createStoryDrafts(sources: RecordSources, now: () => number): SecureStoryDrafts {
  const transfers = createLegacyRecoveryArchive(sources);

  async function openLane(owner: string): Promise<StoryLane> {
    return new StoryLane(await ProfileRecords.open(owner, sources, STORIES_CHANGED), owner, 'drafts');
  }

  return {
    async draft(owner, id) {
      // Reads by key without asking the index, so it also finds a draft whose storing broke off
      // before its row was ready; `drafts` passes over such rows.
      const held = await (await openLane(owner)).read({ author: owner, id });
      return held === undefined ? undefined : ownDraft(held, owner, id);
    },

    async saveDraft(owner, draft) {
      const sound = parseSecureStoryDraft(draft, now());
      demandStory(sound.owner === owner);
      const { id, expiresAt: expires } = sound.manifest.story;
      // `held` is what was kept first, which may come from an earlier call. The same draft passes,
      // so saving can be repeated, while one with other nonces fails.
      await (await openLane(owner)).store({ author: owner, id, expires }, sound, held => {
        if (isSameRecord(held, sound)) return;
        throw new Error('Получатели или содержимое истории изменились. Отмените исходную отправку.');
      });
      return sound;
    },

    async drafts(owner) {
      const lane = await openLane(owner);
      const drafts: SecureStoryDraft[] = [];
      for (const row of await lane.rows()) {
        // Nothing of it has gone out: its publication broke off before, or was ended.
        if (!row.ready) continue;
        const held = await lane.read(row);
        if (held === undefined) throw new Error('Черновик ещё сохраняется. Исходная запись не удалена.');
        drafts.push(ownDraft(held, owner, row.id));
      }
      return drafts;
    },

    async saveDraftParts(owner, draft, parts) {
      const sound = parseSecureStoryDraft(draft, now());
      demandStory(sound.owner === owner);
      // Checked before the transfer is prepared, so parts that don't make up the file are never
      // stored.
      await checkParts(sound, parts);
      const { meta } = sound.manifest;
      const token = await transfers.prepare(owner, transferOf(sound));
      for (const [index, part] of parts.entries()) await transfers.putPart(owner, token, index, part);
      await transfers.finish(owner, token, meta.digest);
      return token;
    },

    async draftParts(owner, id) {
      const link = linkOf(owner, id);
      // The link is worked out from owner and id, so the transfer is found without its token.
      const item = await transfers.find(
        owner,
        descriptor => descriptor.summary.type === SECURE_STORY_DRAFT && isSameRecord(descriptor.link, link),
      );
      if (!item) return undefined;
      const { token, cancelled } = item.row;
      const { opened } = item.manifest.descriptor;
      const draft = ownDraft((opened as { secureDraft?: unknown }).secureDraft, owner, id);
      const parts: SealedStoryPart[] = [];
      for (const [index, nonce] of draft.nonces.entries()) {
        const part = await transfers.part(owner, token, index);
        // A missing part gives undefined, which equals no nonce, so it fails just like a part in
        // the wrong place.
        demandStory(part?.nonce === nonce);
        parts.push(part);
      }
      return { token, draft, parts, cancelled };
    },

    markDraftPublished: transfers.markPublished,

    async cleanupDraftTransfers(owner) {
      const lane = await openLane(owner);
      // The transfers go before the rows: after a break in between, the row is still listed and
      // the next cleanup takes it up.
      await transfers.cleanupPublished(owner, now());
      for (const row of await lane.rows()) {
        // With an end of 1000 and the time at 1000 the draft has ended. It still stays when its
        // row is ready and it wasn't published; an ended row that isn't ready goes in either case.
        if (row.expires > now()) continue;
        if (!row.ready || (await transfers.wasPublished(owner, row.id))) await lane.remove([row]);
      }
    },

    draftTransferCancelled: (owner, id) => transfers.cancelled(owner, linkOf(owner, id).key),
    cancelDraftTransfer: transfers.cancel,

    async discardDraft(owner, id) {
      const lane = await openLane(owner);
      // The draft is needed to describe the transfer, so it is read first and removed last; a call
      // that broke off can then be repeated. When no draft is held, there is just a row to remove.
      const held = await lane.read({ author: owner, id });
      if (held !== undefined) await transfers.discard(owner, transferOf(ownDraft(held, owner, id)));
      await lane.remove([{ author: owner, id }]);
    },
  };
}

/** A draft that was checked when it was stored. */
function ownDraft(held: unknown, owner: string, id: string): SecureStoryDraft {
  // Infinity takes the place of the present, so whether a kept draft can be read doesn't depend on
  // the clock.
  const draft = parseSecureStoryDraft(held, Number.POSITIVE_INFINITY);
  demandStory(draft.owner === owner && draft.manifest.story.id === id);
  return draft;
}

/** Each part opens with the draft's key, and together they are the file. */
async function checkParts({ manifest, nonces }: SecureStoryDraft, parts: readonly SealedStoryPart[]): Promise<void> {
  const { meta, key } = manifest;
  demandStory(parts.length === meta.parts);
  const file = new Uint8Array(meta.bytes);
  for (const [index, part] of parts.entries()) {
    demandStory(part.nonce === nonces[index]);
    // A file of `FILE_PART_BYTES + 5` bytes has part 0 at 0 with the full size and part 1 at
    // `FILE_PART_BYTES` with 5 bytes.
    const start = index * FILE_PART_BYTES;
    file.set(decryptStoryPart(part, key, Math.min(FILE_PART_BYTES, meta.bytes - start)), start);
  }
  // Parts can open with the right key and still hold other bytes, which shows in the digest of the
  // whole file.
  demandStory((await digestFile(file)) === meta.digest);
}

/**
 * Built from the draft alone, so saving and discarding describe the same transfer alike.
 * `draftParts` depends on `secureDraft` being in `opened`.
 */
function transferOf(draft: SecureStoryDraft): LegacyArchiveDescriptor {
  const { owner, manifest } = draft;
  const { story, meta } = manifest;
  return {
    v: 3,
    owner,
    source: { kind: 'story', author: owner, id: story.id },
    link: linkOf(owner, story.id),
    raw: draft,
    opened: { manifest, secureDraft: draft },
    summary: { type: SECURE_STORY_DRAFT, text: meta.caption ?? 'Черновик истории', time: story.createdAt },
    meta,
    parts: meta.parts,
  };
}

/**
 * Finding a transfer and asking whether it was cancelled both go by this value, so a changed key
 * would lose sight of transfers already stored.
 */
function linkOf(owner: string, id: string) {
  return { kind: 'outgoing', key: storiesKey(owner, `drafts:${id}`), id } as const;
}
