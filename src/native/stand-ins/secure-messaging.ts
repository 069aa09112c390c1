import { bytesToHex } from '@noble/ciphers/utils.js';
import { sha512 } from '@noble/hashes/sha2.js';
import { sharedTime } from '@/basics/shared-time';
import { randomBytes } from '@/platform/random';
import { type Secrets, secrets } from '@/platform/secrets';
import { cipherSuite } from '../secure-engine/cipher-suite';
import type { SecureEngine } from '../secure-engine/engine';
import { createSealedRecords } from '../secure-engine/sealed-records';
import type { SecureMessagingModule, SecureMessagingStatus } from '../secure-messaging';
import { type BlobTable, blobTable } from './blob-table';

/**
 * Holds the instances of all profiles. Those without a secure device have no room, and nothing waits in their queues: that is
 * all that ordinary chats need. The engine itself comes when somebody makes a device.
 */
export function createSecureMessaging(table: BlobTable, keys: Secrets): SecureMessagingModule {
  const records = createSealedRecords(table, keys);
  let loaded: Promise<SecureEngine> | undefined;
  /** The status is asked for again and again, and opened anew once another one stands on the disk. */
  let opened: { owner: string; sealed: string; text: string } | undefined;

  function engine(): Promise<SecureEngine> {
    loaded ??= import('../secure-engine/engine').then(({ createSecureEngine }) =>
      createSecureEngine({ records, suite: cipherSuite, sha512, now: () => sharedTime() }),
    );
    loaded.catch(() => {
      loaded = undefined;
    });
    return loaded;
  }

  async function status(owner: string): Promise<string | null> {
    const sealed = await records.sealed(owner);
    if (sealed === null) return null;
    if (opened?.owner === owner && opened.sealed === sealed) return opened.text;
    const bytes = await records.open(owner, sealed);
    // Storage that was moved here without its key. The profile stays blocked until the server releases it or it signs in anew.
    if (!bytes) return unusedInstance(owner, '', true);
    const text = new TextDecoder().decode(bytes);
    opened = { owner, sealed, text };
    return text;
  }

  async function listOf(owner: string, read: (engine: SecureEngine) => Promise<string>): Promise<string> {
    const held = await status(owner);
    return held !== null && JSON.parse(held).ready ? read(await engine()) : '[]';
  }

  return {
    async beginInstance(owner, legacyBlocked) {
      const begun = unusedInstance(owner, bytesToHex(randomBytes(16)), legacyBlocked);
      await records.write(owner, new TextEncoder().encode(begun));
      // What an earlier device has left.
      await records.forget(`${owner}/`);
      return begun;
    },
    status,
    retire: owner => records.forget(owner),
    pending: (owner, ...call) => listOf(owner, whole => whole.pending(owner, ...call)),
    recoverable: (owner, ...call) => listOf(owner, whole => whole.recoverable(owner, ...call)),
    recoveryArchive: (owner, ...call) => listOf(owner, whole => whole.recoveryArchive(owner, ...call)),
    execute: async (...call) => (await engine()).execute(...call),
    advanceCursor: async (...call) => (await engine()).advanceCursor(...call),
    beginChallenge: async (...call) => (await engine()).beginChallenge(...call),
    acknowledge: async (...call) => (await engine()).acknowledge(...call),
    acknowledgeRecoveryArchive: async (...call) => (await engine()).acknowledgeRecoveryArchive(...call),
    cancelRecovery: async (...call) => (await engine()).cancelRecovery(...call),
  };
}

function unusedInstance(owner: string, instance: string, legacyBlocked: boolean): string {
  const status: SecureMessagingStatus = {
    owner,
    instance,
    revision: 0,
    ready: false,
    legacyBlocked,
    unusedRecovery: legacyBlocked,
    fences: [],
    authorities: [],
    upgradedPeers: [],
  };
  return JSON.stringify(status);
}

export const secureMessagingStandIn: SecureMessagingModule = createSecureMessaging(blobTable, secrets);
