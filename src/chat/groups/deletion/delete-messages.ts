/*
 * Decides which way a deletion in a group chat takes. Secure messages are deleted by control
 * messages to the others, unanswered ones are taken back here first, and the rest are deleted at
 * the server and then locally. The sending ways run inside `outbox.withhold`, so the outbox and
 * the deletion don't work on the same messages at once. Requests go in batches, and `pendingHide`
 * keeps their ids between attempts.
 */
import { sharedTime } from '@/basics/shared-time';
import { compareTexts } from '@/basics/text-order';
import { hex } from '@/core/crypto/codecs';
import type { GroupMessage } from '@/model/messages/message-records';
import type { NamedMessage } from '../../open-chat';
import type { GroupConversation } from '../conversation/group-conversation';
import type { GroupCore } from '../conversation/group-core';
import type { GroupWireReference } from '../conversation/history-record';
import { refreshVisibility } from '../receiving/archive-ingest';
import { MOST_ITEMS } from './deletion-page';
import { isSecureSelection, isUnanswered, NO_DELETION } from './deletion-status';
import { withdrawUnanswered } from './leftovers';

export const deleteMessagesOperations = {
  async deleteMessages(
    this: GroupConversation,
    given: readonly NamedMessage[],
    scope: 'me' | 'all' = 'me',
  ): Promise<void> {
    this.assertOpen();
    if (scope !== 'me' && scope !== 'all') throw new Error('Неверное действие удаления.');
    const selection = await this.departures.discard(given, id => this.unsavedTexts.forget(id));
    if (given.length && !selection.length) return;
    const selected = this.selectedMessages(selection);
    if (isSecureSelection(selected)) return deleteSecure(this, selected, scope);
    // Stands before the checks of the protocol, so a message that the server never confirmed can
    // be taken back even where the server can't delete.
    if (selected.every(isUnanswered)) return this.outbox.withhold(selected, () => takeBack(this, selection, scope));
    const { protocol, messageDeletion } = this.hub;
    if (protocol === 1 && scope === 'me') return this.deleteLocal(selection);
    if (protocol === 1 || messageDeletion !== 2) throw new Error(NO_DELETION);
    if (scope === 'all' && selected.some(({ from }) => from !== 'me')) {
      throw new Error('Удалить у всех можно только свои сообщения.');
    }
    await this.outbox.withhold(selected, () => takeBack(this, selection, scope));
  },
};

/** What waits to leave needs no server for that: it goes at once, and the server hears of it when it can be reached. */
export async function takeBack(
  chat: GroupConversation,
  selection: readonly NamedMessage[],
  scope: 'me' | 'all',
): Promise<void> {
  // Whatever was being sent has come to its end by now, and may have got its place on the server.
  const known = chat.selectedMessages(selection).filter(message => !isUnanswered(message));
  // The server goes first: if it fails, the throw skips `deleteLocal`, the messages stay visible,
  // and the user can try again.
  if (known.length) await deleteAtServer(chat, known, scope);
  await chat.deleteLocal(selection);
  withdrawUnanswered(chat).catch(() => {});
}

async function deleteAtServer(
  chat: GroupConversation,
  messages: readonly GroupMessage[],
  scope: 'me' | 'all',
): Promise<void> {
  const { hub, summary, epoch, pendingHide } = chat;
  const references = await chat.wireReferences(messages);
  // The same selection in another order gives the same batches, and so the same names in
  // `pendingHide`.
  references.sort(compareReferences);
  try {
    for (let at = 0; at < references.length; at += MOST_ITEMS) {
      const items = references.slice(at, at + MOST_ITEMS);
      const name = JSON.stringify([scope, items]);
      // A repeated batch finds the id of its failed attempt and goes out as the same request. The
      // id is dropped only after the sync has succeeded as well.
      const requestId = pendingHide.get(name) ?? hex(hub.random(16));
      pendingHide.set(name, requestId);
      const body = { groupId: summary.id, requestId, epoch, scope, items };
      await refreshVisibility(chat, await hub.api.groupRequest('/api/groups/history/delete', body));
      await chat.syncDeletions();
      pendingHide.delete(name);
    }
  } catch (failure) {
    // Earlier batches may have gone through, so the log is read even now. A failure of that
    // reading is swallowed to let the first one reach the caller.
    await chat.syncDeletions().catch(() => {});
    throw failure;
  }
}

/** The secure relay knows nothing of deletions: the others hear of it like of a message. */
async function deleteSecure(
  chat: GroupConversation,
  selected: readonly GroupMessage[],
  scope: 'me' | 'all',
): Promise<void> {
  if (scope === 'all' && selected.some(({ from, readAt }) => from !== 'me' || readAt)) {
    throw new Error('Удалить у всех можно только свои непрочитанные сообщения.');
  }
  await chat.outbox.withhold(selected, async () => {
    // The controls are stored before the messages become tombstones, so a stop in between doesn't
    // lose the word to the others. They are sent last.
    if (scope === 'all') await chat.serial(() => queueDeletions(chat, selected));
    await chat.deleteLocal(selected);
    if (scope === 'all') await chat.controlQueue.flush();
  });
}

async function queueDeletions(chat: GroupCore, selected: readonly GroupMessage[]): Promise<void> {
  const targetAuthor = chat.publicKey;
  const controls = [];
  for (let at = 0; at < selected.length; at += MOST_ITEMS) {
    const ids = selected.slice(at, at + MOST_ITEMS).map(({ id }) => id);
    // The loop body runs only while messages are left, so `ids` has a first entry.
    controls.push(await chat.packetWire('delete', ids[0]!, sharedTime(), { targetAuthor, ids }));
  }
  await chat.commit([], controls);
}

function compareReferences(one: GroupWireReference, other: GroupWireReference): number {
  return compareTexts(one.sender, other.sender) || compareTexts(one.id, other.id);
}
