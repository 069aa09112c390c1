/*
 * Decides whether an owner may move to the secure protocol, and answers with the instance and
 * revision the decision holds for. The first pass gathers the local snapshot, the engine's status,
 * the archive's resolutions, the old inboxes and the story drafts, and turns them into one table
 * of counts. Any count above zero ends in `SecureMigrationBlockedError`; otherwise the backup is
 * checked and a second pass compares the same sources with what the first one saw. Any step that
 * fails rejects the whole call, so a caller gets either a complete answer or an error.
 * `assertSecureMigrationReady` is this gate wired to the device's own sources.
 */
import { sharedTime } from '@/basics/shared-time';
import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import { type GroupSecureLifecycle, parseGroupSecureLifecycle } from '@/model/messages/groups/group-record';
import type { SecureMessagingStatus } from '@/native/secure-messaging';
import { assertSecureBackupReady } from '@/secure/backup/readiness';
import type { SecureMigrationCheck } from '@/secure/protocol/coordinator/contracts';
import { type SecureMessagingBridge, secureMessaging } from '@/secure/protocol/engine/bridge';
import { deviceRecords } from '@/secure/protocol/journals/device-records';
import { readList } from '@/secure/protocol/journals/listed-records';
import { ProfileRecords, type RecordSources } from '@/secure/protocol/journals/profile-records';
import { assertNativeShareDrained } from '@/secure/protocol/profile/share-queue';
import { type LegacyResolutions, verifiedLegacyResolutions } from '../recovery/service';
import { parseSecureStoryIndex, storiesKey } from '../stories/records';
import { SecureMigrationBlockedError } from './blocked-error';
import { countLegacy } from './legacy-check';
import { readLocalMetadata, type SecureMigrationLocalMetadata } from './local-reader';
import { inspectSecureMigrationLocalMetadata, isSameSnapshot } from './local-scan';
import { WatchedTexts } from './watched-texts';

/**
 * What the gate reads from, handed in so that it can run on other sources than the device's.
 * `recoveryArchive` isn't called by the gate itself: it goes along with `store` to the backup
 * check.
 */
export type MigrationGateSources = {
  readonly records: RecordSources;
  readonly store: Pick<SecureMessagingBridge, 'status' | 'pending' | 'execute' | 'recoveryArchive'>;
  /** Fails while something that other apps shared waits to be sent. */
  share(owner: string): Promise<void>;
  /**
   * Asked twice in one run, as is `recovered`: the second answer must match the first.
   */
  local(owner: string): Promise<SecureMigrationLocalMetadata>;
  recovered(owner: string): Promise<LegacyResolutions>;
};

const CHANGED = {
  profile: 'Профиль изменился. Повторите подготовку защиты.',
  keys: 'Ключи профиля изменились. Повторите подготовку защиты.',
};

/**
 * Stands before a move to the secure protocol that somebody begins by hand: it names what would stay behind, so that they can clear
 * the way. It only reads, and nothing is locked meanwhile: so it looks twice, and opens the way when nothing waits and nothing has
 * changed in between. Chats that become secure by themselves have `clearWayForChat`.
 */
