/*
 * Plays a whole phone in memory: a messaging engine on a disk that survives restarts, and the
 * traffic between that engine and the relay. The lower class counts disk writes and can let the
 * app die at a chosen one. The upper class sends every engine operation through `execute`, works
 * off the outbox, reads the room streams and fills `chats`. `begin` has to come first, as it sets
 * up the instance and publishes the first key packages. Queue entries are acknowledged after their
 * work is done, so that a step cut short is repeated.
 */
import { sha512 } from '@noble/hashes/sha2.js';
import { decodeBase64, encodeMediaBase64, encodeUtf8, hex, unhex } from '@/core/crypto/codecs';
import type {
  QueuedOutboxJob,
  SecureAdmission,
  SecureChatContext,
  SecureGenesis,
  SecureInitialTrust,
  SecureMember,
  SecureOperation,
  SecurePublicState,
  SecureRecoverableSend,
  SecureRecoveryArchiveRecord,
  SecureRecoveryGuard,
  SecureRelayEntry,
  SecureRoomState,
} from '@/native/secure-engine/records';
import { keyPackageBytes } from '@/native/secure-engine/signed-bytes';
import type { SecureMessagingModule, SecureMessagingStatus } from '@/native/secure-messaging';
import type { BlobTable } from '@/native/stand-ins/blob-table';
import { createMemoryBlobTable } from '@/native/stand-ins/blob-table.memory';
import { createSecureMessaging } from '@/native/stand-ins/secure-messaging';
import { createMemorySecrets } from '@/platform/secrets.memory';
import { securePublic } from './records/public-state';
import { type MemoryRelay, type RelayItem, RelayRefusal, readMetadata } from './relay.fixture';
import { secureContextKey, secureConversationId } from './trust/chat-context';
import { isSigned, parseSecureDeviceCard } from './trust/device-card';
import { secureAdmissionSigningBytes, secureGenesisFingerprint, secureGenesisSigningBytes } from './trust/genesis';
import { parseSecurePolicy } from './trust/policy';

const PASSES = 10;

/**
 * Maps the name of each list method of the module to what its entries are, so that `list` can type
 * its result by the name.
 */
type Lists = {
  pending: QueuedOutboxJob | SecureRelayEntry;
  recoverable: SecureRecoverableSend;
  recoveryArchive: SecureRecoveryArchiveRecord;
};

/** A phone whose disk outlives it. It can be killed at any write. */
export class MortalPhone {
  readonly disk = createMemoryBlobTable();
  readonly secrets = createMemorySecrets();
  /**
   * One flag object for each run of the app. It has to be set before `module` below, because
   * `start` reads it while the fields are being filled.
   */
  #life = { isOver: false };
  module: SecureMessagingModule = this.start();
  /**
   * Counts on through restarts, so `dies.at` is a number in the whole life of the phone: to die at
   * the next write, use `writes + 1`.
   */
  writes = 0;
  /** At which write the app dies: before it, or after it and before anybody hears of it. */
  dies: { at: number; isWritten: boolean } | undefined;

  /** The app begins anew with what the disk has. */
  restart(): void {
    // The old flag is set before it is replaced. An engine from before the restart still holds it,
    // and its late writes fail instead of reaching the disk of the new run.
    this.#life.isOver = true;
    this.#life = { isOver: false };
    this.dies = undefined;
    this.module = this.start();
  }

  get isDead(): boolean {
    return this.#life.isOver;
  }

  async write<Result>(work: () => Promise<Result>, life = this.#life): Promise<Result> {
    // The count rises even for a write that then fails. With `writes` at 4 and `dies.at` at 5,
    // this is the fatal one: if `isWritten` is false, `work` doesn't run; if it is true, the disk
    // has the change but the caller gets an error.
    const dies = ++this.writes === this.dies?.at && this.dies;
    if (dies && !dies.isWritten) life.isOver = true;
    if (life.isOver) throw new Error('The app was killed');
    const result = await work();
    if (dies) life.isOver = true;
    // Also catches a run that ended while `work` was under way, for instance through `restart`.
    if (life.isOver) throw new Error('The app was killed');
    return result;
  }

