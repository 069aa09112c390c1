import { createSerialQueue } from '@/basics/serial-queue';
import type { SecureCheckpoint } from '@/core/formats/secure-checkpoint';
import type {
  SecureDeviceCard,
  SecureInvitationReplacement,
  SecureLifecycleStatus,
  SecureOriginalSend,
  SecurePolicyCheckpoint,
  SecureRecoverableSend,
} from '@/native/secure-engine/records';
import type { SecureAdmissionApproval } from '../trust/admission-approval';
import type { SecureGenesisApproval } from '../trust/genesis-approval';
import type { SecureGroupLifecycleApproval } from '../trust/group-lifecycle';
import type { SecureMembershipApproval } from '../trust/membership';
import { SECURE_LOCAL_ROOM_CAPACITY } from '../trust/room-limit';
import { cancelSend } from './cancellation';
import type {
  SecureCoordinatorArchive,
  SecureCoordinatorStore,
  SecureMessagingRelay,
  SecureStreamItem,
} from './contracts';
import { CoordinatorCore } from './core';
import { startDevice } from './device-start';
import { flushLocked } from './flush';
import { prepareInvitationRecovery, replaceInvitation } from './invitation-recovery';
import { changeLifecycle, changeMembers, lifecycleCheckpoint, lifecycleStatuses } from './members';
import { recoveryItems, reviewRecovery, type SecureRecoveryItem } from './recovery-items';
import { createRoom, joinRoom } from './rooms';
import type { SecureSendRecoveryApproval } from './send-approval';
import { recoverSendLocked } from './send-recovery';
import { localCheckpoint, prepareMedia, prepareRoom, sendMessage, sendPinned, updateLocked } from './sending';
import { synchronizeRooms } from './synchronizing';

/**
 * Keeps the secure rooms of one profile in step: what the engine writes goes to the relay, what the relay has goes into the
 * engine, and what that opens goes to the archive. One operation runs after the other.
 */
export class SecureConversationCoordinator {
  readonly #core: CoordinatorCore;
  readonly #operations = createSerialQueue();

  constructor(
    owner: string,
    store: SecureCoordinatorStore,
    relay: SecureMessagingRelay,
    archive: SecureCoordinatorArchive,
  ) {
    this.#core = new CoordinatorCore(owner, store, relay, archive);
  }

  /** Stops what runs at its next step, and refuses all else. */
  close(): void {
    this.#core.close();
  }

