import { isIdentifier, isIntegerWithin, isRecord, type UnknownRecord } from '@/basics/record-checks';
import { readSecureMessagingStatus } from '@/native/secure-messaging';
import type { LegacyWriteContext } from './legacy-write-context';
import { SECURE_MESSAGING_REQUIRED } from './secure-switches';
import { type ChatRecovery, isUnusedChatRecovery, providedChatRecovery } from './unused-recovery';

/** The chat has moved to the secure protocol: what was meant for it must not leave in the ordinary way. */
export class LegacyWriteBlockedError extends Error {
  constructor() {
    super('Этот диалог уже защищён новым шифрованием. Старый способ отправки отключён.');
    this.name = 'LegacyWriteBlockedError';
  }
}

/** Whether a check of the fence lets something pass. That it couldn't be made is a failure. */
export async function passesFence(check: Promise<unknown>): Promise<boolean> {
  try {
    await check;
    return true;
  } catch (failure) {
    if (failure instanceof LegacyWriteBlockedError) return false;
    throw failure;
  }
}

type GroupContext = Extract<LegacyWriteContext, { kind: 'group' }>;
type PeerContext = Extract<LegacyWriteContext, { kind: 'peer' }>;

/** Whether a profile that is blocked as a whole may use its ordinary chats all the same. */
type Release = (status: UnknownRecord) => boolean | Promise<boolean>;

const MOST_RECIPIENTS = 1000;

/**
 * Decides from the secure engine's status of a profile what may still leave, and come in, in the ordinary way. A check resolves
 * when it may; it throws `LegacyWriteBlockedError` when it may not, and a code for arguments or a status that make no sense.
 */
export function createLegacyWriteFence(
  readStatus: (owner: string) => Promise<unknown>,
  required = false,
  allowRecovery: ChatRecovery['allow'] = async () => false,
  readRecoveryOrigin: ChatRecovery['readOrigin'] = async () => undefined,
) {
  /** The status that decides about `context`. */
  async function statusFor(owner: string, context: LegacyWriteContext): Promise<UnknownRecord | null> {
    if (!isRecord(context) || !['peer', 'group', 'audience'].includes(context.kind)) {
      throw new Error('INVALID_LEGACY_CONTEXT');
    }
    if (!isIdentifier(owner, 64)) throw new Error('INVALID_LEGACY_OWNER');
    return parseStatus(await readStatus(owner), owner);
  }

  /** Nothing leaves once every chat must be secure, nor ever to somebody who shares a secure chat with the owner. */
  async function requireMayLeave(owner: string, context: LegacyWriteContext, release: Release): Promise<void> {
    const status = await statusFor(owner, context);
    if (required) throw new LegacyWriteBlockedError();
    if (status === null) return;
    await requireOpenProfile(status, release);
    if (isFenced(owner, context, status)) throw new LegacyWriteBlockedError();
  }

  /**
   * What was sent to this device may come into its chat until that very chat is a secure one. Whoever hasn't got one yet can write
   * in no other way, whatever this device must do.
   */
  async function requireMayComeIn(owner: string, context: LegacyWriteContext, release: Release): Promise<void> {
    const status = await statusFor(owner, context);
    if (status === null) return;
    await requireOpenProfile(status, release);
    if (isSecureChat(owner, context, status)) throw new LegacyWriteBlockedError();
  }

  return {
    /** The check of every ordinary write. `origin` is the server that it goes to. */
    assertLegacyWrite: (owner: string, context: LegacyWriteContext, origin?: string) =>
      requireMayLeave(owner, context, status => allowRecovery(owner, status, origin)),

    /** The check of every ordinary message that comes. */
    assertLegacyReception: (owner: string, context: PeerContext, origin?: string) =>
      requireMayComeIn(owner, context, status => allowRecovery(owner, status, origin)),

    /** For what is only kept on the device until it is sent: asks no server. */
    assertLegacyStaging: (owner: string, context: LegacyWriteContext) =>
      requireMayLeave(owner, context, status => isUnusedChatRecovery(owner, status)),

    /**
     * `assertLegacyReception` for groups. Their messages are added inside the chat's lock, where no server can be asked. Gives back
     * the check for inside: it holds as long as the server, and the state of the engine, are those of the first one.
     */
    async prepareLegacyGroupArchive(owner: string, context: GroupContext, origin?: string) {
      let released: { origin: string | undefined; instance: unknown; revision: unknown } | undefined;
      await requireMayComeIn(owner, context, async status => {
        const server = origin ?? (await readRecoveryOrigin());
        if (!(await allowRecovery(owner, status, server))) return false;
        released = { origin: server, instance: status.instance, revision: status.revision };
        return true;
      });
      const { groupId } = context;
      return async (current: GroupContext): Promise<void> => {
        if (current.groupId !== groupId || (released && (await readRecoveryOrigin()) !== released.origin)) {
          throw new LegacyWriteBlockedError();
        }
        const isReleased = (status: UnknownRecord) =>
          released !== undefined &&
          isUnusedChatRecovery(owner, status) &&
          status.instance === released.instance &&
          status.revision === released.revision;
        await requireMayComeIn(owner, current, isReleased);
      };
    },
  };
}