  /** One more engine on the same disk. */
  start(): SecureMessagingModule {
    // Kept in a constant so that this engine stays tied to its own run; reading `this.#life` at
    // each write would give it the flag of a later one.
    const life = this.#life;
    const disk: BlobTable = {
      ...this.disk,
      // Only `change` and `write` are counted and can kill the app; the rest of the table is
      // passed on as it is.
      change: (...change) => this.write(() => this.disk.change(...change), life),
      write: (...change) => this.write(() => this.disk.write(...change), life),
    };
    return createSecureMessaging(disk, this.secrets);
  }
}

/** A phone that exchanges its secure rooms with the relay, as the app does. */
export class SecurePhone extends MortalPhone {
  /** The relay gets the next message, but its answer doesn't come back. */
  losesAnswer = false;
  /** What the chats have got, in their order. */
  readonly chats = new Map<string, { id: string; text: string; from: string }[]>();

  constructor(
    readonly relay: MemoryRelay,
    readonly account: string,
  ) {
    super();
  }

  async status(): Promise<SecureMessagingStatus> {
    // A null from the module comes out as null, on which callers that take the result apart will
    // throw.
    return JSON.parse((await this.module.status(this.account)) ?? 'null');
  }

  async execute(
    operation: SecureOperation,
    trust: SecureInitialTrust | null = null,
    position: { room: string; seq: number } | null = null,
    guard: SecureRecoveryGuard | null = null,
  ): Promise<SecurePublicState> {
    // Instance and revision are read afresh for each operation. Two operations started together
    // could carry the same revision, which is why the methods here wait for one before they begin
    // the next.
    const { instance, revision } = await this.status();
    // Grounds that are absent stay null rather than becoming the text "null"; the `!` below only
    // quiets the compiler.
    const [first, second, third] = [trust, position, guard].map(ground => ground && JSON.stringify(ground));
    const text = JSON.stringify(operation);
    const result = await this.module.execute(this.account, instance, revision, text, first!, second!, third!);
    return securePublic(JSON.parse(result).public, this.account);
  }

  async list<Name extends keyof Lists>(name: Name, ...rest: unknown[]): Promise<Lists[Name][]> {
    const { instance } = await this.status();
    // The method is called without its module, so this works only with a module whose list methods
    // don't use `this`.
    const read = this.module[name] as (...call: unknown[]) => Promise<string>;
    return JSON.parse(await read(this.account, instance, ...rest));
  }

  waiting(): Promise<QueuedOutboxJob[]> {
    // `false` asks for outgoing jobs; `#deliver` passes `true` to get received messages from the
    // same method.
    return this.list('pending', false, null) as Promise<QueuedOutboxJob[]>;
  }

