/*
 * Brings old messages and statuses into the recovery archive in two stages. Scanning keeps what
 * the server holds as review records on this device; recovering opens such a record and hands it
 * to transfer together with the archive and the network. The list of items joins finished archive
 * entries with kept records that have none yet, so an interrupted move shows up again and can be
 * repeated. Methods that touch records open them for the given owner first. The last function sums
 * up the archive so that callers can see whether something is pending or has changed.
 */
import type { VoiceMessage } from '@/core/formats/voice-message';
import { t } from '@/core/i18n/language';
import { deviceRecords } from '@/secure/protocol/journals/device-records';
import { createLegacyRecoveryArchive, type LegacyRecoveryArchive } from '@/secure/protocol/journals/legacy-archive';
import type {
  LegacyArchiveDescriptor,
  LegacyArchiveManifest,
  LegacyArchiveSource,
} from '@/secure/protocol/journals/legacy-archive-records';
import {
  type LegacyRecoveryRow,
  type LegacySecureRecovery,
  legacyRecoveryPrefix,
  parseLegacyRecoveryIndex,
  retainLegacySecureMessage,
} from '@/secure/protocol/journals/legacy-inbox-review';
import { readList } from '@/secure/protocol/journals/listed-records';
import { ProfileRecords, type RecordSources } from '@/secure/protocol/journals/profile-records';
import { secureCanonical } from '@/secure/protocol/records/canonical-json';
import { type LegacyRecoveryNetwork, legacyRecoveryNetwork } from './network';
import { demandWhole, openKeptMessage, openKeptStory, readKeptMessage } from './open-kept';
import { archiveOutgoing, type LegacyOutgoingItem } from './outgoing';
import { type LegacyStoryMigration, retainLegacySecureStory, storyReviewKey, storyReviewRules } from './story-review';
import { type FinishedTransfer, joinParts, transfer } from './transfer';

/** Something of the ordinary ways: kept to be examined, or moved into the archive. */
export type LegacyRecoveryItem = {
  /**
   * Starts with the kind, as in "message:" and the token or "story:" with author and id, so ids of
   * different kinds can't clash.
   */
  readonly id: string;
  readonly kind: 'archive' | 'message' | 'story';
  readonly label: string;
  readonly ready: boolean;
  /** Its copy is whole, but the server has still to hear of it. */
  readonly needsAcknowledgement: boolean;
  /**
   * For an archive entry this is the archive's token, for a message the token of its row in the
   * review index. Stories have none and are found by their source.
   */
  readonly token?: string;
  /**
   * Missing for a message that couldn't be read. For a story it is required, since openKept takes
   * author and id from it.
   */
  readonly source?: LegacyArchiveSource;
  /** Why it can't be read. */
  readonly error?: string;
};

/** What was moved into the archive. Two equal fingerprints mean that nothing there has changed. */
export type LegacyResolutions = {
  readonly manifests: readonly LegacyArchiveManifest[];
  /**
   * Archive rows that have no manifest yet, so their move was begun but not finished.
   */
  readonly pending: number;
  /**
   * Only keys of outgoing items whose cancelling is recorded. By default such a key is the place
   * where the item waits, followed by ":send:" and its id.
   */
  readonly cancelledKeys: readonly string[];
  readonly fingerprint: string;
};

/** Takes over what still travels in the ordinary way before a profile becomes secure. */
export type LegacyRecoveryService = {
  readonly archive: LegacyRecoveryArchive;
  /** Keeps what waits on the server here too. It stays there. */
  scan(owner: string): Promise<{ messages: number; stories: number }>;
  items(owner: string): Promise<LegacyRecoveryItem[]>;
  /** Moves an item into the archive with all its parts, and only then lets the server forget it. */
  recover(owner: string, item: LegacyRecoveryItem, signal?: AbortSignal): Promise<FinishedTransfer>;
  /** For an item whose file the server hasn't got any more. All else of it is kept. */
  recoverWithoutFile(owner: string, item: LegacyRecoveryItem): Promise<FinishedTransfer>;
  read(
    owner: string,
    token: string,
    signal?: AbortSignal,
  ): Promise<{ manifest: LegacyArchiveManifest; bytes?: Uint8Array; voice?: VoiceMessage }>;
  archiveOutgoing(owner: string, item: LegacyOutgoingItem): Promise<FinishedTransfer>;
};

