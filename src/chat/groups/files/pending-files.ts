/*
 * Brings in the files of group messages whose download is still open, one at a time for each chat.
 * `startPendingMedia` picks the message that is due first and queues a run, which makes one
 * attempt and then picks again. An attempt asks the server for the state of the file: an
 * unfinished upload is fetched ahead and looked at again later, a finished one is stored,
 * confirmed and acknowledged. `progressiveRetryAt` and `progressiveBackoff` carry the waiting
 * times from one attempt to the next, and the signal of `receiveController` ends a running one.
 */
import { pauseLeft } from '@/basics/pause';
import { isIntegerWithin, isRecord } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { within } from '@/basics/within';
import { wrongReply } from '@/basics/wrong-reply';
import { findGroupMessage } from '@/model/messages/groups/group-merge';
import { type GroupMessage, groupMessageKey } from '@/model/messages/message-records';
import { statusOf } from '@/net/api/client/request-errors';
import { withMediaTransfer } from '../../media/transfer/transfer-slots';
import type { GroupConversation } from '../conversation/group-conversation';
import { receiptFor } from '../receiving/live-batch';
import { invalidateGroupPreviews } from '../video/video-preview';
import { fetchAhead } from './fetch-ahead';
import { MediaGoneError } from './media-fetch';
import { clearGroupMediaPrefetch, groupMediaPrefetch } from './part-prefetch';
import { prefetchKey } from './remote-file';
import { placeOf } from './server-parts';
import { changeComing, withFile } from './stored-message';

export type GroupFileStatus = { ready: boolean; uploaded?: readonly number[] };

const POLL_MS = 2000;
const LONGEST_POLL_MS = 15_000;
const SHORTEST_RETRY_MS = 15_000;
/**
 * Below the idle minute of the prefetch, so parts kept after a failure can still be there at the
 * next attempt.
 */
const LONGEST_RETRY_MS = 30_000;
/**
 * Sorts after every real time, so it serves both as the start value of the search for the earliest
 * message and as the retry time after a final answer.
 */
const NEVER = Number.POSITIVE_INFINITY;
const GONE = 410;
/** Asking again leads to the same answer. */
const FINAL = [403, 404, GONE];

