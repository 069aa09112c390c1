import { xchacha20poly1305 } from '@noble/ciphers/chacha.js';
import { bytesToHex, hexToBytes, utf8ToBytes } from '@noble/ciphers/utils.js';
import { createSingleFlight } from '@/basics/single-flight';
import { randomBytes } from '@/platform/random';
import { type Secrets, secrets } from '@/platform/secrets';
import type { SecureMessagingModule, SecureMessagingStatus } from '../secure-messaging';
import { type BlobTable, blobTable } from './blob-table';

/** Stays on the device: a copied state would use its keys a second time. */
const SEALING_KEY = 'rivu.secure-engine-key.v1';
const NONCE = 24;

/**
 * Holds the instances of profiles that have no secure device, which is all that ordinary chats need. It makes no device and
 * no room, so nothing ever waits in its queues.
 */
export function createSecureEngine(table: BlobTable, keys: Secrets): SecureMessagingModule {
  const creation = createSingleFlight<string>();
  const sealingKey = () =>
    creation('key', async () => {
      const held = await keys.get(SEALING_KEY);
      if (held !== null) return held;
      const made = bytesToHex(randomBytes(32));
      // A push reads the state on a locked phone.
      await keys.set(SEALING_KEY, made, 'after-first-unlock');
      return made;
    });

  return {
    async beginInstance(owner, legacyBlocked) {
      const key = await sealingKey();
      const status = JSON.stringify(unusedInstance(owner, bytesToHex(randomBytes(16)), legacyBlocked));
      const write = seal(status, owner, key);
      return table.change('secure-engine', owner, () => ({ write, answer: status }));
    },
    async status(owner) {
      const sealed = await table.get('secure-engine', owner);
      if (sealed === null) return null;
      const key = await keys.get(SEALING_KEY);
      // Storage that was moved here without its key. The profile stays blocked until the server releases it or it signs in anew.
      return (key && open(sealed, owner, key)) || JSON.stringify(unusedInstance(owner, '', true));
    },
    pending: async () => '[]',
    recoverable: async () => '[]',
    recoveryArchive: async () => '[]',
    retire: owner => table.removePrefix('secure-engine', owner),
    execute: refuse,
    advanceCursor: refuse,
    beginChallenge: refuse,
    acknowledge: refuse,
    acknowledgeRecoveryArchive: refuse,
    cancelRecovery: refuse,
  };
}

function unusedInstance(owner: string, instance: string, legacyBlocked: boolean): SecureMessagingStatus {
  return {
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
}

async function refuse(): Promise<never> {
  throw new Error('SECURE_ENGINE_UNAVAILABLE');
}

function seal(status: string, owner: string, key: string): string {
  const nonce = randomBytes(NONCE);
  const sealed = xchacha20poly1305(hexToBytes(key), nonce, utf8ToBytes(owner)).encrypt(utf8ToBytes(status));
  return bytesToHex(nonce) + bytesToHex(sealed);
}

function open(sealed: string, owner: string, key: string): string | undefined {
  try {
    const bytes = hexToBytes(sealed);
    const cipher = xchacha20poly1305(hexToBytes(key), bytes.subarray(0, NONCE), utf8ToBytes(owner));
    return new TextDecoder().decode(cipher.decrypt(bytes.subarray(NONCE)));
  } catch {
    return undefined;
  }
}

export const secureMessagingStandIn: SecureMessagingModule = createSecureEngine(blobTable, secrets);
