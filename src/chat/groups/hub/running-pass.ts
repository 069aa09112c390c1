import { isRecord } from '@/basics/record-checks';
import { errorText } from '../conversation/errors';
import type { GroupConversation } from '../conversation/group-conversation';
import type { GroupCore } from '../conversation/group-core';
import type { GroupHub } from './group-hub';
import type { GroupInboxAck, GroupInboxRow } from './hub-records';

/** What one pass over the inbox has done so far. */
export type RunningPass = {
  readonly hub: GroupHub;
  readonly deletionChecks: Map<GroupConversation, Promise<void>>;
  readonly acks: GroupInboxAck[];
  failure?: unknown;
};

/** The most chats in one request, and the most rows in its reply. */
export const MOST_AT_ONCE = 100;

/** The rows of the server's reply, whichever inbox was asked. */
export function parseInbox(reply: unknown): readonly GroupInboxRow[] {
  const items = isRecord(reply) ? reply.items : undefined;
  if (!Array.isArray(items) || items.length > MOST_AT_ONCE || !items.every(isRecord)) {
    throw new Error('Неверная очередь общего чата.');
  }
  return items as unknown as readonly GroupInboxRow[];
}

/** The pass goes on: the first failure is its own, and each chat tells its last one. */
export function noteFailure(pass: RunningPass, chat: GroupConversation, failure: unknown): void {
  if (chat.closed) return;
  pass.failure ??= failure;
  tellFailure(chat, failure);
}

/** What the exchange with the server has said of a chat. */
const told = new WeakMap<GroupCore, string>();

export function tellFailure(chat: GroupCore, failure: unknown): void {
  const text = errorText(failure);
  chat.say(text);
  told.set(chat, text);
}

/** The exchange works again. What somebody else has said of the chat stays. */
export function takeFailureBack(chat: GroupConversation): void {
  chat.takeBack(told.get(chat));
}