export function createSecureMigrationGate({ records: sources, store, share, local, recovered }: MigrationGateSources) {
  return async (owner: string): Promise<SecureMigrationCheck> => {
    // Both stores are read through a watcher from here on, so that `requireUnchanged` can be asked
    // near the end about the texts this run relied on.
    const ledger = new WatchedTexts(sources.ledger.get);
    const blobs = new WatchedTexts(sources.blobs.get);
    // Only `get` is replaced; the other members stay those of the real sources. Whatever is read
    // past `records`, such as the backup check with `sources.ledger.get`, isn't watched.
    const watched: RecordSources = {
      ...sources,
      ledger: { ...sources.ledger, get: ledger.read },
      blobs: { ...sources.blobs, get: blobs.read },
    };
    const records = await ProfileRecords.open(owner, watched, CHANGED, leaseProfile(CHANGED.profile).check);
    // Puts a check of the records after a piece of outside work, before its result is used. Work
    // that reads through `records` itself is called without it.
    const look = async <Found>(work: Promise<Found>): Promise<Found> => {
      const found = await work;
      await records.check();
      return found;
    };

    const snapshot = await look(local(owner));
    const status = await look(store.status(owner));
    // Compares with the status taken at the start, not with the one seen last, so a change can't
    // slip through in small steps.
    const requireSameStatus = async () => {
      if (keyOf(await look(store.status(owner))) === keyOf(status)) return;
      throw new Error('Состояние защиты изменилось. Повторите подготовку.');
    };
    // Without a status there is no instance to ask. The scan then falls back to its empty map, and
    // no group counts as left or closed.
    const terminal = status ? await look(terminalRooms(store, owner, status)) : undefined;
    const moved = await look(recovered(owner));
    const legacy = await countLegacy(records, owner, moved);
    const drafts = await records.read(storiesKey(owner, 'drafts'), held =>
      readList(held, { parse: value => parseSecureStoryIndex(value, 'drafts') }),
    );
    const cancelled = new Set(moved.cancelledKeys);
    const found = inspectSecureMigrationLocalMetadata(owner, records.own, snapshot, sharedTime(), cancelled, terminal);
    // The queues below are asked for by the instance of the first status, so that status must
    // still hold after the scan.
    await requireSameStatus();
    // A device that isn't set up has no engine queues and counts zero here. Its ordinary work is
    // still counted, and the missing setup is named only at the end.
    const count = async (isReceived: boolean) =>
      status ? (await look(queueOf(store, owner, status, isReceived))).length : 0;
    // Work found on the device and work the archive still reports as pending are added up: two
    // waiting keys and `moved.pending` of 1 give a `localOutgoing` of 3.
    const counts = {
      ...legacy,
      incoming: await count(true),
      outgoing: await count(false),
      storyDrafts: drafts.rows.length,
      localOutgoing: found.localOutgoing + moved.pending,
      legacyEnvelopes: found.legacyEnvelopes,
      activeUploads: found.activeUploads,
    };
    // One waiting thing is enough to stop, but the error carries the whole table, so that all the
    // obstacles can be shown at once.
    if (Object.values(counts).some(waiting => waiting > 0)) throw new SecureMigrationBlockedError(counts);
    // Reached only when all the counts are zero.
    await look(assertSecureBackupReady(records.own, { store, share, read: sources.ledger.get }));

    await look(ledger.requireUnchanged('Локальные данные изменились. Повторите подготовку защиты.'));
    await look(blobs.requireUnchanged('Непрозрачный старый архив изменился. Повторите подготовку защиты.'));
    // The second look compares the stored texts as they are and opens none of them, so it costs a
    // read but no scan.
    if (!isSameSnapshot(await look(local(owner)), snapshot)) {
      throw new Error('Локальная очередь отправки изменилась. Повторите подготовку защиты.');
    }
    if ((await look(recovered(owner))).fingerprint !== moved.fingerprint) {
      throw new Error('Архив переноса изменился. Повторите подготовку защиты.');
    }
    // Asked last, because the status could have changed during any of the waits above. The
    // revision returned below is the one confirmed here.
    await requireSameStatus();
    if (!status) throw new Error('Сначала настройте защиту этого устройства. Данные не изменены.');
    return { owner, instance: status.instance, revision: status.revision };
  };
}

/**
 * Reduces a status to the fields whose change matters here. `JSON.stringify` writes undefined
 * array items as null, so a missing status gives five nulls, equals another missing one, and
 * differs from any status that has an instance.
 */
function keyOf(status: SecureMessagingStatus | null): string {
  const { instance, revision, ready, device } = status ?? {};
  return JSON.stringify([instance, revision, ready, device?.device, device?.signatureKey]);
}

function queueOf(
  store: MigrationGateSources['store'],
  owner: string,
  { instance }: SecureMessagingStatus,
  isReceived: boolean,
): Promise<unknown[]> {
  return isReceived ? store.pending(owner, instance, true) : store.pending(owner, instance);
}

/** Groups that were left or closed for good: nothing of them waits any more. */
async function terminalRooms(
  store: MigrationGateSources['store'],
  owner: string,
  { instance, revision, ready }: SecureMessagingStatus,
): Promise<ReadonlyMap<string, GroupSecureLifecycle>> {
  // An engine that isn't ready isn't asked and yields an empty map. The engine keeps the room
  // beside the lifecycle, as `conversation`; it is put inside before parsing, so that the scan can
  // compare the result with the lifecycle stored in the group's own history.
  const { groups = [] } = ready ? (await store.execute(owner, instance, revision, { op: 'status' })).public : {};
  return new Map(
    groups.flatMap(({ conversation: room, lifecycle }) =>
      lifecycle?.state === 'left' || lifecycle?.state === 'closed'
        ? [[room, parseGroupSecureLifecycle({ ...lifecycle, room })] as const]
        : [],
    ),
  );
}

/** That of the app. */
export const assertSecureMigrationReady = createSecureMigrationGate({
  records: deviceRecords(CHANGED.profile),
  store: secureMessaging,
  share: assertNativeShareDrained,
  local: readLocalMetadata,
  recovered: verifiedLegacyResolutions,
});
