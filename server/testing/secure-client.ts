/*
 * Runs the secure chats of one person against a server, with the app's own coordinator in charge.
 * The coordinator reaches the engine through the bridge, and the server through a relay whose
 * requests pass `network` and then the person's `request`. What it reports back goes through
 * `write` into plain arrays that a test reads afterwards. Changes of members or of the group first
 * take a checkpoint, then approve the change as this device, and only then hand it to the
 * coordinator. `begin` passes on the person's account id, so it has to follow registration.
 */
import { decodeBase64, decodeUtf8 } from '@/core/crypto/codecs';
import type { SecureChatContext, SecureMember, SecurePolicy } from '@/native/secure-engine/records';
import { ServerRequestError } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import { secureRelayOperations } from '@/net/api/operations/secure-relay';
import type { SecureUndelivered } from '@/secure/protocol/chat/received-message';
import type { SecureMessagingRelay } from '@/secure/protocol/coordinator/contracts';
import { SecureConversationCoordinator } from '@/secure/protocol/coordinator/coordinator';
import { SecureConversationError } from '@/secure/protocol/coordinator/error';
import { createSecureMessagingBridge } from '@/secure/protocol/engine/bridge';
import { approveDevices, createSecureRoom, joinSecureRoom } from '@/secure/protocol/room-steps.fixture';
import { MortalPhone } from '@/secure/protocol/secure-phone.fixture';
import { approveSecureGroupLifecycle, type SecureGroupChange } from '@/secure/protocol/trust/group-lifecycle';
import { approveSecureMembership } from '@/secure/protocol/trust/membership';
import { randomHex, type TestPerson } from './test-person';

type Message = { room: string; id: string; from: string; text: string };

/** A phone of a person whose chats are secure, with an engine and a disk of its own. */
export class SecureClient extends MortalPhone {
  /** What the chats have stored: it stays when the app is killed. */
  readonly history: Message[] = [];
  /**
   * These lists keep reports in the order in which the callbacks ran. Unlike `history` they drop
   * no repeats, so a report that comes twice is seen twice.
   */
  readonly published: string[] = [];
  readonly failures: SecureUndelivered[] = [];
  readonly recoveries: string[] = [];
  /** Paths of the requests that it has made. */
  readonly requests: string[] = [];
  /** What happens to a request on its way. */
  network: (send: () => Promise<Response>, path: string) => Promise<Response> = send => send();
  /**
   * Gets a function instead of the module itself, so that the bridge isn't tied to the one that
   * was there when this field was set.
   */
  readonly bridge = createSecureMessagingBridge(() => this.module);
  /**
   * Replaced by `restart`, so a test should reach it through the phone and not keep a reference
   * across a restart.
   */
  coordinator: SecureConversationCoordinator;

  /**
   * Field initializers run as soon as `super()` returns, so the bridge and the relay exist by the
   * time `#open` passes them on.
   */
  constructor(readonly person: TestPerson) {
    super();
    this.coordinator = this.#open();
  }

  get account(): string {
    return this.person.key;
  }

  /**
   * The old coordinator is closed before the phone restarts and the new one is opened after it, so
   * that no two of them work on one engine.
   */
  override restart(): void {
    this.coordinator.close();
    super.restart();
    this.coordinator = this.#open();
  }

