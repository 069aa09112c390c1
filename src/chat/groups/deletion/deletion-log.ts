import { groupMessageKey } from '@/model/messages/message-records';
import type { GroupConversation } from '../conversation/group-conversation';
import type { GroupCore } from '../conversation/group-core';
import { applyDeletions, MOST_ITEMS, parseDeletionPage } from './deletion-page';
import { isSecureMessage, wireIdOf } from './deletion-status';
import { eraseLeftovers } from './leftovers';

export const deletionLogOperations = {
  /** Brings the chat in step with the server's deletions. Whoever calls meanwhile gets the same run. */
  syncDeletions(this: GroupConversation): Promise<void> {
    if (this.hub.messageDeletion !== 2) return Promise.resolve();
    if (!this.deletionSync) {
      const run = fetchDeletions(this).finally(() => {
        if (this.deletionSync === run) this.deletionSync = undefined;
      });
      this.deletionSync = run;
    }
    return this.deletionSync;
  },

  /** Whether the server has more. `after` is where the page was asked from. */
  async applyDeletionPage(this: GroupConversation, after: number, value: unknown): Promise<boolean> {
    this.assertOpen();
    const { publicKey, epoch } = this;
    const page = parseDeletionPage(value, epoch, after);
    if (!page.items.length && page.afterCursor === after) return false;
    const isOwn = page.items.some(({ sender }) => sender === publicKey);
    const unanswered = isOwn ? await unansweredWires(this) : new Map<string, string>();
    await this.serial(async () => {
      await this.change(record => applyDeletions(record, page, unanswered));
      await eraseLeftovers(this);
    });
    return page.hasMore;
  },

  /** A page that came with something else; what it lacks is fetched. */
  async applyDeletionSnapshot(this: GroupConversation, after: number, page: unknown): Promise<void> {
    if (!(await this.applyDeletionPage(after, page))) return;
    await this.deletionSync?.catch(() => {});
    await this.syncDeletions();
  },
};

/** Reads the log to its end. */
async function fetchDeletions(chat: GroupConversation): Promise<void> {
  let hasMore = true;
  while (hasMore) {
    chat.assertOpen();
    const after = chat.deletionCursor;
    const query = `groupId=${chat.summary.id}&after=${after}&limit=${MOST_ITEMS}`;
    const page = await chat.hub.api.groupRequest(`/api/groups/history/deletions?${query}`);
    hasMore = await chat.applyDeletionPage(after, page);
  }
}

/** The server may have taken and deleted a message whose reply never came. */
async function unansweredWires(chat: GroupCore): Promise<Map<string, string>> {
  const wires = new Map<string, string>();
  for (const message of chat.messages) {
    if (message.from !== 'me' || message.remote || message.deleted || isSecureMessage(message)) continue;
    const id = await wireIdOf(chat, message);
    if (id !== undefined) wires.set(groupMessageKey(message), id);
  }
  return wires;
}
