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
import { verifiedLegacyResolutions } from '../recovery/service';
import { parseSecureStoryIndex, storiesKey } from '../stories/records';
import { SecureMigrationBlockedError } from './blocked-error';
import { readLocalMetadata } from './local-reader';
import { countOrdinary, type OrdinarySources } from './ordinary-rest';
import { WatchedTexts } from './watched-texts';

export type MigrationGateSources = {
  readonly records: RecordSources;
  readonly store: Pick<SecureMessagingBridge, 'status' | 'pending' | 'execute' | 'recoveryArchive'>;
  /** Fails while something that other apps shared waits to be sent. */
  share(owner: string): Promise<void>;
  /** Without it the gate doesn't mind what the ordinary ways still hold. */
  readonly ordinary?: OrdinarySources;
};

const CHANGED = {
  profile: 'Профиль изменился. Повторите подготовку защиты.',
  keys: 'Ключи профиля изменились. Повторите подготовку защиты.',
};

/**
 * Stands before every move of a chat to the secure protocol. It only reads, and nothing is locked meanwhile: so it looks twice, and
 * opens the way when nothing waits and nothing has changed in between.
 */
export function createSecureMigrationGate({ records: sources, store, share, ordinary }: MigrationGateSources) {
  return async (owner: string): Promise<SecureMigrationCheck> => {
    const ledger = new WatchedTexts(sources.ledger.get);
    const blobs = new WatchedTexts(sources.blobs.get);
    const watched: RecordSources = {
      ...sources,
      ledger: { ...sources.ledger, get: ledger.read },
      blobs: { ...sources.blobs, get: blobs.read },
    };
    const records = await ProfileRecords.open(owner, watched, CHANGED, leaseProfile(CHANGED.profile).check);

    const status = await records.wait(store.status(owner));
    const requireSameStatus = async () => {
      if (keyOf(await records.wait(store.status(owner))) === keyOf(status)) return;
      throw new Error('Состояние защиты изменилось. Повторите подготовку.');
    };
    const rest = ordinary && (await countOrdinary(records, ordinary, await terminalRooms(records, store, status)));
    const drafts = await records.read(storiesKey(owner, 'drafts'), held =>
      readList(held, { parse: value => parseSecureStoryIndex(value, 'drafts') }),
    );
    await requireSameStatus();
    const count = async (isReceived: boolean) =>
      status ? (await records.wait(queueOf(store, owner, status, isReceived))).length : 0;
    const counts = {
      ...rest?.counts,
      incoming: await count(true),
      outgoing: await count(false),
      storyDrafts: drafts.rows.length,
    };
    if (Object.values(counts).some(Boolean)) throw new SecureMigrationBlockedError(counts);
    await records.wait(assertSecureBackupReady(records.own, { store, share, read: sources.ledger.get }));

    await records.wait(ledger.requireUnchanged('Локальные данные изменились. Повторите подготовку защиты.'));
    await records.wait(blobs.requireUnchanged('Непрозрачный старый архив изменился. Повторите подготовку защиты.'));
    await rest?.requireUnchanged();
    await requireSameStatus();
    if (!status) throw new Error('Сначала настройте защиту этого устройства. Данные не изменены.');
    return { owner, instance: status.instance, revision: status.revision };
  };
}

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
  records: ProfileRecords,
  store: MigrationGateSources['store'],
  status: SecureMessagingStatus | null,
): Promise<ReadonlyMap<string, GroupSecureLifecycle>> {
  if (!status?.ready) return new Map();
  const { owner, instance, revision } = status;
  const { groups = [] } = (await records.wait(store.execute(owner, instance, revision, { op: 'status' }))).public;
  return new Map(
    groups.flatMap(({ conversation: room, lifecycle }) =>
      lifecycle?.state === 'left' || lifecycle?.state === 'closed'
        ? [[room, parseGroupSecureLifecycle({ ...lifecycle, room })] as const]
        : [],
    ),
  );
}

const device = { records: deviceRecords(CHANGED.profile), store: secureMessaging, share: assertNativeShareDrained };

/** That of the app. */
export const assertSecureMigrationReady = createSecureMigrationGate({
  ...device,
  ordinary: { local: readLocalMetadata, recovered: verifiedLegacyResolutions },
});

/** The same, where everything of the ordinary ways may stay. */
export const assertSecureEngineReady = createSecureMigrationGate(device);
