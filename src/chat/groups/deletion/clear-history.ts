import { hex } from '@/core/crypto/codecs';
import { GROUP_DELETION_MARKER_LIMIT, groupId, groupKey } from '@/model/messages/groups/group-record';
import type { StagedMessage } from '@/secure/lifecycle/staged/archive';
import { clearStagedSecureChat } from '@/secure/protocol/chat/staged';
import type { GroupConversation } from '../conversation/group-conversation';
import { type GroupHistoryRecord, wireReferenceKey } from '../conversation/history-record';
import { groupNotificationId } from '../conversation/notification-id';
import { secureActive } from '../conversation/secure-road';
import { refreshVisibility } from '../receiving/archive-ingest';
import { takeBack } from './delete-messages';
import { NO_DELETION } from './deletion-status';
import { eraseLeftovers } from './leftovers';

export const clearHistoryOperations = {
  /** The whole chat, for this member. */
  async clearHistory(this: GroupConversation): Promise<void> {
    const isSecure = await secureActive(this);
    if (isSecure || this.hub.protocol === 1) {
      await discardUnstored(this);
      return isSecure ? clearSecure(this) : this.deleteLocal(this.messages);
    }
    const unsent = () => this.messages.filter(({ remote }) => !remote);
    // It doesn't leave meanwhile, and is still there when the server can't be reached.
    await this.outbox.withhold(unsent(), async () => {
      await clearAtServer(this);
      await discardUnstored(this);
      await takeBack(this, unsent(), 'me');
    });
  },
};

async function discardUnstored(chat: GroupConversation): Promise<void> {
  chat.departures.clear();
  chat.hub.emit();
  await chat.unsavedTexts.forget();
}

async function clearAtServer(chat: GroupConversation): Promise<void> {
  const { hub, epoch, summary } = chat;
  if (hub.messageDeletion !== 2) throw new Error(NO_DELETION);
  chat.pendingClearId ??= hex(hub.random(16));
  const body = { groupId: summary.id, requestId: chat.pendingClearId, epoch };
  await refreshVisibility(chat, await hub.api.groupRequest('/api/groups/history/clear', body));
  await chat.syncDeletions();
  chat.pendingClearId = undefined;
}

/** The relay keeps no history: this device alone notes what is no longer to be seen, also of what hasn't come in yet. */
async function clearSecure(chat: GroupConversation): Promise<void> {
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
