import { findGroupMessage } from '@/model/messages/groups/group-merge';
import type { GroupMessage } from '@/model/messages/message-records';
import { AUDIENCE_CHANGED } from '../conversation/errors';
import type { GroupCore } from '../conversation/group-core';
import { hasOriginalAudience } from './audience';

/** A message that the secure protocol has refused for good waits for nothing any more. */
export function isWaiting({ from, deleted, status, secureFailure }: GroupMessage): boolean {
  return from === 'me' && !deleted && status === 'pending' && !secureFailure;
}

/** What was written for others than the members of now. The user is asked once for all of it, below the chat. */
export function writtenForOthers(chat: GroupCore): readonly GroupMessage[] {
  return chat.pendingWork().outbox.filter(message => message.retryBlocked && !hasOriginalAudience(chat, message));
}

/** What people read below a message that waits. */
export function reasonOf(chat: GroupCore, id: string, failure: string | undefined): string | undefined {
  const message = findOwnMessage(chat, id);
  if (!message?.retryBlocked) return failure;
  if (!hasOriginalAudience(chat, message)) return undefined;
  // Whoever had come may have left again: then there is nothing to ask.
  return failure && failure !== AUDIENCE_CHANGED ? failure : 'Не доставлено';
}

export function findOwnMessage(
  { messages, publicKey }: Pick<GroupCore, 'messages' | 'publicKey'>,
  id: string,
): GroupMessage | undefined {
  return findGroupMessage(messages, { author: publicKey, id });
}

/** Whether an own message of the history waits to be sent. */
export function isStillWaiting(chat: GroupCore, id: string): boolean {
  const message = findOwnMessage(chat, id);
  return message !== undefined && isWaiting(message);
}