  async #acknowledge(queueId: string, archive = false): Promise<void> {
    const { instance } = await this.status();
    await this.module.acknowledge(this.account, instance, queueId, archive, 'published');
  }

  async begin(): Promise<SecureMember> {
    await this.module.beginInstance(this.account, false);
    await this.execute({ op: 'new_device', account: this.account });
    const accountId = this.account.slice(0, 32);
    const createdAt = Date.now();
    // The card is valid for seven days: 604,800,000 ms is 7 times 86,400,000.
    const times = { createdAt, expiresAt: createdAt + 604_800_000 };
    // The parsed card isn't kept. Parsing is here as a check, so a malformed card from the engine
    // stops the setup.
    parseSecureDeviceCard((await this.execute({ op: 'device_card', accountId, ...times })).deviceCard, createdAt);
    await this.#replenish();
    return this.member();
  }

  async #replenish(): Promise<void> {
    const { packagePool = [] } = await this.execute({ op: 'package_pool', target: 2, claimed: this.relay.claimed });
    for (const entry of packagePool) {
      // The whole pool is checked before any of it is published, so one bad signature keeps all of
      // it back.
      if (!isSigned(entry.signature, keyPackageBytes(entry), entry.signatureKey)) throw new Error('Badly signed');
    }
    this.relay.publish(packagePool);
  }

  async member(): Promise<SecureMember> {
    return (await this.status()).device!;
  }

  async rooms(): Promise<SecureRoomState[]> {
    return (await this.execute({ op: 'status' })).groups!;
  }

  async room(conversation: string): Promise<SecureRoomState | undefined> {
    return (await this.rooms()).find(room => room.conversation === conversation);
  }

  async create(context: SecureChatContext, others: SecureMember[]): Promise<string> {
    const own = await this.member();
    const conversation = secureConversationId(context);
    const members = [own, ...others];
    const policy = parseSecurePolicy({ conversation, members, administrators: [own.device], revision: 1 });
    // The signature can be left empty because `trustIn` doesn't read it: the digest covers the
    // signing bytes, which are known before the engine has signed anything.
    const trust = trustIn({ v: 3, context, policy, creator: own.device, signature: '' });
    // Packages are claimed for everybody but the own device, in the order of the parsed policy.
    const keyPackages = this.claim(policy.members.filter(({ device }) => device !== own.device));
    const { genesis } = await this.execute({ op: 'create', conversation, context, policy, keyPackages }, trust);
    // The genesis that the engine made must have the digest that was approved beforehand;
    // otherwise the room isn't the one agreed on.
    if (secureGenesisFingerprint(readMetadata(genesis)) !== trust.anchorDigest) throw new Error('Another genesis');
    return conversation;
  }

  claim(members: SecureMember[]): string[] {
    // Claiming uses packages up: the relay gives each out once and refuses with 404 when a device
    // has none left.
    return members.map(({ device }) => encodeMediaBase64(unhex(this.relay.claim(device).keyPackage)));
  }

  /** Whom it takes out first: letting others in is another change. */
  async changeMembers(conversation: string, wanted: SecureMember[]): Promise<void> {
    const held = (await this.room(conversation))!.policy;
    const isIn = (list: SecureMember[], id: string) => list.some(({ device }) => device === id);
    const staying = held.members.filter(({ device }) => isIn(wanted, device));
    // If anyone has to go, only the removal happens in this call. Holding A, B and C and wanting
    // A, B and D, the first call leaves A and B; a second with the same wish, made when that
    // change is in force, adds D.
    const members = staying.length < held.members.length ? staying : wanted;
    // Administrators who are taken out lose the role, and newcomers don't gain it.
    const administrators = held.administrators.filter(device => isIn(members, device));
    const policy = parseSecurePolicy({ conversation, members, administrators, revision: held.revision + 1 });
    const added = policy.members.filter(({ device }) => !isIn(held.members, device));
    if (added.length > 0) await this.execute({ op: 'add', conversation, policy, keyPackages: this.claim(added) });
    else await this.execute({ op: 'remove', conversation, policy });
  }

  async say(conversation: string, id: string, text = id): Promise<void> {
    const payload = encodeMediaBase64(encodeUtf8(text));
    await this.execute({ op: 'send', conversation, id, payload, notify: true });
  }

  /** Everything goes out and comes in. */
  async synchronize(): Promise<void> {
    // What waits goes out first, then all rooms are read, and the second flush sends whatever the
    // reading has put into the queue. The packages come last, since others may have claimed some
    // meanwhile.
    await this.flush();
    for (const conversation of this.relay.roomsOf((await this.member()).device)) await this.receive(conversation);
    await this.flush();
    await this.#replenish();
  }

  async receive(conversation: string): Promise<void> {
    const { device } = await this.member();
    // `through` can lie beyond the last item, as the stream leaves out invitations for other
    // devices. If the third of three entries is one of those, the items end at 2 while `through`
    // is 3.
    const { items, through } = this.relay.stream(conversation, device, await this.#cursor(conversation));
    for (const item of items) {
      // The place in the log travels with the operation, so that the engine gets the item and its
      // position together.
      const position = { room: conversation, seq: item.seq };
      if (item.kind === 'welcome') await this.#join(item, position);
      else await this.execute({ op: 'receive', conversation, wire: item.payload }, null, position);
      await this.#deliver();
    }
    const { instance } = await this.status();
    // The cursor is read again because the items just executed may have moved it. This step then
    // covers the entries that the stream left out.
    await this.module.advanceCursor(this.account, instance, conversation, await this.#cursor(conversation), through);
  }

  async #cursor(conversation: string): Promise<number> {
    // Relay numbers start at 1 and the stream gives what is greater than the cursor, so 0 means
    // everything.
    return (await this.status()).cursors?.find(({ room }) => room === conversation)?.seq ?? 0;
  }

  async #join({ payload: welcome, metadata }: RelayItem, position: { room: string; seq: number }): Promise<void> {
    const { genesis = null, admission = null } = readMetadata(metadata);
    const { policy } = genesis ?? admission!;
    const invitation = { conversation: position.room, policy, genesis, admission, welcome };
    // Trust is derived from the same genesis or admission that the invitation brought, so joining
    // needs no approval from outside.
    await this.execute({ op: 'join', ...invitation }, trustIn(genesis ?? admission!), position);
  }

  /** Hands what was received to the chats, which take a repeated message once. */
  async #deliver(): Promise<void> {
    for (const entry of (await this.list('pending', true, null)) as SecureRelayEntry[]) {
      const { conversation, sender, payload } = entry.message;
      const chat = this.chats.get(conversation) ?? [];
      this.chats.set(conversation, chat);
      const message = { id: entry.id, text: new TextDecoder().decode(decodeBase64(payload)), from: sender.account };
      // Storing comes before acknowledging. If the app dies between the two, the entry is listed
      // again and this check keeps it from showing twice. The sender counts too, as two accounts
      // may use the same id.
      if (!chat.some(held => held.id === message.id && held.from === message.from)) chat.push(message);
      await this.#acknowledge(entry.queueId, true);
    }
  }

  async flush(): Promise<void> {
    await this.#deliver();
    // The queue must be found empty at the start of one of ten passes, so at most nine rounds of
    // sending can precede a normal return; after a tenth it throws without looking again.
    for (let pass = 0; pass < PASSES; pass++) {
      // Leaving and closing move on only when nothing waits. That may queue new jobs, which is why
      // the list is read once more below.
      if ((await this.waiting()).length === 0) await this.#progressLifecycles();
      const jobs = await this.waiting();
      if (jobs.length === 0) return;
      for (const job of jobs) await this.#send(job);
    }
    throw new Error('The outbox never empties');
  }

  async #progressLifecycles(): Promise<void> {
    for (const { conversation, lifecycle, active, pendingCommit } of await this.rooms()) {
      const isEnding = lifecycle?.state === 'leaving' || lifecycle?.state === 'closing';
      // A room with a commit under way has to settle that first, and one that is neither active
      // nor ending has nothing to move on.
      if (pendingCommit || !(active || isEnding)) continue;
      await this.execute({ op: isEnding ? 'refresh_lifecycle' : 'commit_leave', conversation });
    }
  }

  async #send(job: QueuedOutboxJob): Promise<void> {
    const { conversation, id, kind } = job;
    const { genesis, lifecycle } = readMetadata(job.metadata);
    // Has to come before `append`, which expects the room to exist. For a known room the relay
    // does nothing, so sending again does no harm.
    if (genesis) this.relay.create(genesis);
    try {
      // The current length of the log is passed as the expected place, so a 409 here comes from an
      // outdated epoch, not from the position.
      const seq = this.relay.append(await this.member(), job, this.relay.rooms.get(conversation)!.items.length);
      if (this.losesAnswer) {
        // Cleared first, so just one answer is lost. The error isn't a refusal and leaves `flush`
        // with the job still queued; on the next try the relay recognizes the message and returns
        // its first place.
        this.losesAnswer = false;
        throw new Error('The connection broke off');
      }
      if (kind === 'commit') await this.execute({ op: 'ack_commit', conversation, id });
      if (lifecycle?.action === 'close') {
        // The stream is read up to date, with the closing message in it, before the engine is told
        // at which place the room was closed.
        await this.receive(conversation);
        await this.execute({ op: 'ack_close', conversation, id, seq });
      }
    } catch (error) {
      if (!(error instanceof RelayRefusal)) throw error;
      // The refused commit is dropped before the stream is read, so that it isn't in the way of
      // the one that the relay took instead.
      if (kind === 'commit') await this.execute({ op: 'discard_commit', conversation, id });
      await this.receive(conversation);
      if (lifecycle && kind !== 'commit') await this.execute({ op: 'refresh_lifecycle', conversation });
      else if (kind !== 'commit' && (await this.room(conversation))?.active) return this.#writeAnew(job);
    }
    // Reached by accepted jobs, but also by discarded commits, refreshed lifecycle messages and
    // messages to a room that is no longer active; those last ones aren't sent again.
    await this.#acknowledge(job.queueId);
  }

  /** An invitation has changed by itself when the commit that was in its way came in. */
  async #writeAnew({ queueId, conversation, kind }: QueuedOutboxJob): Promise<void> {
    if (kind === 'welcome') return;
    // Read after `receive` has caught up, so that epoch, digest and policy are those of the room
    // as it now stands.
    const { epoch, policyDigest, policy } = (await this.room(conversation))!;
    const entry = (await this.list('recoverable', conversation)).find(({ job }) => job.queueId === queueId)!;
    const recoveryAttempt = hex(crypto.getRandomValues(new Uint8Array(16)));
    const guard = { ...guardOf(entry, recoveryAttempt, { epoch, policyDigest }), approvedPolicy: policy };
    // The guard and the operation name the same epoch, policy digest and attempt; change them
    // together.
    const expected = { expectedEpoch: epoch, expectedPolicyDigest: policyDigest, recoveryAttempt };
    const old = { oldWireId: entry.job.id, oldWireDigest: entry.wireDigest };
    // `originalSend` is spread first so that `op` and the expectations replace whatever it holds
    // under those names.
    await this.execute({ ...entry.originalSend!, op: 'recover_send', ...expected, ...old }, null, null, guard);
  }
}

