/*
 * Turns calls that carry JSON text into operations on an owner's secure state, and hands the
 * results back, mostly as JSON text. Each method of the engine runs its work on a draft that
 * `change` supplies for one owner and instance. Operations and recovery cancellations also go
 * through `revise`, which checks the caller's revision first. An operation passes from `execute`
 * to `answerOf`, and on to `perform` if it has nothing of its own to tell. Grounds are parsed up
 * front, but are demanded only by the operations that need them.
 */
import type { SecureMessagingModule } from '../secure-messaging';
import { acceptCommit, addMembers, changeRole, commitLeaves, refuseCommit, removeMembers, renewKeys } from './commits';
import { beginChallenge, deviceCard, newDevice, ownMember, packagePool } from './devices';
import { createRoom, joinRoom } from './founding';
import { closeRoom, confirmClose, refreshLifecycle, requestLeave, sendMessage } from './messages';
import { isSamePolicy, readPolicy } from './policies';
import { inbox, outbox, recoveryArchive } from './queues';
import { receive } from './receiving';
import type { SecureInitialTrust, SecureOperation, SecurePublicState, SecureRecoveryGuard } from './records';
import { cancelSend, endCancelled, prepareReplacement, recoverable, recoverSend, replaceUnpublished } from './recovery';
import { activeRoom, cursorOf, moveCursor, roomStates } from './rooms';
import { createStates, type Draft, type Tools } from './state';

/** What some operations stand on: an approval of the owner, an item of the relay, a decision about a recovery. */
type Grounds = {
  /**
   * Needed by `create` and `join`, which fail without it.
   */
  trust: SecureInitialTrust | null;
  /**
   * Needed by `join` and `receive`. Its room must be the one that the operation concerns.
   */
  position: { room: string; seq: number } | null;
  guard: SecureRecoveryGuard | null;
};

export type SecureEngine = Omit<SecureMessagingModule, 'beginInstance' | 'status' | 'retire'>;

/**
 * Holds the secure rooms of owners who have a device. An operation is one write, which is finished before its answer is given: so
 * nothing leaves the device that it could forget, and no key seals a second message.
 */
export function createSecureEngine(tools: Tools): SecureEngine {
  // Shared by all methods below, so that each of them reaches the state the same way.
  const change = createStates(tools);

  /** Fails unless the caller knows the newest revision. */
  function revise<Answer>(
    owner: string,
    instance: string,
    revision: number,
    work: (draft: Draft) => Promise<Answer>,
  ): Promise<{ revision: number; answer: Answer }> {
    return change(owner, instance, async draft => {
      // Comes before the work, so a caller with an outdated view changes nothing.
      if (draft.status.revision !== revision) throw new Error('REVISION_CONFLICT');
      const answer = await work(draft);
      // Work that leaves the draft as it was keeps the revision. From revision 7, a changing
      // operation answers 8, and repeating it with 7 is a conflict; a mere query answers 7 again,
      // and the caller can go on with that.
      if (draft.isChanged) draft.status = { ...draft.status, revision: revision + 1 };
      return { revision: draft.status.revision, answer };
    });
  }

  return {
    async execute(owner, instance, revision, operationText, trust, position, guard) {
      // Parsed before `revise`, so malformed text fails before a draft is opened.
      const operation: SecureOperation = JSON.parse(operationText);
      const grounds: Grounds = { trust: parsed(trust), position: parsed(position), guard: parsed(guard) };
      const { answer, ...state } = await revise(owner, instance, revision, async draft => {
        const told = await answerOf(draft, operation, grounds);
        // The own device is read after the operation has run, because `new_device` has only just
        // set it then. Any other operation on a state without a device fails here at the latest.
        return { operation: operation.op, device: ownMember(draft), ...told };
      });
      return JSON.stringify({ instance, ...state, public: answer });
    },

    advanceCursor: (owner, instance, room, current, next) =>
      change(owner, instance, async draft => {
        // Moves forward only, and only from the place that the caller knows. With the cursor at 5,
        // a call with 5 and 8 moves it to 8; the same call again finds 8 instead of 5 and does
        // nothing. Either way the caller gets the status, not an error.
        if (cursorOf(draft, room) === current && next > current) moveCursor(draft, room, next);
        return JSON.stringify(draft.status);
      }),

    beginChallenge: (owner, instance, peer) =>
      change(owner, instance, async draft => JSON.stringify(await beginChallenge(draft, peer))),

    pending: (owner, instance, archive, room) =>
      change(owner, instance, async draft => {
        // Inbox entries are given whole, but of an outbox message only its job.
        const waiting = archive
          ? await inbox.list(draft, room)
          : (await outbox.list(draft, room)).map(message => message.job);
        return JSON.stringify(waiting);
      }),

    // `archive` must be the same as in the call to `pending` that gave the entry, since it selects
    // the queue.
    acknowledge: (owner, instance, queueId, archive) =>
      change(owner, instance, draft => (archive ? inbox : outbox).drop(draft, queueId)),

    recoverable: (owner, instance, room) =>
      change(owner, instance, async draft => JSON.stringify(await recoverable(draft, room))),

    recoveryArchive: (owner, instance) =>
      change(owner, instance, async draft => JSON.stringify(await recoveryArchive.list(draft))),

    acknowledgeRecoveryArchive: (owner, instance, id) =>
      change(owner, instance, draft => recoveryArchive.drop(draft, id)),

    async cancelRecovery(owner, instance, revision, cancellation) {
      // Parsed inside the work, so an outdated revision is reported before malformed text.
      const work = (draft: Draft) => endCancelled(draft, JSON.parse(cancellation));
      return JSON.stringify({ instance, ...(await revise(owner, instance, revision, work)) });
    },
  };
}

