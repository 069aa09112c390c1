import { compareTexts } from '@/basics/text-order';
import { compareProfileCovers } from '@/core/formats/special-content';
import { compareChatMessages, findMessage } from '@/model/messages/history-merge';
import type { ChatMessage, HistoryRef } from '@/model/messages/message-records';
import { listWork, type WorkLists } from '../../work-lists';
import { isAwaited } from '../media/incoming/video-card';
import type { Conversation } from './conversation';

/** What still has to be done for the messages of a history. */
export type ConversationWorkIndex = WorkLists<keyof typeof work, ChatMessage> & {
  /** The newest cover of each side. */
  readonly latestCover: { readonly [side in HistoryRef['from']]: ChatMessage | undefined };
  /** When the first status ends; infinity without one. */
  readonly firstExpiry: number;
  /** One side has more than one cover. */
  readonly hasSupersededCover: boolean;
  /** The ids of own messages that need no sending any more: asked, not listed, for they are nearly all of a long chat. */
  readonly settled: Pick<ReadonlySet<string>, 'has'>;
};

export const workIndexOperations = {
  pendingWork(this: Conversation): ConversationWorkIndex {
    if (this.workIndex?.source !== this.messages) {
      this.workIndex = indexConversationWork(this.messages, this.workIndex);
    }
    return this.workIndex;
  },
};

const work = {
  /** Read messages whose sender hasn't heard of it yet. */
  reads: ({ from, readAt, readReceiptSent }: ChatMessage) => from === 'peer' && !!readAt && !readReceiptSent,
  /** Messages with an own reaction that is still to be sent. */
  reactions: ({ deleted, reactions }: ChatMessage) => !deleted && !!reactions?.me?.pending,
  /** Own messages that wait to be sent, the oldest first. */
  outbox: (message: ChatMessage) => awaitsOrdinarySending(message) && !message.mediaV2,
  /** Own streamed videos that the server doesn't have to their end. */
  films: (message: ChatMessage) =>
    awaitsOrdinarySending(message) && message.mediaV2?.state === 'open' && !message.mediaV2SendCancelled,
  /** Messages of the peer whose file is still to be fetched. */
  downloads: ({ from, deleted, mediaDownload, attachment, secureMedia, mediaV2, mediaV2NativeOnly }: ChatMessage) =>
    from === 'peer' && !deleted && !!mediaDownload && !!attachment && !secureMedia && !mediaV2 && !mediaV2NativeOnly,
  /** Messages of a secure chat whose file is still to be fetched. */
  secureDownloads: ({ secureMedia, mediaDownload }: ChatMessage) => !!secureMedia && !!mediaDownload,
  /** Streamed videos of the peer that are still to come. */
  awaitedVideos: isAwaited,
  /** Own statuses and covers that wait to be sent. */
  publications: (message: ChatMessage) => isPending(message) && isPublication(message),
  /** Own locations with a change that is still to be sent. Of a deleted one the peer must still hear that it was stopped. */
  locations: ({ from, deleted, locationPending }: ChatMessage) =>
    from === 'me' && !!locationPending && (!deleted || !!locationPending.stop),
  storiesAndCovers: (message: ChatMessage) => !message.deleted && isPublication(message),
};

/** With the index of an earlier state, it looks only at what has changed since. */
export function indexConversationWork(
  messages: readonly ChatMessage[],
  earlier?: ConversationWorkIndex,
): ConversationWorkIndex {
  const lists = listWork(work, compareChatMessages, messages, earlier);
  const { storiesAndCovers } = lists;
  const covers = storiesAndCovers.filter(({ profileCover }) => profileCover).sort(compareCovers);
  const latestCover = {
    me: covers.findLast(({ from }) => from === 'me'),
    peer: covers.findLast(({ from }) => from === 'peer'),
  };
  return {
    ...lists,
    latestCover,
    firstExpiry: Math.min(
      ...storiesAndCovers.map(({ statusStory }) => statusStory?.expiresAt ?? Number.POSITIVE_INFINITY),
    ),
    hasSupersededCover: covers.some(cover => cover !== latestCover[cover.from]),
    settled: {
      has(id) {
        const own = findMessage(messages, { id, from: 'me' });
        return own !== undefined && !isPending(own);
      },
    },
  };
}

/** An own message that the ordinary road still has to take. */
export function awaitsOrdinarySending(message: ChatMessage): boolean {
  return isPending(message) && !isPublication(message) && !message.securePending && !message.secureFailure;
}

function compareCovers(one: ChatMessage, other: ChatMessage): number {
  return compareProfileCovers(one.profileCover!, other.profileCover!) || compareTexts(one.id, other.id);
}

function isPending({ from, deleted, status }: ChatMessage): boolean {
  return from === 'me' && !deleted && status === 'pending';
}

function isPublication({ statusStory, profileCover }: ChatMessage): boolean {
  return statusStory !== undefined || profileCover !== undefined;
}
