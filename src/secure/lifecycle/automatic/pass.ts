import type { Identity } from '@/core/crypto/identity';
import type { Contact } from '@/model/contacts/contact-record';
import { isSameMember } from '@/native/secure-engine/policies';
import type { SecureDeviceCard, SecureMember } from '@/native/secure-engine/records';
import type { SecureMessagingStatus } from '@/native/secure-messaging';
import type { ServerClient } from '@/net/api/client/server-client';
import type { RandomSource } from '@/platform/random';
import type { ChatLease } from '@/secure/protocol/chat/chat-lease';
import type { SecureRelayRoom } from '@/secure/protocol/coordinator/contracts';
import type { SecureConversationCoordinator } from '@/secure/protocol/coordinator/coordinator';
import type { SecureMessagingBridge } from '@/secure/protocol/engine/bridge';
import { secureContextKey } from '@/secure/protocol/trust/chat-context';
import type { SecureDeviceApproval } from '@/secure/protocol/trust/device-approval';
import { demandAutomatic } from './failures';
import type { AutomaticSecureIntent } from './intents';
import type { DeviceProofs, SentChallenge } from './proofs';

/** What chats become secure with. */
export type AutomaticTools = {
  readonly owner: string;
  /** Ends when another profile is opened, or the profile's chats are closed. */
  readonly lease: ChatLease;
  readonly store: Pick<SecureMessagingBridge, 'status' | 'beginChallenge'>;
  readonly proofs: DeviceProofs;
  readonly random: RandomSource;
  /** Whether nobody knows of any secure chat of the owner: then there is nothing that a new phone would have to recover. */
  isUnused(status: SecureMessagingStatus): Promise<boolean>;
  session(): Promise<AutomaticSession>;
  contacts(): Promise<readonly Contact[]>;
  intents(): Promise<readonly AutomaticSecureIntent[]>;
};

export type AutomaticSession = {
  readonly client: ServerClient;
  readonly coordinator: SecureConversationCoordinator;
};

/** The device of a contact that has shown to be theirs. `nonce` is that of the question. */
export type ProvenDevice = { card: SecureDeviceCard; approval: SecureDeviceApproval; nonce: string };

/** A room as the relay lists it. What founded it is the relay's word, until it has been compared. */
export type ListedRoom = SecureRelayRoom & { readonly genesis?: unknown };

type Start = {
  readonly session: AutomaticSession;
  readonly identity: Identity;
  readonly card: SecureDeviceCard;
  readonly instance: string;
  readonly rooms: readonly ListedRoom[];
  readonly contacts: readonly Contact[];
  readonly intents: readonly AutomaticSecureIntent[];
};

/** One look after the chats of a profile: what is known, and what was found out on the way. */
export class AutomaticPass {
  /** Questions of this device that can still be answered. */
  asked: SentChallenge[] = [];
  /** Chats that need a decision, by the keys of their contexts. */
  readonly due = new Set<string>();
  /** By account and device. */
  readonly proven = new Map<string, ProvenDevice>();
  readonly cards = new Map<string, Promise<readonly SecureDeviceCard[]>>();
  readonly intents: ReadonlyMap<string, AutomaticSecureIntent>;
  readonly own: SecureMember;
  readonly client: ServerClient;
  readonly relay: ReturnType<ServerClient['secureMessagingRelay']>;
  #freeRooms: number | undefined;

  constructor(
    readonly tools: AutomaticTools,
    readonly start: Start,
  ) {
    const { account, device, signatureKey } = start.card;
    this.own = { account, device, signatureKey };
    this.intents = new Map(start.intents.map(intent => [secureContextKey(intent.context), intent]));
    this.client = start.session.client;
    this.relay = this.client.secureMessagingRelay();
  }

  /** The engine's status, as long as this device is the one that the pass began with. */
  async still(): Promise<SecureMessagingStatus> {
    const { lease, store, owner } = this.tools;
    const status = await lease.wait(store.status(owner));
    demandAutomatic(isWorking(status, this.start.instance, this.own), 'AUTOMATIC_RECOVERY_REQUIRED');
    return status!;
  }

  async wait<Result>(work: Promise<Result>): Promise<Result> {
    const result = await work;
    await this.still();
    return result;
  }

  async freeRooms(): Promise<number> {
    this.#freeRooms ??= await this.wait(this.start.session.coordinator.availableRoomSlots());
    return this.#freeRooms;
  }

  takeRoom(): void {
    if (this.#freeRooms !== undefined) this.#freeRooms--;
  }

  /** The chat with an account: the group that is named, or the personal one. */
  intentWith(account: string, groupId: unknown): AutomaticSecureIntent | undefined {
    return this.start.intents.find(({ context, accounts }) => {
      const isNamed = context.kind === 'group' ? context.groupId === groupId : groupId === undefined;
      return isNamed && accounts.includes(account);
    });
  }

  contact(account: string): Contact | undefined {
    return this.start.contacts.find(({ publicKey }) => publicKey === account);
  }

  /** People may have changed the chat since the pass began. */
  async requireSameIntent(intent: AutomaticSecureIntent): Promise<void> {
    const key = secureContextKey(intent.context);
    const current = (await this.tools.intents()).find(({ context }) => secureContextKey(context) === key);
    demandAutomatic(JSON.stringify(current) === JSON.stringify(intent), 'AUTOMATIC_LOCAL_INTENT_CHANGED');
    await this.still();
  }
}

export function isWorking(status: SecureMessagingStatus | null, instance: string, own: SecureMember): boolean {
  return (
    status?.ready === true &&
    !status.legacyBlocked &&
    status.instance === instance &&
    status.device !== undefined &&
    isSameMember(status.device, own)
  );
}

export function isSecure({ fences }: SecureMessagingStatus, { context }: AutomaticSecureIntent): boolean {
  const key = secureContextKey(context);
  return fences.some(({ contextKey }) => contextKey === key);
}

export function groupOf({ context }: AutomaticSecureIntent): string | undefined {
  return context.kind === 'group' ? context.groupId : undefined;
}
