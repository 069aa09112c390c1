import type { GroupMessage } from '@/model/messages/message-records';
import type { NamedMessage } from '../../open-chat';
import type { GroupCore } from '../conversation/group-core';
import type { GroupWireReference } from '../conversation/history-record';
import { wireIdOf } from '../sending/waiting-wires';

/** Those that are not deleted. Without an author every message of the side and id is meant. */
export function selectedMessages({ messages }: GroupCore, selection: readonly NamedMessage[]): GroupMessage[] {
  const wanted = new Set(selection.map(({ from, id, author = '' }) => `${from}:${id}:${author}`));
  const isWanted = ({ from, id, author }: GroupMessage) =>
    wanted.has(`${from}:${id}:`) || wanted.has(`${from}:${id}:${author}`);
  return messages.filter(message => !message.deleted && isWanted(message));
}

/** An own message that waits to leave. The server may have it all the same, when its answer was lost. */
export function isUnanswered({ from, status, remote }: GroupMessage): boolean {
  return from === 'me' && status === 'pending' && !remote;
}

export function isSecureMessage({ secure, secureCheckpoint }: GroupMessage): boolean {
  return secure !== undefined || secureCheckpoint !== undefined;
}

/** Secure messages are deleted in another way than all others, so nobody can select both. */
export function isSecureSelection(messages: readonly GroupMessage[]): boolean {
  const secure = messages.filter(isSecureMessage);
  if (secure.length && secure.length < messages.length) {
    throw new Error('Выберите отдельно старые и защищённые сообщения.');
  }
  return secure.length > 0;
}

/** How the server knows the messages; those that it never saw are left out. */
export async function wireReferences(
  chat: GroupCore,
  messages: readonly GroupMessage[],
): Promise<Map<GroupMessage, GroupWireReference>> {
  const references = new Map<GroupMessage, GroupWireReference>();
  for (const message of messages) {
    const id = await wireIdOf(chat, message);
    if (id !== undefined) references.set(message, { sender: message.author, id });
  }
  return references;
}