/**
 * The network and both ways of keeping are handed in, so the service can be built without the
 * signed-in device.
 */
export type LegacyRecoverySources = RecordSources & {
  readonly network: LegacyRecoveryNetwork;
  readonly retainMessage: LegacySecureRecovery['retain'];
  readonly retainStory: LegacyStoryMigration['retain'];
};

const CHANGED = { profile: 'Профиль изменился. Перенос остановлен.' };
const SHOWN_OF_KEY = 12;

export function createLegacyRecoveryService(sources: LegacyRecoverySources): LegacyRecoveryService {
  const { network } = sources;
  const archive = createLegacyRecoveryArchive(sources);
  const open = (owner: string) => ProfileRecords.open(owner, sources, CHANGED);

  return {
    archive,

    async scan(owner) {
      const records = await open(owner);
      const messages = await network.scan(owner);
      for (const { scope, lane, raw } of messages) {
        await sources.retainMessage(owner, scope, lane, raw);
        // Keeping is asynchronous and the profile may change meanwhile, so it is checked after
        // each message, before the next is kept. What was kept earlier stays, and a later scan can
        // run over it again.
        await records.check();
      }
      const stories = await network.stories(owner);
      for (const { author, raw } of stories) {
        await sources.retainStory(owner, author, raw);
        await records.check();
      }
      return { messages: messages.length, stories: stories.length };
    },

    async items(owner) {
      const records = await open(owner);
      const items: LegacyRecoveryItem[] = [];
      const moved = new Set<string>();
      for (const { token, acknowledged, manifest } of await archive.list(owner)) {
        // An unfinished move isn't shown as archived. Its kept record isn't added to moved either,
        // so it still appears below and can be recovered again.
        if (!manifest) continue;
        const { link, summary, source } = manifest.descriptor;
        // An outgoing item came from this device, so there is no server copy to acknowledge.
        const needsAcknowledgement = link.kind !== 'outgoing' && !acknowledged;
        const label = summary.text || t('Сохранённая старая запись');
        items.push({
          id: `archive:${token}`,
          kind: 'archive',
          label,
          ready: true,
          needsAcknowledgement,
          token,
          source,
        });
        // The key must be built exactly like the one tested below; otherwise an item would be
        // listed twice, as moved and as still kept.
        if (link.kind === 'message') moved.add(`message:${link.token}`);
        if (link.kind === 'story') moved.add(`story:${link.author}:${link.id}`);
      }
      for (const row of await keptMessages(records, owner)) {
        if (!moved.has(`message:${row.token}`)) items.push(await messageItem(records, owner, row));
      }
      // Stories stand in an index of their own, so they follow the messages in the list.
      const index = await records.read(storyReviewKey(owner, 'index'), held => readList(held, storyReviewRules));
      for (const { author, id } of index.rows) {
        if (!moved.has(`story:${author}:${id}`)) items.push(storyItem(author, id));
      }
      return items;
    },

    async recover(owner, item, signal) {
      const records = await open(owner);
      const { kind, token } = item;
      // The copy is already whole, so only the acknowledgement is made up for; no part is fetched
      // again.
      if (kind === 'archive') {
        demandWhole(token !== undefined);
        const manifest = await archive.acknowledge(owner, token, received => network.ack(owner, received));
        return { token, manifest };
      }
      // The record is opened afresh from the device. The item only says which one, so its label or
      // an outdated state has no effect on what is moved.
      return transfer(archive, network, records, await openKept(records, owner, item), signal);
    },

    async recoverWithoutFile(owner, item) {
      const records = await open(owner);
      const kept = await openKept(records, owner, item);
      // An earlier attempt may have left a row that expects the file. It has to go before the same
      // message is prepared without one.
      await archive.discard(owner, kept);
      // Without meta and with 0 parts, transfer has no file to fetch, while the rest of the
      // descriptor, the raw message included, stays as it was.
      const { meta: _, ...rest } = kept;
      return transfer(archive, network, records, { ...rest, parts: 0 }, undefined);
    },

    async read(owner, token, signal) {
      const records = await open(owner);
      const manifest = await archive.verify(owner, token);
      const { descriptor, contentDigest } = manifest;
      // Parts are fetched from the archive one index at a time through this callback, so stopping
      // takes effect before the next part is read.
      const { bytes, digest } = await joinParts(descriptor, records, async index => {
        if (signal?.aborted) throw new Error('Просмотр остановлен.');
        return archive.part(owner, token, index);
      });
      // The joined bytes must have the digest that the manifest recorded; otherwise nothing is
      // returned.
      demandWhole(digest === contentDigest);
      const { voice } = descriptor.opened as { voice?: VoiceMessage };
      // Fields without a value are left out altogether, not set to undefined.
      return { manifest, ...(bytes && { bytes }), ...(voice && { voice }) };
    },

    async archiveOutgoing(owner, item) {
      // The opened records aren't used further, but the await matters: if they can't be opened for
      // this owner, nothing is archived.
      await open(owner);
      return archiveOutgoing(archive, owner, item);
    },
  };
}