  #run<Result>(operation: (core: CoordinatorCore) => Promise<Result>): Promise<Result> {
    return this.#operations.run('', () => {
      this.#core.assertOpen();
      return operation(this.#core);
    });
  }

  /** Makes the profile's device when it has none, and tells the relay of it for a week. */
  initialize(accountId: string, createdAt: number): Promise<SecureDeviceCard> {
    return this.#run(core => startDevice(core, accountId, createdAt));
  }

  create(approval: SecureGenesisApproval, cards: readonly SecureDeviceCard[], now: number): Promise<void> {
    return this.#run(core => createRoom(core, approval, cards, now));
  }

  join(
    approval: SecureGenesisApproval | SecureAdmissionApproval,
    welcome: SecureStreamItem,
    previousAnchor?: string,
  ): Promise<void> {
    return this.#run(core => joinRoom(core, approval, welcome, previousAnchor));
  }

  /** To whoever belongs to the room by now. `notify` wakes their phones. */
  send(room: string, id: string, payload: unknown, notify = false): Promise<void> {
    return this.#run(core => sendMessage(core, room, id, payload, notify));
  }

  /** To those whom the checkpoint names, or to nobody. What `isFleeting` fails when it can't leave at once. */
  sendPinnedMedia(
    checkpoint: SecureCheckpoint,
    id: string,
    payload: unknown,
    notify = true,
    isFleeting = false,
  ): Promise<void> {
    return this.#run(core => sendPinned(core, checkpoint, id, payload, notify, isFleeting));
  }

  prepareMedia(room: string): Promise<SecureCheckpoint> {
    return this.#run(core => prepareMedia(core, room));
  }

  /** After an exchange with the relay. */
  checkpoint(room: string): Promise<SecurePolicyCheckpoint> {
    return this.#run(async core => {
      await prepareRoom(core, room);
      return localCheckpoint(core, room);
    });
  }

  localCheckpoint(room: string): Promise<SecurePolicyCheckpoint> {
    return this.#run(core => localCheckpoint(core, room));
  }

  /** Renews the keys of this device in the room. */
  update(room: string): Promise<void> {
    return this.#run(async core => {
      await prepareRoom(core, room);
      await updateLocked(core, room);
    });
  }

  changeMembers(
    room: string,
    approval: SecureMembershipApproval,
    cards: readonly SecureDeviceCard[],
    now: number,
  ): Promise<void> {
    return this.#run(core => changeMembers(core, room, approval, cards, now));
  }

  prepareGroupLifecycle(room: string): Promise<SecurePolicyCheckpoint> {
    return this.#run(core => lifecycleCheckpoint(core, room));
  }

  /** Whatever runs: the list of groups is shown with it, and needn't wait for the relay. */
  groupLifecycleStatuses(): Promise<{ [room: string]: SecureLifecycleStatus }> {
    return lifecycleStatuses(this.#core);
  }

  async groupLifecycleStatus(room: string): Promise<SecureLifecycleStatus | undefined> {
    return (await this.groupLifecycleStatuses())[room];
  }

  groupLifecycle(room: string, approval: SecureGroupLifecycleApproval): Promise<void> {
    return this.#run(core => changeLifecycle(core, room, approval));
  }

  /** Messages that have missed their chance, with the rooms that they could still go to. */
  recoveryItems(flushFirst = false, room?: string): Promise<SecureRecoveryItem[]> {
    return this.#run(core => recoveryItems(core, flushFirst, room));
  }

  reviewRecovery(entry: SecureRecoverableSend): Promise<SecureRecoveryItem> {
    return this.#run(core => reviewRecovery(core, entry));
  }

  recoverSend(
    entry: SecureRecoverableSend,
    approval?: SecureSendRecoveryApproval,
    originalSend?: SecureOriginalSend,
  ): Promise<void> {
    return this.#run(async core => {
      await recoverSendLocked(core, entry, approval, originalSend);
      await flushLocked(core);
      core.assertDeliveryReady(entry.job.conversation);
    });
  }

  cancelRecovery(entry: SecureRecoverableSend, approval: SecureSendRecoveryApproval): Promise<void> {
    return this.#run(core => cancelSend(core, entry, approval));
  }

  prepareInvitationRecovery(room: string): Promise<SecureInvitationReplacement | undefined> {
    return this.#run(core => prepareInvitationRecovery(core, room));
  }

  replaceInvitation(approval: SecureGenesisApproval, cards: readonly SecureDeviceCard[], now: number): Promise<void> {
    return this.#run(core => replaceInvitation(core, approval, cards, now));
  }

  flush(): Promise<void> {
    return this.#run(flushLocked);
  }

  /** Looks after all rooms. One that can't be followed doesn't keep the others from it. */
  synchronize(): Promise<void> {
    return this.#run(synchronizeRooms);
  }

  /** How many rooms this device can still take. */
  availableRoomSlots(): Promise<number> {
    return this.#run(async core => Math.max(0, SECURE_LOCAL_ROOM_CAPACITY - (await core.groups()).length));
  }

  roomDeliveryStatus(room: string): { blocked: boolean; reason?: string } {
    const reason = this.#core.deliveryBlocks.get(room);
    return reason === undefined ? { blocked: false } : { blocked: true, reason };
  }

  /** Whether the relay wouldn't take what waits for a room, as when somebody has blocked the owner. */
  isRefused(room: string): boolean {
    return this.#core.refusedRooms.has(room);
  }
}
