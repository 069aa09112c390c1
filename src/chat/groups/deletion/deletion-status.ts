import { isRecord, type UnknownRecord } from '@/basics/record-checks';
import { groupId, groupKey } from '@/model/messages/groups/group-record';
import type { GroupMessage } from '@/model/messages/message-records';
import type { NamedMessage } from '../../open-chat';
import type { GroupCore } from '../conversation/group-core';
import { type GroupWireReference, wireReferenceKey } from '../conversation/history-record';
import { readWaitingWire } from '../sending/waiting-wires';
import { MOST_ITEMS } from './deletion-page';

export type GroupDeletionStatus = {
  canDeleteForAll: boolean;
  /** Everybody has read one of them at least. */
  allRead: boolean;
  items: readonly UnknownRecord[];
};

export const NO_DELETION = 'Сервер ещё не поддерживает новое удаление сообщений.';

/** Those that are not deleted. */
export function selectedMessages(chat: GroupCore, selection: readonly NamedMessage[]): GroupMessage[] {
  return matchingMessages(chat, selection).filter(({ deleted }) => !deleted);
}

/** How the server knows the messages; those that it never saw are left out. */
export async function wireReferences(
  chat: GroupCore,
  messages: readonly GroupMessage[],
): Promise<GroupWireReference[]> {
  return [...(await findReferences(chat, messages)).values()];
}

export async function askDeletionStatus(
  chat: GroupCore,
  selection: readonly NamedMessage[],
): Promise<GroupDeletionStatus> {
  const selected = selectedMessages(chat, selection);
  if (isSecureSelection(selected)) return secureStatus(selected);
  chat.assertOpen();
  const asksServer = !selected.every(isUnanswered);
  if (asksServer && chat.hub.messageDeletion !== 2) throw new Error(NO_DELETION);
  const references = await findReferences(
    chat,
    selected.filter(message => !isUnanswered(message)),
  );
  const asked = [...references.values()];
  const items: StatusItem[] = [];
  for (let at = 0; at < asked.length; at += MOST_ITEMS) {
    const body = { groupId: chat.summary.id, epoch: chat.epoch, items: asked.slice(at, at + MOST_ITEMS) };
    const reply = await chat.hub.api.groupRequest('/api/groups/history/status', body);
    items.push(...parseStatus(reply, chat.epoch));
  }
  const known = new Map(items.map(item => [wireReferenceKey(item), item]));
  const mayGo = (message: GroupMessage) => {
    const reference = references.get(message);
    const item = reference && known.get(wireReferenceKey(reference));
    return message.from === 'me' && (item ? item.canDeleteForAll : !message.remote);
  };
  const canDeleteForAll = selected.length > 0 && selected.every(mayGo);
  return { canDeleteForAll, allRead: items.some(({ allRead }) => allRead), items };
}
type StatusItem = UnknownRecord & {
  readonly sender: string;
  readonly id: string;
  readonly canDeleteForAll: boolean;
  readonly allRead: boolean;
};

/** Deleted ones, too. Without an author every message of the side and id is meant. */
export function matchingMessages({ messages }: GroupCore, selection: readonly NamedMessage[]): GroupMessage[] {
  const wanted = new Set(selection.map(({ from, id, author = '' }) => `${from}:${id}:${author}`));
  return messages.filter(
    ({ from, id, author }) => wanted.has(`${from}:${id}:`) || wanted.has(`${from}:${id}:${author}`),
  );
}

async function findReferences(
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

/** Under which id the server may know a message: an own one can have come there without a reply. */
export async function wireIdOf(chat: GroupCore, message: GroupMessage): Promise<string | undefined> {
  if (message.remote) return message.remote.wireId;
  if (message.from !== 'me') return undefined;
  return (await readWaitingWire(chat, message.id))?.id;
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

function secureStatus(selected: readonly GroupMessage[]): GroupDeletionStatus {
  const items = selected.map(({ author, id, from, readAt, readBy = [], recipients = [] }) => ({
    ...{ sender: author, author, id },
    ...{ readCount: readBy.length, recipientCount: recipients.length, allRead: Boolean(readAt) },
    ...{ canDeleteForAll: from === 'me' && !readAt, serverDeleted: false, deletedForAll: false },
  }));
  return {
    canDeleteForAll: items.every(({ canDeleteForAll }) => canDeleteForAll),
    allRead: items.some(({ allRead }) => allRead),
    items,
  };
}

function parseStatus(value: unknown, epoch: string): StatusItem[] {
  const isItem = (item: unknown): item is StatusItem =>
    isRecord(item) &&
    groupKey(item.sender) &&
    groupId(item.id) &&
    typeof item.canDeleteForAll === 'boolean' &&
    typeof item.allRead === 'boolean';
  const items = isRecord(value) && value.epoch === epoch ? value.items : undefined;
  if (!Array.isArray(items) || !items.every(isItem)) throw new Error('Неверный статус удаления сообщений.');
  return items;
}
