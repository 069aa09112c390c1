/*
 * Counts what the ordinary ways still hold for one profile and keeps the evidence behind that
 * count. `countOrdinary` reads the local metadata and the recovery resolutions, and the
 * resolutions feed both the legacy count and the inspection of the metadata. The returned
 * `requireUnchanged` reads both sources again and throws if either differs, so a caller can
 * confirm the counts right before relying on them.
 */
import { sharedTime } from '@/basics/shared-time';
import type { GroupSecureLifecycle } from '@/model/messages/groups/group-record';
import type { ProfileRecords } from '@/secure/protocol/journals/profile-records';
import type { LegacyResolutions } from '../recovery/service';
import type { OrdinaryCounts } from './blocked-error';
import { countLegacy } from './legacy-check';
import type { SecureMigrationLocalMetadata } from './local-reader';
import { inspectSecureMigrationLocalMetadata, isSameSnapshot } from './local-scan';

export type OrdinarySources = {
  local(owner: string): Promise<SecureMigrationLocalMetadata>;
  recovered(owner: string): Promise<LegacyResolutions>;
};

/** What the ordinary ways still hold on this device. */
export type OrdinaryRest = {
  readonly counts: OrdinaryCounts;
  /** Fails when some of it isn't as it was counted. */
  requireUnchanged(): Promise<void>;
};

/** `terminalRooms` are the groups that the secure engine knows as left or closed. */
export async function countOrdinary(
  records: ProfileRecords,
  { local, recovered }: OrdinarySources,
  terminalRooms: ReadonlyMap<string, GroupSecureLifecycle>,
): Promise<OrdinaryRest> {
  const { own } = records;
  const owner = own.publicKey;
  const snapshot = await records.wait(local(owner));
  const moved = await records.wait(recovered(owner));
  const kept = await countLegacy(records, owner, moved);
  const cancelled = new Set(moved.cancelledKeys);
  // The keys cancelled by recovery go into the inspection, so the resolutions have to be read
  // before this point.
  const found = inspectSecureMigrationLocalMetadata(owner, own, snapshot, sharedTime(), cancelled, terminalRooms);
  const { localOutgoing, legacyEnvelopes, activeUploads } = found;
  // Outgoing items come from two places and are added up: 2 found in the local metadata and 1
  // pending in recovery give a `localOutgoing` of 3.
  return {
    counts: { ...kept, localOutgoing: localOutgoing + moved.pending, legacyEnvelopes, activeUploads },
    async requireUnchanged() {
      // The comparison is with the snapshot that was counted, not with the one from an earlier
      // call, so repeated calls all test the same state.
      if (!isSameSnapshot(await records.wait(local(owner)), snapshot)) {
        throw new Error('Локальная очередь отправки изменилась. Повторите подготовку защиты.');
      }
      if ((await records.wait(recovered(owner))).fingerprint !== moved.fingerprint) {
        throw new Error('Архив переноса изменился. Повторите подготовку защиты.');
      }
    },
  };
}
