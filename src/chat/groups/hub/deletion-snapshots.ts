import { areDistinct, isRecord } from '@/basics/record-checks';
import type { GroupConversation } from '../conversation/group-conversation';
import type { GroupDeliveryCursor, GroupInboxRow } from './hub-records';
import { MOST_AT_ONCE, noteFailure, parseInbox, type RunningPass } from './running-pass';

const PATH = '/api/groups/history/delivery-snapshot';

/** The deletions of all chats, read along with the inbox where the server gives both in one reply. */
export function deletionSnapshots(pass: RunningPass) {
  const { hub, deletionChecks } = pass;
  const isReadable = ({ readOnly, damage }: GroupConversation) => !readOnly && damage === undefined;
  const chats = hub.deliverySnapshot ? [...hub.conversations.values()].filter(isReadable) : [];
  const others = new Set(chats.slice(MOST_AT_ONCE));

  async function request(part: readonly GroupConversation[], inbox: boolean): Promise<unknown> {
    const rooms = part.map((chat): GroupDeliveryCursor => {
      return { groupId: chat.summary.id, epoch: chat.epoch, after: chat.deletionLog.deletionPosition };
    });
    const reply = await hub.api.groupRequest(PATH, { rooms, inbox });
    const deletions = isRecord(reply) ? reply.deletions : undefined;
    const asked = new Map(rooms.map((room, place) => [room.groupId, { after: room.after, chat: part[place]! }]));
    const isSound =
      Array.isArray(deletions) &&
      deletions.length <= rooms.length &&
      deletions.every(entry => isRecord(entry) && asked.has(entry.groupId as string)) &&
      areDistinct(deletions.map(({ groupId }) => groupId));
    if (!isSound) throw new Error('Неверный снимок удалений.');
    for (const entry of deletions) {
      const { after, chat } = asked.get(entry.groupId)!;
      check(chat, chat.deletionLog.applyDeletionSnapshot(after, entry));
    }
    return reply;
  }

  function check(chat: GroupConversation, work: Promise<void>): void {
    deletionChecks.set(chat, work);
    work.catch(failure => noteFailure(pass, chat, failure));
  }

  return {
    async readInbox(): Promise<readonly GroupInboxRow[]> {
      const reply = hub.deliverySnapshot
        ? await request(chats.slice(0, MOST_AT_ONCE), true)
        : await hub.api.groupRequest('/api/groups/history/inbox');
      return parseInbox(reply);
    },

    /** Whether the chat's deletions come with `readOthers`. */
    isLater: (chat: GroupConversation) => others.has(chat),

    /** One request after the other; a failed one fails the checks of its chats alone. */
    async readOthers(): Promise<void> {
      for (let at = MOST_AT_ONCE; at < chats.length; at += MOST_AT_ONCE) {
        const part = chats.slice(at, at + MOST_AT_ONCE);
        try {
          await request(part, false);
        } catch (failure) {
          for (const chat of part) check(chat, Promise.reject(failure));
        }
      }
    },
  };
}
