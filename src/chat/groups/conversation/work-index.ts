import { compareGroupMessages } from '@/model/messages/groups/group-messages';
import type { GroupMessage } from '@/model/messages/message-records';
import { listWork, type WorkLists } from '../../work-lists';
import { isOpen } from '../changes/read-status';
import { isWaiting } from '../sending/waiting-messages';
import type { GroupConversation } from './group-conversation';
import { isUnread } from './unread';

/** What still has to be done for the messages of a group, or asked about them. */
export type GroupWorkIndex = WorkLists<keyof typeof work, GroupMessage>;

export const workIndexOperations = {
  pendingWork(this: GroupConversation): GroupWorkIndex {
    this.workIndex = listWork(work, compareGroupMessages, this.messages, this.workIndex);
    return this.workIndex;
  },
};

const work = {
  /** Own messages that wait to be sent. */
  outbox: isWaiting,
  /** Own messages of which the server may still tell that all have read them. */
  unconfirmed: (message: GroupMessage) => !!message.remote && !message.serverDeleted && isOpen(message),
  /** Messages of others that the user hasn't read, and those of them that they haven't even seen. */
  unread: ({ from, deleted, readAt }: GroupMessage) => from === 'peer' && !deleted && !readAt,
  unseen: isUnread,
  /** Read messages of which the server hasn't heard that. Of a file the card alone may have been seen: nobody has read what hasn't come. */
  reads: ({ from, deleted, readAt, serverReadSent, remote, mediaDownload }: GroupMessage) =>
    from === 'peer' && !deleted && !!readAt && !serverReadSent && remote !== undefined && !mediaDownload,
  /** Messages whose file is still to be fetched. */
  downloads: ({ deleted, mediaDownload }: GroupMessage) => !deleted && !!mediaDownload,
  /** What may move an activity on. Activities ride on the texts of messages, and a challenge on the caption of a file, too. */
  steps: ({ text, attachment, deleted, replyTo }: GroupMessage) =>
    deleted ? replyTo !== undefined : text.includes('[RIVU:') || attachment?.caption?.includes('[RIVU:') === true,
};
