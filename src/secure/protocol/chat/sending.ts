import type { SecureCheckpoint } from '@/core/formats/secure-checkpoint';
import { checkSecureChat, isSecureGroupWireProtected } from './active-rule';
import { chatFailure, type SecureChatTarget } from './target';

export type SecureChatMessage = { type: string; time: number; data: object };

/*
 * The secure relay isn't reached from here yet. A chat that is secure all the same fails: its messages never leave in the
 * ordinary way.
 */

/** False for an ordinary chat: nothing was sent, and the caller sends the message itself. */
export async function sendSecureChat(
  owner: string,
  target: SecureChatTarget,
  _messageId: string,
  _message: SecureChatMessage,
  _notify = false,
  _checkpoint?: SecureCheckpoint,
  localRecovery = false,
): Promise<boolean> {
  if (await checkSecureChat(owner, target, localRecovery)) throw chatFailure();
  return false;
}

/** The audience that a message is written for; nothing in an ordinary chat. */
export async function prepareSecureChat(
  owner: string,
  target: SecureChatTarget,
  localRecovery = false,
): Promise<SecureCheckpoint | undefined> {
  if (await checkSecureChat(owner, target, localRecovery)) throw chatFailure();
  return undefined;
}

export async function prepareSecureGroupText(
  owner: string,
  target: SecureChatTarget,
): Promise<SecureCheckpoint | undefined> {
  if (await isSecureGroupWireProtected(owner, target)) throw chatFailure();
  return undefined;
}