export const pendingFilesOperations = {
  /** Whether the file of this message may be fetched now. */
  pendingFile(this: GroupConversation, message: GroupMessage): boolean {
    const { mediaDownload, deleted, serverDeleted, remote } = message;
    if (!mediaDownload || deleted || serverDeleted || !remote || this.closed || this.readOnly) return false;
    return remote.expiresAt > sharedTime() && !this.localMediaRemoved.has(groupMessageKey(message));
  },

  /** Whether a file that isn't here can't be had any more. */
  isFileGone(this: GroupConversation, message: GroupMessage): boolean {
    const { remote } = message;
    // A message without `remote` doesn't count as expired, only as gone if the server has said so.
    return this.goneFiles.has(groupMessageKey(message)) || (!!remote && remote.expiresAt <= sharedTime());
  },

  /** Puts the chat into the line of those with a file to fetch, or takes it out. */
  startPendingMedia(this: GroupConversation): void {
    const { hub, progressiveReceives, progressiveRetryAt } = this;
    let next: GroupMessage | undefined;
    let due = NEVER;
    // While a receive runs, nothing is chosen and the chat leaves the line; the end of that run
    // puts it back.
    if (hub.mediaActive && !progressiveReceives.size) {
      for (const message of this.pendingWork().downloads) {
        if (!this.pendingFile(message)) continue;
        const until = progressiveRetryAt.get(groupMessageKey(message)) ?? 0;
        // A message without an entry has `until` 0 and so `at` 0, which puts it before those that
        // wait. When no pause is left, the time is capped at now, so a stored time too far ahead
        // can't hold the message back.
        const at = pauseLeft(until, LONGEST_RETRY_MS) > 0 ? until : Math.min(until, Date.now());
        // On equal times the earlier message in the list stays. A time of `NEVER` can't win
        // either, as `due` starts there.
        if (at >= due) continue;
        next = message;
        due = at;
      }
    }
    if (!next) {
      hub.pendingMedia.remove(this);
      return;
    }
    const key = groupMessageKey(next);
    const ref = next;
    const run = async () => {
      try {
        // The run may start much later than it was queued, so the message is looked up again and
        // must still qualify.
        const message = findGroupMessage(this.messages, ref);
        if (!message || !hub.mediaActive || !this.pendingFile(message)) return;
        progressiveReceives.add(key);
        await this.finishPendingMedia(message);
      } finally {
        progressiveReceives.delete(key);
        // The key has to be deleted first: with a receive still noted, `startPendingMedia` would
        // take the chat out of the line. This also runs after the early return, so a message that
        // vanished doesn't stop the others.
        this.startPendingMedia();
      }
    };
    hub.pendingMedia.set(this, due, run, () => (this.visible ? 1 : 0));
  },

  /** Until `startPendingMedia`. */
  pausePendingMedia(this: GroupConversation): void {
    this.hub.pendingMedia.remove(this);
    clearGroupMediaPrefetch(this);
    invalidateGroupPreviews(this);
    if (!this.progressiveReceives.size) return;
    // The running attempt took its signal at its start and sees the abort. A new controller is
    // needed because an aborted signal stays aborted and would end each later attempt at once.
    this.receiveController.abort();
    this.receiveController = new AbortController();
  },

  /** For the user who tries again. */
  async retryIncomingAttachment(this: GroupConversation, id: string, author?: string): Promise<void> {
    this.assertOpen();
    // Without `author` the same id may fit messages of several people. A second match makes the
    // choice ambiguous, and nothing is retried.
    const [message, another] = this.pendingWork().downloads.filter(message => {
      return message.id === id && (author === undefined || message.author === author) && this.pendingFile(message);
    });
    if (!message || another) return;
    this.progressiveRetryAt.delete(groupMessageKey(message));
    // Without this the next failure would go on from the old delay instead of the shortest one.
    this.progressiveBackoff.delete(groupMessageKey(message));
    this.startPendingMedia();
  },

  /** One attempt. It never fails. */
  async finishPendingMedia(this: GroupConversation, message: GroupMessage): Promise<void> {
    const { signal } = this.receiveController;
    try {
      await attempt(this, message, signal);
    } catch (failure) {
      // What was fetched ahead for this message stays for the next attempt; that of another file
      // of the chat goes.
      clearGroupMediaPrefetch(this, key => key !== prefetchKey(message));
      const held = findGroupMessage(this.messages, message);
      // An attempt ended by a pause, or whose message no longer waits for a file, isn't a failure:
      // neither a delay nor a mark is recorded.
      if (!this.hub.mediaActive || signal.aborted || !held || !this.pendingFile(held)) return;
      await noteFailure(this, held, failure);
    }
  },

  async pendingFileStatus(
    this: GroupConversation,
    message: GroupMessage,
    includeParts: boolean,
    signal?: AbortSignal,
  ): Promise<GroupFileStatus> {
    this.assertPendingAccess(message, signal);
    const query = new URLSearchParams({ ...placeOf(this, message), ...(includeParts && { includeParts: '1' }) });
    const path = `/api/groups/history/files/status?${query}`;
    const status = await this.hub.api.groupRequest(path, undefined, signal);
    // Checked again because the message or the chat may have changed while the request was under
    // way.
    this.assertPendingAccess(message, signal);
    // Only `ready` is checked here. `uploaded` is still as the server sent it until
    // `uploadedParts` looks at it.
    if (!isRecord(status) || typeof status.ready !== 'boolean') throw wrongReply();
    return status as GroupFileStatus;
  },
};

async function attempt(chat: GroupConversation, message: GroupMessage, signal: AbortSignal): Promise<void> {
  const { hub } = chat;
  // Back to pending before the attempt, since `noteFailure` marks only a pending message as
  // failed.
  if (message.mediaDownload === 'failed') {
    await chat.serial(() => {
      chat.assertPendingAccess(message, signal);
      return changeComing(chat, message, held => ({ ...held, mediaDownload: 'pending' }));
    });
  }
  // A file saved by an earlier attempt needs neither the status request nor the download, but the
  // steps after them still run.
  const isHere = (await chat.locallySavedAttachment(message, signal)) !== undefined;
  const status: GroupFileStatus = isHere ? { ready: true } : await chat.pendingFileStatus(message, true, signal);
  if (!hub.mediaActive || signal.aborted) return;
  if (!status.ready) {
    await fetchAhead(chat, message, uploadedParts(message, status), signal);
    // Planned after the fetch, so the delay counts from its end.
    planNextLook(chat, message, status.uploaded?.length ?? 0);
    return;
  }
  // Has to come before the file is put together: until then the prefetch hands out neither parts
  // nor video.
  groupMediaPrefetch(chat, prefetchKey(message))?.committed();
  if (!isHere) await withMediaTransfer('receive', signal, () => chat.materializeAttachment(message, signal));
  await keepComplete(chat, message, signal);
  clearGroupMediaPrefetch(chat, key => key !== prefetchKey(message));
  chat.progressiveRetryAt.delete(groupMessageKey(message));
  chat.progressiveBackoff.delete(groupMessageKey(message));
  chat.assertOpen();
  // The server hears of it only once the message is stored as complete. If this request fails,
  // `finishPendingMedia` finds the message no longer pending and leaves it unmarked.
  if (hub.mayReceive) {
    const { groupId, sender, id } = placeOf(chat, message);
    await hub.api.groupRequest('/api/groups/history/ack', { items: [{ groupId, sender, id }] });
  }
  await chat.flushReadMarkers();
  await chat.flushControls();
}

