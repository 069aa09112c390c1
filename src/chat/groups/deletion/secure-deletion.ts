import { sharedTime } from '@/basics/shared-time';
import { GROUP_DELETION_MARKER_LIMIT, groupId, groupKey } from '@/model/messages/groups/group-record';
import type { GroupMessage } from '@/model/messages/message-records';
import type { StagedMessage } from '@/secure/lifecycle/staged/archive';
import { clearStagedSecureChat } from '@/secure/protocol/chat/staged';
import type { GroupCore } from '../conversation/group-core';
import { type GroupHistoryRecord, wireReferenceKey } from '../conversation/history-record';
import { groupNotificationId } from '../conversation/notification-id';
import { MOST_ITEMS } from './deletion-page';
import { eraseLeftovers } from './leftovers';

/** Own messages that the others are to delete. */
export async function queueDeletions(chat: GroupCore, selected: readonly GroupMessage[]): Promise<void> {
  const targetAuthor = chat.publicKey;
  const controls = [];
  for (let at = 0; at < selected.length; at += MOST_ITEMS) {
    const ids = selected.slice(at, at + MOST_ITEMS).map(({ id }) => id);
    controls.push(await chat.packetWire('delete', ids[0]!, sharedTime(), { targetAuthor, ids }));
  }
  await chat.commit([], controls);
}

/** The relay keeps no history: this device alone notes what is no longer to be seen, also of what hasn't come in yet. */
export async function clearSecurely(chat: GroupCore): Promise<void> {
  const { hub, publicKey, secureTarget, summary } = chat;
  await chat.serial(async () => {
    await clearStagedSecureChat(publicKey, secureTarget, async staged => {
      if (!staged.every(({ id, sender }) => groupId(id) && groupKey(sender))) {
        throw new Error('Неверный список очистки защищённого чата.');
      }
      await chat.change(record => hideAll(record, staged));
      for (const { sender, id } of staged) {
        await hub.storage.processed(hub.identity, groupNotificationId(summary.id, { author: sender, id }));
      }
    });
    await eraseLeftovers(chat);
  });
}

function hideAll(record: GroupHistoryRecord, staged: readonly StagedMessage[]): GroupHistoryRecord {
  const hidden = new Map((record.secureHidden ?? []).map(entry => [wireReferenceKey(entry), entry]));
  const present = record.messages.map(({ author, id }) => ({ sender: author, id }));
  for (const { sender, id } of [...present, ...staged]) hidden.set(wireReferenceKey({ sender, id }), { sender, id });
  if (hidden.size > GROUP_DELETION_MARKER_LIMIT) {
    throw new Error('Достигнут лимит меток очистки общего чата. Переписка сохранена.');
  }
  return { ...record, secureHidden: [...hidden.values()] };
}
