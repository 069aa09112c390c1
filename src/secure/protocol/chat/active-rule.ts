import type { SecureMessagingStatus } from '@/native/secure-messaging';
import { SECURE_MESSAGING_REQUIRED } from '@/net/api/fence/secure-switches';
import { isUnusedChatRecovery } from '@/net/api/fence/unused-recovery';
import { readEngineStatus } from './engine-status';
import { allowUnusedChatRecovery } from './ordinary-permit';
import { sessionServices } from './session-services';
import { chatFailure, fenceFor, type SecureChatTarget } from './target';

/** Whether a profile that is blocked as a whole may use its ordinary chats. */
type RecoveryTest = (owner: string, status: SecureMessagingStatus) => boolean | Promise<boolean>;

/** True for a secure chat, false for one that stays ordinary. Fails where the message may go neither way. */
export async function isSecureChatActiveWithRecovery(
  owner: string,
  target: SecureChatTarget,
  recovery: RecoveryTest,
  required = SECURE_MESSAGING_REQUIRED,
): Promise<boolean> {
  const status = await readEngineStatus(owner);
  if (fenceFor(status, owner, target)) return true;
  if (required) {
    await sessionServices().prepareChat(owner, target);
    if (fenceFor(await readEngineStatus(owner), owner, target)) return true;
    throw chatFailure();
  }
  if (!status) return false;
  if (target.kind === 'peer' && status.upgradedPeers.includes(target.peer)) throw chatFailure();
  if (status.legacyBlocked || status.requiresVerification) {
    if (!status.unusedRecovery || !(await recovery(owner, status))) throw chatFailure();
  }
  return false;
}

/** Whether anything can leave for the chat right now. Nobody is asked to make it secure: for what can wait until it is. */
export async function canLeaveNow(
  owner: string,
  target: SecureChatTarget,
  required = SECURE_MESSAGING_REQUIRED,
): Promise<boolean> {
  return !required || fenceFor(await readEngineStatus(owner), owner, target) !== undefined;
}

/** With `isLocal`, for what a chat can keep until it is sent, no server is asked: it is when that leaves. */
export function checkSecureChat(owner: string, target: SecureChatTarget, isLocal: boolean): Promise<boolean> {
  return isSecureChatActiveWithRecovery(owner, target, isLocal ? isUnusedChatRecovery : allowUnusedChatRecovery);
}

export function isSecureChatActive(owner: string, target: SecureChatTarget): Promise<boolean> {
  return checkSecureChat(owner, target, false);
}