export function guardOf(
  { job, wireDigest }: SecureRecoverableSend,
  operation: string,
  { epoch, policyDigest }: Pick<SecureRoomState, 'epoch' | 'policyDigest'>,
): SecureRecoveryGuard {
  return { v: 3, kind: job.kind, operation, oldQueueId: job.queueId, oldWireDigest: wireDigest, epoch, policyDigest };
}

/** What stands behind an approval of the room. */
export function trustIn(anchor: SecureGenesis | SecureAdmission): SecureInitialTrust {
  const { context, policy, creator, attempt } = anchor;
  // Only an admission has `previousEpoch`, and this alone decides which signing bytes are hashed
  // and which kind is named below.
  const isAdmission = 'previousEpoch' in anchor;
  const bytes = isAdmission
    ? secureAdmissionSigningBytes(anchor)
    : secureGenesisSigningBytes(context, policy, creator, attempt);
  // The creator must be among the members of the policy, or looking up its signature key throws.
  return {
    v: 3,
    contextKey: secureContextKey(context),
    room: policy.conversation,
    anchorKind: isAdmission ? 'admission' : 'genesis',
    anchorDigest: hex(sha512(bytes)),
    creatorDevice: creator,
    creatorSignatureKey: policy.members.find(member => member.device === creator)!.signatureKey,
    verification: 'automatic',
    challenges: [],
  };
}
