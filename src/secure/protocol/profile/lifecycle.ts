import { isIdentifier, isRecord } from '@/basics/record-checks';
import { createSerialQueue } from '@/basics/serial-queue';
import { type Identity, validateIdentity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { random } from '@/core/crypto/profile/native-profile';
import type { SecureMessagingStatus } from '@/native/secure-messaging';
import { keyValueStore } from '@/platform/key-value-store';
import { secureMessagingSession } from '../chat/session';
import { closeSecureChats, synchronizeSecureChats } from '../chat/synchronizing';
import { readySecureMessaging, secureMessaging } from '../engine/bridge';
import { createRetirements, type RetirementRelay, type RetirementServices } from './retirements';
import { assertNativeShareDrained } from './share-queue';
import { openStoredRelay } from './stored-relay';

export type SecureProfileLifecycleServices = Omit<RetirementServices, 'workingDevice'> & {
  store: Pick<typeof secureMessaging, 'status' | 'pending' | 'retire' | 'beginInstance'>;
  /** Resolves when the engine can be asked. */
  ready(): Promise<void>;
  /** Fails while shared items of the owner wait to be sent. */
  shareDrained?(owner: string): Promise<void>;
  close(owner: string): void;
  synchronize(owner: string): Promise<void>;
  /** Whether the relay takes nothing for the room any more, as when somebody has blocked the owner. */
  isRefused?(owner: string, room: string): Promise<boolean>;
};

export type SecureProfileLifecycle = ReturnType<typeof createSecureProfileLifecycle>;

/**
 * Sees to it that a profile's secure device never outlives the profile on this phone, and that a profile which comes back
 * begins with a fresh one. The profile store waits for each step; a failure stops its change.
 */
export function createSecureProfileLifecycle(services: SecureProfileLifecycleServices) {
  const { store, disk, ready, shareDrained, close, synchronize, isRefused } = services;
  const chain = createSerialQueue();
  const retirements = createRetirements({
    ...services,
    async workingDevice(owner) {
      const status = await store.status(owner);
      return status?.ready ? status.device?.device : undefined;
    },
  });

  async function pendingQueue(
    owner: string,
    status: SecureMessagingStatus | null,
  ): Promise<'archive' | 'outbox' | null> {
    if (!status?.instance) return null;
    if ((await store.pending(owner, status.instance, true)).length > 0) return 'archive';
    return (await store.pending(owner, status.instance)).length > 0 ? 'outbox' : null;
  }

  /** The engine's status, once nothing would be lost with its state. */
  async function drained(owner: string): Promise<SecureMessagingStatus | null> {
    const status = await store.status(owner);
    const waiting = await pendingQueue(owner, status);
    if (waiting === 'outbox' && !(await isUndeliverable(owner, status!.instance))) {
      throw new Error('Не все сообщения отправлены. Подождите немного и повторите.');
    }
    if (waiting === 'archive') throw new Error('Не все полученные сообщения сохранены. Подождите немного и повторите.');
    return status;
  }

  /** Messages that nobody will ever get must not keep a profile from being closed or deleted. */
  async function isUndeliverable(owner: string, instance: string): Promise<boolean> {
    const rooms = new Set((await store.pending(owner, instance)).map(({ conversation }) => conversation));
    for (const room of rooms) if (!(await isRefused?.(owner, room))) return false;
    return true;
  }

  /**
   * Shared items are sealed for the device that works when they come, so they must go before it does. Without one they wait
   * for the profile: asking for an empty queue then would lock out a profile that can only empty it once it is open.
   */
  async function requireNothingShared(owner: string, status: SecureMessagingStatus | null): Promise<void> {
    if (status?.ready) await shareDrained?.(owner);
  }

  async function retire(identity: Identity, status: SecureMessagingStatus | null): Promise<void> {
    if (status?.ready && status.device) await retirements.stage(identity, status.device.device);
    await store.retire(identity.publicKey);
    close(identity.publicKey);
  }

  async function activate(identity: Identity, operation: string): Promise<void> {
    const { publicKey: owner } = identity;
    await ready();
    const key = `roda.secure-activation.v3:${owner}`;
    const text = await disk.getItem(key);
    const fence = text === null ? undefined : decryptLocal(text, identity);
    let status = await store.status(owner);
    // An instance that a power cut took away again is begun anew: failing here would keep the profile closed for good.
    if (status?.instance && isRecord(fence) && fence.v === 3 && fence.operation === operation) {
      if (status.instance !== fence.instance || !status.legacyBlocked) throw new Error('SECURE_ACTIVATION_CHANGED');
      return;
    }
    if (status?.ready) {
      await requireNothingShared(owner, status);
      await retire(identity, await drained(owner));
      status = await store.status(owner);
    }
    const taken =
      status?.instance && !status.ready && status.legacyBlocked && !status.device
        ? status
        : await store.beginInstance(owner, true);
    if (taken.ready || !taken.legacyBlocked || !isIdentifier(taken.instance, 32)) {
      throw new Error('SECURE_RECOVERY_FENCE_REQUIRED');
    }
    await disk.setItem(key, encryptLocal({ v: 3, operation, instance: taken.instance }, identity, services.random));
  }

  return {
    async beforeImport(identity: Identity): Promise<void> {
      const { publicKey } = validateIdentity(identity);
      await requireNothingShared(publicKey, await store.status(publicKey));
    },

    /** Blocks ordinary writes until the server allows them. The same operation can be repeated after a crash. */
    async beforeActivate(identity: Identity, _reason: 'login' | 'restore', operation: string): Promise<void> {
      const { publicKey } = validateIdentity(identity);
      if (!isIdentifier(operation, 32)) throw new Error('SECURE_PROFILE_OPERATION_INVALID');
      await chain.run(publicKey, () => activate(identity, operation));
    },

    /** With `deleted` the account is gone, and its devices at the server with it: nothing that waits can hold it up. */
    async beforeClose(identity: Identity, deleted = false): Promise<void> {
      const { publicKey: owner } = validateIdentity(identity);
      if (deleted) {
        return chain.run(owner, async () => {
          await ready();
          if (!(await store.status(owner))) return;
          await store.retire(owner);
          close(owner);
        });
      }
      await shareDrained?.(owner);
      await ready();
      // Not on the chain: sending the rest may register the device, and that waits for a flush on the chain.
      if (await pendingQueue(owner, await store.status(owner))) await synchronize(owner);
      await chain.run(owner, async () => {
        const status = await drained(owner);
        if (!status) return;
        await retire(identity, status);
        // What the server didn't take stays in the journal.
        await retirements.flush(identity).catch(() => {});
      });
    },

    async flushRetirements(identity: Identity, client?: RetirementRelay): Promise<void> {
      const { publicKey } = validateIdentity(identity);
      await chain.run(publicKey, async () => {
        await ready();
        await retirements.flush(identity, client);
      });
    },
  };
}

/** The app's own: handed to the profile store as its hooks. */
export const secureProfileLifecycle: SecureProfileLifecycle = createSecureProfileLifecycle({
  store: secureMessaging,
  disk: keyValueStore,
  random,
  ready: readySecureMessaging,
  shareDrained: assertNativeShareDrained,
  close: closeSecureChats,
  synchronize: synchronizeSecureChats,
  isRefused: (owner, room) =>
    secureMessagingSession(owner).then(
      ({ coordinator }) => coordinator.isRefused(room),
      () => false,
    ),
  relay: openStoredRelay,
});

/** Stands before every registration of a device: the server must not take a new one while it still trusts an old one. */
export const flushSecureProfileRetirements = secureProfileLifecycle.flushRetirements;