/** A profile that is blocked as a whole takes part in no ordinary chat, unless it is released. */
async function requireOpenProfile(status: UnknownRecord, release: Release): Promise<void> {
  if (!status.legacyBlocked && !status.requiresVerification) return;
  const isReleased = status.unusedRecovery === true && (await release(status)) === true;
  if (!isReleased) throw new LegacyWriteBlockedError();
}

function parseStatus(status: unknown, owner: string): UnknownRecord | null {
  if (status === null) return null;
  if (isRecord(status)) {
    const { instance, ready, legacyBlocked } = status;
    const hasInstance = isIdentifier(instance, 32) || (instance === '' && ready === false && legacyBlocked === true);
    if (status.owner === owner && hasInstance && isIntegerWithin(status.revision, 0) && typeof ready === 'boolean') {
      return status;
    }
  }
  throw invalidStatus();
}

/** Whether the chat itself is secure. That somebody in it is known from another one doesn't matter. */
function isSecureChat(owner: string, context: LegacyWriteContext, status: UnknownRecord): boolean {
  if (context.kind === 'group') return contextKeys(status).includes(`g:${context.groupId}`);
  return isFenced(owner, context, { ...status, authorities: [] });
}

function isFenced(owner: string, context: LegacyWriteContext, status: UnknownRecord): boolean {
  const fences = contextKeys(status);
  const peers = fencedPeers(owner, fences, status);
  if (context.kind === 'peer') {
    if (!isIdentifier(context.peer, 64)) throw new Error('INVALID_LEGACY_PEER');
    return peers.has(context.peer);
  }
  if (context.kind === 'group') {
    if (!isIdentifier(context.groupId, 32)) throw new Error('INVALID_LEGACY_GROUP');
    if (fences.includes(`g:${context.groupId}`)) return true;
  }
  const { recipients } = context;
  // Nobody knows who would get it, so any fence may stand in the way.
  if (recipients === undefined) return peers.size > 0 || fences.length > 0;
  if (
    !Array.isArray(recipients) ||
    recipients.length > MOST_RECIPIENTS ||
    !recipients.every(recipient => isIdentifier(recipient, 64))
  ) {
    throw new Error('INVALID_LEGACY_AUDIENCE');
  }
  return recipients.some(recipient => recipient !== owner && peers.has(recipient));
}

/** Everybody who shares a secure chat with the owner, by any sign of it. */
function fencedPeers(owner: string, fences: readonly string[], status: UnknownRecord): Set<unknown> {
  const peers = new Set<unknown>(listOf(status.upgradedPeers));
  for (const authority of listOf(status.authorities)) peers.add(isRecord(authority) ? authority.peer : undefined);
  for (const fence of fences) {
    if (!fence.startsWith('p:')) continue;
    const [, first, second, epoch, ...more] = fence.split(':');
    if (!isIdentifier(first, 64) || !isIdentifier(second, 64) || !isIdentifier(epoch, 32) || more.length > 0) {
      throw invalidStatus();
    }
    for (const account of [first, second]) if (account !== owner) peers.add(account);
  }
  for (const peer of peers) if (!isIdentifier(peer, 64)) throw invalidStatus();
  return peers;
}

function contextKeys(status: UnknownRecord): string[] {
  return listOf(status.fences).map(fence => {
    if (!isRecord(fence) || typeof fence.contextKey !== 'string') throw invalidStatus();
    return fence.contextKey;
  });
}

function listOf(value: unknown): readonly unknown[] {
  if (!Array.isArray(value)) throw invalidStatus();
  return value;
}

function invalidStatus(): Error {
  return new Error('INVALID_SECURE_STATUS');
}

/** The fence of the app, over its one secure engine. */
export const { assertLegacyWrite, assertLegacyReception, assertLegacyStaging, prepareLegacyGroupArchive } =
  createLegacyWriteFence(
    readSecureMessagingStatus,
    SECURE_MESSAGING_REQUIRED,
    providedChatRecovery.allow,
    providedChatRecovery.readOrigin,
  );