async function openKept(
  records: ProfileRecords,
  owner: string,
  { kind, token, source }: LegacyRecoveryItem,
): Promise<LegacyArchiveDescriptor> {
  if (kind === 'story') {
    demandWhole(source?.kind === 'story');
    return openKeptStory(records, owner, source.author, source.id);
  }
  // The index is read again, so an item from an old list whose row is gone fails here.
  const row = (await keptMessages(records, owner)).find(listed => listed.token === token);
  demandWhole(row !== undefined);
  return openKeptMessage(records, owner, row);
}

async function keptMessages(records: ProfileRecords, owner: string): Promise<readonly LegacyRecoveryRow[]> {
  return records.read(`${legacyRecoveryPrefix(owner)}:index`, held =>
    held === undefined ? [] : parseLegacyRecoveryIndex(held).rows,
  );
}

async function messageItem(
  records: ProfileRecords,
  owner: string,
  row: LegacyRecoveryRow,
): Promise<LegacyRecoveryItem> {
  const { token } = row;
  const item = { id: `message:${token}`, kind: 'message', ready: false, needsAcknowledgement: false, token } as const;
  const ofGroup = t('Старое сообщение общего чата');
  // One unreadable message must not hide the others, so its failure becomes part of the item. The
  // item keeps its token, and recovering it can still be tried.
  try {
    const { source } = await readKeptMessage(records, owner, row);
    // A key has 64 digits; the first 12 are shown.
    const label = source.kind === 'peer' ? t('Старое сообщение от {0}', [source.peer.slice(0, SHOWN_OF_KEY)]) : ofGroup;
    return { ...item, label, source };
  } catch (failure) {
    return { ...item, label: ofGroup, error: failure instanceof Error ? failure.message : String(failure) };
  }
}

function storyItem(author: string, id: string): LegacyRecoveryItem {
  return {
    id: `story:${author}:${id}`,
    kind: 'story',
    label: t('Старая история от {0}', [author.slice(0, SHOWN_OF_KEY)]),
    ready: false,
    needsAcknowledgement: false,
    source: { kind: 'story', author, id },
  };
}

/** For the profile that is signed in. */
export function legacyRecoveryService(owner: string): LegacyRecoveryService {
  // Each call builds a new service. The network is bound to this owner at creation, so pass the
  // same owner to the methods.
  return createLegacyRecoveryService({
    ...deviceRecords('Профиль изменился.'),
    network: legacyRecoveryNetwork(owner),
    retainMessage: retainLegacySecureMessage,
    retainStory: retainLegacySecureStory,
  });
}

/** Reads back all that was moved. */
export async function verifiedLegacyResolutions(owner: string): Promise<LegacyResolutions> {
  const rows = await legacyRecoveryService(owner).archive.list(owner);
  // Rows without a manifest yield an empty list, which flatMap drops.
  const manifests = rows.flatMap(({ manifest }) => manifest ?? []);
  const cancelledKeys = rows.flatMap(({ cancelled, manifest }) => {
    const link = manifest?.descriptor.link;
    return cancelled && link?.kind === 'outgoing' ? link.key : [];
  });
  // With three rows and two manifests, one is pending.
  const pending = rows.length - manifests.length;
  // Taken over the whole rows, so it also changes when a move is begun, acknowledged or cancelled,
  // not only when a manifest is added.
  return { manifests, pending, cancelledKeys, fingerprint: secureCanonical(rows) };
}
