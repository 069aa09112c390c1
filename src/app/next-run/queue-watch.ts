import type { PickedFile } from '@/chat/media/prepare/picked-file';
import type { OpenChat } from '@/chat/open-chat';
import { pendingAttachmentJobs, watchAttachmentJobs } from '@/core/storage/media/attachment-jobs';
import type { SendingItem } from './noted-sendings';

export type Sent = { readonly item: SendingItem; readonly picked: PickedFile };

/** What the queue has got for a chat, by the sending. On a phone the app may be drawn anew while that goes on: it must not get it twice. */
const queued = new WeakMap<OpenChat, Map<string, readonly Sent[]>>();

export const queuedFor = (chat: OpenChat, sending: string): readonly Sent[] | undefined =>
  queued.get(chat)?.get(sending);

type Ends = {
  /** These have left the queue: their messages are stored, or the user has given them up. */
  left(items: readonly SendingItem[]): void;
  /** The profile was closed, or the group left: what is left may go elsewhere. */
  closed(sending: string): void;
};

/** Watches the files that the queues of chats have got. */
export function createQueueWatch({ left, closed }: Ends) {
  const stops = new Set<() => void>();
  let isClosed = false;
  return {
    follow(sending: string, chat: OpenChat, sent: readonly Sent[]): void {
      const waiting = new Set(sent);
      const known = queued.get(chat) ?? new Map<string, readonly Sent[]>();
      queued.set(chat, known.set(sending, sent));
      const check = () => {
        if (isClosed) return stop();
        if (chat.closed || chat.readOnly) {
          closed(sending);
          known.delete(sending);
          return stop();
        }
        const jobs = new Set(pendingAttachmentJobs(chat).map(({ url }) => url));
        const done = [...waiting].filter(({ picked }) => !jobs.has(picked.uri));
        for (const each of done) waiting.delete(each);
        if (done.length) left(done.map(({ item }) => item));
        if (waiting.size) return;
        known.delete(sending);
        stop();
      };
      const unwatch = watchAttachmentJobs(check);
      const stop = () => {
        unwatch();
        stops.delete(stop);
      };
      stops.add(stop);
      check();
    },
    close(): void {
      isClosed = true;
      for (const stop of stops) stop();
    },
  };
}