function parsed<Ground>(text: string | null): Ground | null {
  return text === null ? null : JSON.parse(text);
}

/**
 * Evaluated as an argument, so an operation that lacks its ground fails before its own function
 * starts.
 */
function required<Ground>(ground: Ground | null): Ground {
  if (ground === null) throw new Error('SECURE_GROUNDS_MISSING');
  return ground;
}

/**
 * Gives the relay's sequence number, once the position is known to belong to this conversation. A
 * position of room `a` with 4 gives 4 for conversation `a`, and an error for any other.
 */
function placeIn(conversation: string, position: Grounds['position']): number {
  const { room, seq } = required(position);
  if (room !== conversation) throw new Error('SECURE_ROOM_MISMATCH');
  return seq;
}

/** What the operations tell that are asked for their answer. */
async function answerOf(
  draft: Draft,
  operation: SecureOperation,
  grounds: Grounds,
): Promise<Partial<SecurePublicState>> {
  if ('policy' in operation) {
    const policy = readPolicy(operation.policy);
    // The operations go on to use `operation.policy`, not the policy read here. So the two have to
    // agree, or something that `readPolicy` doesn't take over could slip through.
    if (!policy || !isSamePolicy(policy, operation.policy)) throw new Error('SECURE_POLICY_INVALID');
  }
  switch (operation.op) {
    case 'device_card':
      return { deviceCard: await deviceCard(draft, operation) };
    case 'package_pool':
      return { packagePool: await packagePool(draft, operation) };
    case 'status':
      return { groups: await roomStates(draft) };
    case 'create':
      return { genesis: await createRoom(draft, operation, required(grounds.trust)) };
    case 'cancel_send':
      return { cancellation: await cancelSend(draft, operation, required(grounds.guard)) };
    case 'prepare_replace_unpublished':
      return { replacement: await prepareReplacement(draft, operation, required(grounds.guard)) };
    case 'replace_unpublished':
      return { genesis: await replaceUnpublished(draft, operation, required(grounds.guard)) };
    default:
      await perform(draft, operation, grounds);
      return {};
  }
}

/**
 * What `answerOf` leaves over. The pattern covers both `replace_unpublished` and
 * `prepare_replace_unpublished`, as `${string}` may be empty. An operation that gets its own case
 * in `answerOf` has to be excluded here, too.
 */
type Silent = Exclude<
  SecureOperation,
  { op: 'device_card' | 'package_pool' | 'status' | 'create' | 'cancel_send' | `${string}replace_unpublished` }
>;

async function perform(draft: Draft, operation: Silent, { trust, position, guard }: Grounds): Promise<void> {
  switch (operation.op) {
    case 'new_device':
      return newDevice(draft, operation.account);
    case 'join':
      // The conversation is taken from the trust, which therefore has to be there before the
      // position can be compared with it.
      return joinRoom(draft, operation, required(trust), placeIn(required(trust).room, position));
    case 'send':
      return sendMessage(draft, operation);
    case 'receive':
      return receive(draft, operation, placeIn(operation.conversation, position));
    case 'self_update':
      return renewKeys(draft, operation.conversation);
    case 'add':
      return addMembers(draft, operation);
    case 'remove':
      return removeMembers(draft, operation);
    case 'update_policy':
      return changeRole(draft, operation);
    case 'commit_leave':
      // Whether anybody was taken out isn't told: the boolean is dropped.
      await commitLeaves(draft, await activeRoom(draft, operation.conversation));
      return;
    case 'ack_commit':
      return acceptCommit(draft, operation.conversation, operation.id);
    case 'discard_commit':
      return refuseCommit(draft, operation.conversation, operation.id);
    case 'request_leave':
      return requestLeave(draft, operation.conversation, operation.id);
    case 'close':
      return closeRoom(draft, operation.conversation, operation.id);
    case 'ack_close':
      return confirmClose(draft, operation.conversation, operation.id, operation.seq);
    case 'refresh_lifecycle':
      return refreshLifecycle(draft, operation.conversation);
    case 'recover_send':
      return recoverSend(draft, operation, required(guard));
    default:
      // The operation comes from parsed text, so its type doesn't rule out an unknown `op` at run
      // time.
      throw new Error('SECURE_OPERATION_UNKNOWN');
  }
}