  #open(): SecureConversationCoordinator {
    return new SecureConversationCoordinator(this.account, this.bridge, this.relay, {
      beforeMigration: async () => (await this.status())!,
      save: entry =>
        this.write(async () => {
          const { conversation: room, sender, payload } = entry.message;
          const { text } = JSON.parse(decodeUtf8(decodeBase64(payload)));
          const message = { room, id: entry.id, from: sender.account, text };
          // An entry may be saved again after a kill, and must not show up twice. Both id and
          // sender have to match: the same id from two accounts makes two messages.
          const isKnown = this.history.some(known => known.id === message.id && known.from === message.from);
          if (!isKnown) this.history.push(message);
        }),
      published: id => this.write(async () => void this.published.push(id)),
      failed: failure => this.write(async () => void this.failures.push(failure)),
      recovery: ({ receipt }) => this.write(async () => void this.recoveries.push(receipt.disposition)),
      personalWithdrawal: async () => false,
    });
  }

  /** As far as secure chats need it. */
  readonly client = this.#client();
  /**
   * Has to stand below `client`, as fields are set in the order in which they are written.
   */
  readonly relay: SecureMessagingRelay & { devices(account: string): Promise<unknown> } =
    this.client.secureMessagingRelay();

  /**
   * The cast hides that this is only a part of a client: a call to anything not listed here
   * compiles, but fails when it runs.
   */
  #client(): ServerClient {
    const client = {
      ...secureRelayOperations,
      hasScopedRoomDirectory: true,
      contactCodes: async () => ({ accountId: this.person.accountId }),
      request: async (path: string, body?: object) => {
        // Noted before the network has its say, so requests that it drops count too. The prefix
        // and the query go: `/api/secure-messaging/v3/x?y=1` is kept as `x`.
        this.requests.push(path.replace('/api/secure-messaging/v3/', '').replace(/\?.*/, ''));
        // Without a body this is undefined, and the request becomes a GET.
        const init = body && { method: 'POST', body: JSON.stringify(body) };
        // `network` gets the sending as a function, so a test can skip it, repeat it, or throw
        // once the server has already acted.
        const response = await this.network(() => this.person.request(path, init), path);
        const reply = await response.json();
        // The body is read before the status is looked at, because a refusal carries its reason in
        // `error`.
        if (!response.ok) throw new ServerRequestError(reply.error, response.status);
        return reply;
      },
    };
    return client as unknown as ServerClient;
  }

  async begin(): Promise<void> {
    await this.coordinator.initialize(this.person.accountId, Date.now());
  }

  status() {
    return this.bridge.status(this.account);
  }

  async member(): Promise<SecureMember> {
    return (await this.status())!.device!;
  }

  /**
   * Approvals are made with the instance from the engine's status, not with `person.instance`.
   */
  async #instance(): Promise<string> {
    return (await this.status())!.instance;
  }

  async create(context: SecureChatContext, others: readonly SecureClient[]): Promise<string> {
    return createSecureRoom(this, context, await Promise.all(others.map(other => other.member())));
  }

  join(context: SecureChatContext): Promise<void> {
    return joinSecureRoom(this, context);
  }

  /**
   * Passing an `id` that was used before lets a test send the same message again.
   */
  async say(room: string, text: string, id = randomHex(32)): Promise<string> {
    await this.coordinator.send(room, id, { text });
    return id;
  }

  /**
   * `change` returns the whole list of members, not just the additions. If revision 4 has devices
   * A and B and it returns A and C, then the next policy has revision 5, C's account is approved,
   * and B is gone from the administrators too.
   */
  async changeMembers(room: string, change: (policy: SecurePolicy) => SecureMember[]): Promise<void> {
    const checkpoint = await this.coordinator.checkpoint(room);
    const { policy } = checkpoint;
    // `change` must build a new array. If it pushed into `policy.members`, the newcomers would
    // already be known there and nobody would be approved.
    const members = change(policy);
    // Compared by device and not by account, so a further device of somebody who is already in
    // needs approval as well.
    const isNew = ({ device }: SecureMember) => !policy.members.some(known => known.device === device);
    const isIn = (device: string) => members.some(member => member.device === device);
    const administrators = policy.administrators.filter(isIn);
    const next = { ...policy, members, administrators, revision: policy.revision + 1 };
    const { cards, approvals } = await approveDevices(
      this,
      members.filter(isNew).map(({ account }) => account),
    );
    const own = await this.member();
    const approval = approveSecureMembership(checkpoint, next, approvals, own, await this.#instance());
    await this.coordinator.changeMembers(room, approval, cards, Date.now());
  }

  async changeGroup(room: string, groupId: string, change: SecureGroupChange): Promise<void> {
    const checkpoint = await this.coordinator.prepareGroupLifecycle(room);
    const own = await this.member();
    const id = randomHex(32);
    const approval = approveSecureGroupLifecycle(groupId, id, change, checkpoint, own, await this.#instance());
    await this.coordinator.groupLifecycle(room, approval);
  }

  /** As the app does again and again. A room that waits for its approval stops nothing. */
  async synchronize(): Promise<void> {
    // Only the one expected code is swallowed; any other error still fails the test.
    await this.coordinator.synchronize().catch(error => {
      if (!(error instanceof SecureConversationError && error.code === 'SECURE_INVITATION_APPROVAL_REQUIRED'))
        throw error;
    });
  }

  /** What still has to leave. */
  async waiting(): Promise<unknown[]> {
    return this.bridge.pending(this.account, await this.#instance());
  }

  textsIn(room: string): string[] {
    return this.history.filter(message => message.room === room).map(({ text }) => text);
  }
}
