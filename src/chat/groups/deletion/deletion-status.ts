/*
 * Answers whether a selection can be deleted for everybody and who has read it. For secure
 * messages the answer is worked out from the local records. Otherwise the server is asked in
 * batches about the messages it knows, and its items are matched to the selection by sender and
 * wire id. Messages without an answer from the server need no request, so a selection of these
 * alone works offline.
 */
import { isRecord, type UnknownRecord } from '@/basics/record-checks';
import { groupId, groupKey } from '@/model/messages/groups/group-record';
import type { GroupMessage } from '@/model/messages/message-records';
import type { NamedMessage } from '../../open-chat';
import type { GroupCore } from '../conversation/group-core';
import { wireReferenceKey } from '../conversation/history-record';
import { MOST_ITEMS } from './deletion-page';
import { isSecureSelection, isUnanswered, selectedMessages, wireReferences } from './selected-messages';

export type GroupDeletionStatus = {
  canDeleteForAll: boolean;
  /** Everybody has read one of them at least. */
  allRead: boolean;
  /**
   * Unanswered messages have no item here, so the list can be shorter than the selection.
   */
  items: readonly UnknownRecord[];
};

export const NO_DELETION = 'Сервер ещё не поддерживает новое удаление сообщений.';

/** Whether these messages can be deleted for everybody. */
export async function askDeletionStatus(
  chat: GroupCore,
  selection: readonly NamedMessage[],
): Promise<GroupDeletionStatus> {
  const selected = selectedMessages(chat, selection);
  if (isSecureSelection(selected)) return secureStatus(selected);
  chat.assertOpen();
  // An empty selection counts as unanswered throughout, and the server isn't asked.
  const asksServer = !selected.every(isUnanswered);
  if (asksServer && chat.hub.messageDeletion !== 2) throw new Error(NO_DELETION);
  const references = await wireReferences(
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
    // Without an item, an own message may go only if it has no place on the server. If it has one
    // and the reply left it out, the answer is no.
    return message.from === 'me' && (item ? item.canDeleteForAll : !message.remote);
  };
  // `every` is true for an empty list, hence the check of the length.
  const canDeleteForAll = selected.length > 0 && selected.every(mayGo);
  return { canDeleteForAll, allRead: items.some(({ allRead }) => allRead), items };
}

type StatusItem = UnknownRecord & {
  readonly sender: string;
  readonly id: string;
  readonly canDeleteForAll: boolean;
  readonly allRead: boolean;
};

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
  // One unsound item refuses the whole reply, as does a reply for another epoch. Fields beyond the
  // checked ones are passed on untouched.
  if (!Array.isArray(items) || !items.every(isItem)) throw new Error('Неверный статус удаления сообщений.');
  return items;
}
