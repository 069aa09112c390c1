import { isExactRecord, isIdentifier, isRecord } from '@/basics/record-checks';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { serverOrigin } from '@/net/api/access/server-access';
import { ServerRequestError } from '@/net/api/client/request-errors';
import type { KeyValueStore } from '@/platform/key-value-store';
import type { RandomSource } from '@/platform/random';

/** A secure device that has left this phone, and the server that must still be told. */
export type SecureRetirement = { device: string; url: string };

export type RetirementRelay = {
  readonly origin: string;
  secureMessagingRetire(device: string): Promise<unknown>;
  secureMessagingPolicy(): Promise<unknown>;
  close(): void;
};

export type RetirementDisk = Pick<KeyValueStore, 'getItem' | 'setItem' | 'removeItem'>;

export type RetirementServices = {
  disk: RetirementDisk;
  random: RandomSource;
  /** A client of the profile's current server; nothing when it has none. */
  relay(identity: Identity): Promise<RetirementRelay | undefined>;
  /** The profile's secure device while it works. */
  workingDevice(owner: string): Promise<string | undefined>;
};

const MOST_RETIREMENTS = 100;

/** The retired devices of each profile, sealed in its own key. Callers see to it that the operations of one profile don't overlap. */
export function createRetirements({ disk, random, relay, workingDevice }: RetirementServices) {
  const keyOf = ({ publicKey }: Identity) => `roda.secure-retirements.v3:${publicKey}`;

  async function read(identity: Identity): Promise<SecureRetirement[]> {
    const text = await disk.getItem(keyOf(identity));
    return text === null ? [] : parseRetirements(decryptLocal(text, identity));
  }

  async function write(identity: Identity, journal: SecureRetirement[]): Promise<void> {
    if (journal.length === 0) await disk.removeItem(keyOf(identity));
    else await disk.setItem(keyOf(identity), encryptLocal(journal, identity, random));
  }

  return {
    /** Notes the device before it is given up, so that its server learns of it whatever happens then. */
    async stage(identity: Identity, device: string): Promise<void> {
      const client = await relay(identity);
      try {
        if (!client || !isServerOrigin(client.origin)) throw originRequired();
        const retirement = { device, url: client.origin };
        const journal = await read(identity);
        if (journal.some(known => isSame(known, retirement))) return;
        if (journal.length >= MOST_RETIREMENTS) throw new Error('SECURE_RETIREMENT_CAPACITY');
        await write(identity, [...journal, retirement]);
      } finally {
        client?.close();
      }
    },

    /** Tells the server of all of them. What it has taken is forgotten one by one; the first failure ends the round. */
    async flush(identity: Identity, given?: RetirementRelay): Promise<void> {
      for (const retirement of await read(identity)) {
        if ((await workingDevice(identity.publicKey)) === retirement.device) continue;
        const client = given ?? (await relay(identity));
        try {
          if (client?.origin !== retirement.url) throw originRequired();
          await revoke(client, retirement.device);
        } finally {
          if (!given) client?.close();
        }
        const journal = await read(identity);
        await write(
          identity,
          journal.filter(known => !isSame(known, retirement)),
        );
      }
    },
  };
}

async function revoke(client: RetirementRelay, device: string): Promise<void> {
  try {
    await client.secureMessagingRetire(device);
  } catch (error) {
    if (!(error instanceof ServerRequestError) || error.status !== 404) throw error;
    // Only a server that knows secure devices can say that it doesn't know this one.
    const policy = await client.secureMessagingPolicy().catch(() => undefined);
    if (!isRecord(policy) || policy.enabled !== true || policy.protocol !== 3) throw error;
  }
}

export function parseRetirements(value: unknown): SecureRetirement[] {
  if (Array.isArray(value) && value.length <= MOST_RETIREMENTS && value.every(isRetirement)) {
    const distinct = new Set(value.map(({ device, url }) => `${device} ${url}`));
    if (distinct.size === value.length) return value;
  }
  throw new Error('SECURE_RETIREMENT_JOURNAL_INVALID');
}

function isRetirement(value: unknown): value is SecureRetirement {
  return isExactRecord(value, ['device', 'url']) && isIdentifier(value.device, 32) && isServerOrigin(value.url);
}

function isServerOrigin(url: unknown): boolean {
  try {
    return serverOrigin(url as string) === url;
  } catch {
    return false;
  }
}

function isSame(one: SecureRetirement, other: SecureRetirement): boolean {
  return one.device === other.device && one.url === other.url;
}

function originRequired(): Error {
  return new Error('SECURE_RETIREMENT_ORIGIN_REQUIRED');
}
