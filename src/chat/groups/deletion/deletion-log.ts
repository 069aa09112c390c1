import { groupMessageKey } from '@/model/messages/message-records';
import type { GroupCore } from '../conversation/group-core';
import { wireIdOf } from '../sending/waiting-wires';
import { applyDeletions, MOST_ITEMS, parseDeletionPage } from './deletion-page';
import { eraseLeftovers } from './leftovers';
import { isSecureMessage } from './selected-messages';

/** The server's log of what was deleted in the chat, as far as this device has followed it. */
export class DeletionLog {
  private run?: Promise<void> | undefined;

  constructor(private readonly chat: GroupCore) {}

  /** Up to where it is known here. */
  get deletionPosition(): number {
    return this.chat.applied?.deletionCursor ?? 0;
  }

  /** Reads what is new. Whoever calls meanwhile gets the same run. */
  syncDeletions(): Promise<void> {
    if (this.chat.hub.messageDeletion !== 2) return Promise.resolve();
    if (!this.run) {
      const run = this.fetchDeletions().finally(() => {
        if (this.run === run) this.run = undefined;
      });
      this.run = run;
    }
    return this.run;
  }

  /** Whether the server has more. `after` is where the page was asked from. */
  async applyDeletionPage(after: number, value: unknown): Promise<boolean> {
    const { chat } = this;
    chat.assertOpen();
    const { publicKey, epoch } = chat;
    const page = parseDeletionPage(value, epoch, after);
    if (!page.items.length && page.afterCursor === after) return false;
    const isOwn = page.items.some(({ sender }) => sender === publicKey);
    const unanswered = isOwn ? await unansweredWires(chat) : new Map<string, string>();
    await chat.serial(async () => {
      await chat.change(record => applyDeletions(record, page, unanswered));
      await eraseLeftovers(chat);
    });
    return page.hasMore;
  }

  /** A page that came with something else; what it lacks is fetched. */
  async applyDeletionSnapshot(after: number, page: unknown): Promise<void> {
    if (!(await this.applyDeletionPage(after, page))) return;
    await this.run?.catch(() => {});
    await this.syncDeletions();
  }

  private async fetchDeletions(): Promise<void> {
    const { chat } = this;
    let hasMore = true;
    while (hasMore) {
      chat.assertOpen();
      const after = this.deletionPosition;
      const query = `groupId=${chat.summary.id}&after=${after}&limit=${MOST_ITEMS}`;
      const page = await chat.hub.api.groupRequest(`/api/groups/history/deletions?${query}`);
      hasMore = await this.applyDeletionPage(after, page);
    }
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
