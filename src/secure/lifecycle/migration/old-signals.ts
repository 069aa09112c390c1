import { getIdentity } from '@/core/crypto/profile/native-profile';
import { readEngineStatus } from '@/secure/protocol/chat/engine-status';
import { fenceFor, type SecureChatTarget } from '@/secure/protocol/chat/target';
import type { SecureMigrationCheck } from '@/secure/protocol/coordinator/contracts';
import type { LegacyArchiveSource } from '@/secure/protocol/journals/legacy-archive-records';
import { legacyRecoveryService, verifiedLegacyResolutions } from '../recovery/service';
import { SecureMigrationBlockedError } from './blocked-error';
import { assertSecureMigrationReady } from './gate';
import { readSecureMigrationLocalMetadata } from './local-reader';
import { inspectSecureMigrationLocalMetadata } from './local-scan';

type Signal = { readonly target: SecureChatTarget; readonly source: LegacyArchiveSource };

const PERSONAL = /^roda\.history\.v1:[0-9a-f]{64}:([0-9a-f]{64}):[^:]+:(?:read|reaction):([0-9a-f]{32})$/;
const GROUP = /^roda\.group-history\.v1:[0-9a-f]{64}:([0-9a-f]{32}):([0-9a-f]{32}):control:([0-9a-f]{32})$/;

/**
 * The gate, for a profile that goes through it by itself. Old receipts and reactions can't leave in the ordinary way any more, and
 * nobody can take them back: they would keep it shut for good. So they go aside, and leave through their chats once those are secure.
 */
export async function passMigrationGate(owner: string): Promise<SecureMigrationCheck> {
  try {
    return await assertSecureMigrationReady(owner);
  } catch (failure) {
    const isBlocked = failure instanceof SecureMigrationBlockedError && failure.counts.localOutgoing > 0;
    if (!isBlocked || !(await setSignalsAside(owner))) throw failure;
    return assertSecureMigrationReady(owner);
  }
}

/** False when there were none. */
async function setSignalsAside(owner: string): Promise<boolean> {
  const { archive } = legacyRecoveryService(owner);
  const { cancelledKeys } = await verifiedLegacyResolutions(owner);
  const snapshot = await readSecureMigrationLocalMetadata(owner);
  const identity = await getIdentity();
  const cancelled = new Set(cancelledKeys);
  const { pendingKeys } = inspectSecureMigrationLocalMetadata(owner, identity, snapshot, undefined, cancelled);
  const status = await readEngineStatus(owner);
  let isChanged = false;
  for (const key of pendingKeys) {
    const signal = signalOf(owner, key);
    // Those of a secure chat are on their way.
    if (!signal || fenceFor(status, owner, signal.target)) continue;
    const { source } = signal;
    const token = await archive.prepare(owner, {
      ...{ v: 3, owner, source, raw: { key }, opened: {}, parts: 0 },
      link: { kind: 'outgoing', key, id: source.id },
      summary: { type: 'outgoing', text: '', time: 0 },
    });
    await archive.finish(owner, token);
    await archive.cancel(owner, token, async () => {});
    isChanged = true;
  }
  return isChanged;
}

function signalOf(owner: string, key: string): Signal | undefined {
  const [, peer, signal] = PERSONAL.exec(key) ?? [];
  if (peer && signal) return { target: { kind: 'peer', peer }, source: { kind: 'peer', peer, id: signal } };
  const [, groupId, epoch, id] = GROUP.exec(key) ?? [];
  if (!groupId || !epoch || !id) return undefined;
  return {
    target: { kind: 'group', groupId },
    source: { kind: 'group', groupId, epoch, sender: owner, id, lane: 'live' },
  };
}