/** The parts that the sender has uploaded so far. */
function uploadedParts({ attachment }: GroupMessage, { uploaded }: { uploaded?: unknown }): readonly number[] {
  // With 4 parts the indexes 0 to 3 are valid; a list such as [4] or [1, 1] is refused as a whole.
  if (uploaded === undefined || !attachment) return [];
  const isSound =
    Array.isArray(uploaded) &&
    uploaded.every(part => isIntegerWithin(part, 0, attachment.parts - 1)) &&
    new Set(uploaded).size === uploaded.length;
  if (!isSound) throw wrongReply();
  return uploaded;
}

/** The file is here: the message says so, and its author hears of it. */
async function keepComplete(chat: GroupConversation, message: GroupMessage, signal: AbortSignal): Promise<void> {
  chat.checkMediaCancelled(signal);
  chat.assertOpen();
  const isConfirmed = await chat.canConfirm();
  // It may open a secure chat, which hands over messages in the very line that is entered next.
  if (isConfirmed) await chat.secureActive(true);
  await chat.serial(async () => {
    const held = findGroupMessage(chat.messages, message);
    if (!held || !chat.pendingFile(held)) throw new MediaGoneError();
    // The receipt goes out once, for messages of others only. One that was read already gets
    // `read` in place of `delivered`.
    const isDue = isConfirmed && held.from === 'peer' && !held.deliveryReceiptSent;
    const receipt = isDue ? await receiptFor(chat, held, held.readAt ? 'read' : 'delivered') : undefined;
    // The access check is repeated inside the change itself, as making the receipt takes time in
    // which the transfer may be cancelled.
    const keep = (stored: GroupMessage): GroupMessage => {
      chat.assertPendingAccess(message, signal);
      return {
        ...withFile(stored),
        ...(isConfirmed && stored.from === 'peer' && { deliveryReceiptSent: true }),
        ...(isConfirmed && stored.readAt && { readReceiptSent: true }),
      };
    };
    await changeComing(chat, message, keep, receipt);
    // A download mark that is still there means the change didn't take hold, so the attempt must
    // not go on to acknowledge the file.
    if (findGroupMessage(chat.messages, message)?.mediaDownload !== undefined) throw new MediaGoneError();
  });
}

/** Soon while the upload goes on, later and later while it stands still. */
function planNextLook(chat: GroupConversation, message: GroupMessage, parts: number): void {
  const key = groupMessageKey(message);
  const last = chat.progressiveBackoff.get(key);
  // With no new parts the looks come after 2, 4, 8 and then 15 seconds each time; one more part
  // brings it back to 2.
  const delay = !last || parts > last.parts ? POLL_MS : Math.min(LONGEST_POLL_MS, 2 * last.delay);
  chat.progressiveBackoff.set(key, { parts, delay });
  chat.progressiveRetryAt.set(key, Date.now() + delay);
}

async function noteFailure(chat: GroupConversation, message: GroupMessage, failure: unknown): Promise<void> {
  const key = groupMessageKey(message);
  const { parts, delay: last } = chat.progressiveBackoff.get(key) ?? { parts: 0, delay: 0 };
  // Failures in a row wait 15 seconds, then 30 and no longer. After a look planned with 8 seconds
  // the first failure waits 16.
  const delay = within(2 * last, SHORTEST_RETRY_MS, LONGEST_RETRY_MS);
  // A failure without a status, such as a broken file, counts as 0 and is tried again.
  const status = statusOf(failure) ?? 0;
  const isFinal = FINAL.includes(status);
  // 403 and 404 end the attempts too, but only 410 makes `isFileGone` true before the file
  // expires.
  if (status === GONE) chat.goneFiles.add(key);
  chat.progressiveBackoff.set(key, { parts, delay });
  chat.progressiveRetryAt.set(key, isFinal ? NEVER : Date.now() + delay);
  const fail = (held: GroupMessage): GroupMessage | undefined =>
    held.mediaDownload === 'pending' ? { ...held, mediaDownload: 'failed' } : undefined;
  // What it shows is all that is lost.
  await chat.serial(() => changeComing(chat, message, fail)).catch(() => {});
}
