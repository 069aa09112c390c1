import { isIntegerWithin } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { createSingleFlight } from '@/basics/single-flight';
import { within } from '@/basics/within';
import { wrongReply } from '@/basics/wrong-reply';
import { findGroupMessage } from '@/model/messages/groups/group-merge';
import { type GroupMessage, groupMessageKey } from '@/model/messages/message-records';
import { statusOf } from '@/net/api/client/request-errors';
import { AwaitedFiles } from '../../awaited-files';
import { withMediaTransfer } from '../../media/transfer/transfer-slots';
import type { GroupReads } from '../changes/reads';
import { receiptFor } from '../changes/receipts';
import type { WaitingChanges } from '../changes/waiting-changes';
import type { GroupCore } from '../conversation/group-core';
import { canConfirm, secureActive } from '../conversation/secure-road';
import { groupPreviewKey, invalidateGroupPreviews } from '../video/video-preview';
import { fetchAhead } from './fetch-during-upload';
import { assertPendingAccess, checkMediaCancelled, MediaGoneError } from './file-checks';
import { type GroupFileStatus, pendingFileStatus } from './file-status';
import { markLocalAttachmentReady } from './files-on-device';
import type { OpenedFiles } from './opened-files';
import { clearGroupMediaPrefetch, groupMediaPrefetch } from './part-prefetch';
import { prefetchKey } from './remote-file';
import { placeOf } from './server-parts';
import { changeComing, withFile } from './stored-message';

const POLL_MS = 2000;
const LONGEST_POLL_MS = 15_000;
const SHORTEST_RETRY_MS = 15_000;
const LONGEST_RETRY_MS = 30_000;
const NEVER = Number.POSITIVE_INFINITY;
const GONE = 410;
/** Asking again leads to the same answer. */
const FINAL = [403, 404, GONE];

/** The files of messages that are shown while their file is on its way. One at a time is fetched, when the hub gives the chat its turn. */
export class IncomingFiles {
  private readonly files = new AwaitedFiles();
  /** How long the last pause of a file was, and how many parts the server had then. */
  private readonly progress = new Map<string, { parts: number; delay: number }>();
  /** Those that were looked for on the device. */
  private readonly sought = new Set<string>();
  private readonly runs = createSingleFlight<void>();
  /** Replaced at every pause. */
  private controller = new AbortController();

  constructor(
    private readonly chat: GroupCore,
    private readonly openedFiles: OpenedFiles,
    private readonly reads: GroupReads,
    private readonly waitingChanges: WaitingChanges,
  ) {}

  /** Whether a file that isn't here can't be had any more. */
  isGone(message: GroupMessage): boolean {
    const { remote } = message;
    return this.files.isLost(groupMessageKey(message)) || (!!remote && remote.expiresAt <= sharedTime());
  }

  /** Puts the chat into the line of those with a file to fetch, or takes it out. */
  startPendingMedia(): void {
    const { chat, files } = this;
    const { hub } = chat;
    let next: GroupMessage | undefined;
    let due = NEVER;
    if (hub.mediaActive && !files.fetching) {
      for (const message of chat.pendingWork().downloads) {
        if (!this.isAwaited(message)) continue;
        const at = files.turnOf(groupMessageKey(message));
        if (at >= due) continue;
        next = message;
        due = at;
      }
    }
    if (!next) {
      hub.pendingMedia.remove(chat);
      return;
    }
    const ref = next;
    const run = async () => {
      const message = findGroupMessage(chat.messages, ref);
      if (message && hub.mediaActive && this.isAwaited(message)) await this.finishPendingMedia(message);
      else this.startPendingMedia();
    };
    hub.pendingMedia.set(chat, due, run, () => (chat.visible ? 1 : 0));
  }

  /** Until `startPendingMedia`. */
  pausePendingMedia(): void {
    this.chat.hub.pendingMedia.remove(this.chat);
    clearGroupMediaPrefetch(this.chat);
    invalidateGroupPreviews(this.chat);
    if (!this.files.fetching) return;
    this.controller.abort();
    this.controller = new AbortController();
  }

  /** The network is back: nothing that it cut off waits for its next turn. */
  goOn(): void {
    this.files.goOn();
    this.startPendingMedia();
  }

  /** For the user who tries again. */
  async retryIncomingAttachment(id: string, author?: string): Promise<void> {
    this.chat.assertOpen();
    const [message, another] = this.chat.pendingWork().downloads.filter(message => {
      return message.id === id && (author === undefined || message.author === author) && this.isAwaited(message);
    });
    if (!message || another) return;
    this.forget(groupMessageKey(message));
    this.startPendingMedia();
  }

  /** One attempt. It never fails. */
  async finishPendingMedia(message: GroupMessage): Promise<void> {
    const { chat } = this;
    const { signal } = this.controller;
    await this.files.fetch(groupMessageKey(message), async () => {
      try {
        await this.attempt(message, signal);
      } catch (failure) {
        clearGroupMediaPrefetch(chat, key => key !== prefetchKey(message));
        const held = findGroupMessage(chat.messages, message);
        if (!chat.hub.mediaActive || signal.aborted || !held || !this.isAwaited(held)) return;
        await this.noteFailure(held, failure);
      }
    });
    this.startPendingMedia();
  }

  /** Files that are complete on the device need no fetching. Looks for them in the background. */
  restoreLocalReadyMedia(): void {
    if (!this.chat.closed) void this.runs('', () => this.lookOnDevice());
  }

  /** Ends the waiting, the fetching ahead and the early playing of files that are no longer on their way. */
  dropFinished(): void {
    const { chat } = this;
    const { paused } = this.files;
    if (paused.length) {
      const awaited = new Set(
        chat
          .pendingWork()
          .downloads.filter(message => this.isAwaited(message))
          .map(groupMessageKey),
      );
      for (const key of paused) if (!awaited.has(key)) this.forget(key);
      this.startPendingMedia();
    }
    const isComing = (message: GroupMessage) =>
      !chat.readOnly &&
      message.remote &&
      !message.serverDeleted &&
      !chat.removedMediaKeys.has(groupMessageKey(message));
    const coming = (nameOf: (message: GroupMessage) => string) => {
      let names: Set<string> | undefined;
      return (name: string) => {
        names ??= new Set(chat.pendingWork().downloads.filter(isComing).map(nameOf));
        return names.has(name);
      };
    };
    invalidateGroupPreviews(chat, coming(groupPreviewKey));
    clearGroupMediaPrefetch(chat, coming(prefetchKey));
  }

  /** Whether the file of this message may be fetched now. */
  private isAwaited(message: GroupMessage): boolean {
    const { mediaDownload, deleted, serverDeleted, remote } = message;
    const { closed, readOnly, removedMediaKeys } = this.chat;
    if (!mediaDownload || deleted || serverDeleted || !remote || closed || readOnly) return false;
    return remote.expiresAt > sharedTime() && !removedMediaKeys.has(groupMessageKey(message));
  }

  private forget(key: string): void {
    this.files.endPause(key);
    this.progress.delete(key);
  }

  private async attempt(message: GroupMessage, signal: AbortSignal): Promise<void> {
    const { chat } = this;
    const { hub } = chat;
    if (message.mediaDownload === 'failed') {
      await chat.serial(() => {
        assertPendingAccess(chat, message, signal);
        return changeComing(chat, message, held => ({ ...held, mediaDownload: 'pending' }));
      });
    }
    const isHere = (await this.openedFiles.locallySavedAttachment(message, signal)) !== undefined;
    const status: GroupFileStatus = isHere ? { ready: true } : await pendingFileStatus(chat, message, true, signal);
    if (!hub.mediaActive || signal.aborted) return;
    if (!status.ready) {
      await fetchAhead(chat, message, uploadedParts(message, status), signal);
      this.planNextLook(message, status.uploaded?.length ?? 0);
      return;
    }
    groupMediaPrefetch(chat, prefetchKey(message))?.committed();
    if (!isHere)
      await withMediaTransfer('receive', signal, () => this.openedFiles.materializeAttachment(message, signal));
    await this.keepComplete(message, signal);
    clearGroupMediaPrefetch(chat, key => key !== prefetchKey(message));
    this.forget(groupMessageKey(message));
    chat.assertOpen();
    if (hub.mayReceive) {
      const { groupId, sender, id } = placeOf(chat, message);
      await hub.api.groupRequest('/api/groups/history/ack', { items: [{ groupId, sender, id }] });
    }
    await this.reads.flushReadMarkers();
    await this.waitingChanges.flushControls();
  }

  /** The file is here: the message says so, and its author hears of it. */
  private async keepComplete(message: GroupMessage, signal: AbortSignal): Promise<void> {
    const { chat } = this;
    checkMediaCancelled(signal);
    chat.assertOpen();
    const isConfirmed = await canConfirm(chat);
    // It may open a secure chat, which hands over messages in the very line that is entered next.
    if (isConfirmed) await secureActive(chat, true);
    await chat.serial(async () => {
      const held = findGroupMessage(chat.messages, message);
      if (!held || !this.isAwaited(held)) throw new MediaGoneError();
      const isDue = isConfirmed && held.from === 'peer' && !held.deliveryReceiptSent;
      const receipt = isDue ? await receiptFor(chat, held, held.readAt ? 'read' : 'delivered') : undefined;
      const keep = (stored: GroupMessage): GroupMessage => {
        assertPendingAccess(chat, message, signal);
        return {
          ...withFile(stored),
          ...(isConfirmed && stored.from === 'peer' && { deliveryReceiptSent: true }),
          ...(isConfirmed && stored.readAt && { readReceiptSent: true }),
        };
      };
      await changeComing(chat, message, keep, receipt);
      if (findGroupMessage(chat.messages, message)?.mediaDownload !== undefined) throw new MediaGoneError();
    });
  }

  /** Soon while the upload goes on, later and later while it stands still. */
  private planNextLook(message: GroupMessage, parts: number): void {
    const key = groupMessageKey(message);
    const last = this.progress.get(key);
    const delay = !last || parts > last.parts ? POLL_MS : Math.min(LONGEST_POLL_MS, 2 * last.delay);
    this.progress.set(key, { parts, delay });
    this.files.pause(key, delay);
  }

  private async noteFailure(message: GroupMessage, failure: unknown): Promise<void> {
    const { chat, files } = this;
    const key = groupMessageKey(message);
    const { parts, delay: last } = this.progress.get(key) ?? { parts: 0, delay: 0 };
    const delay = within(2 * last, SHORTEST_RETRY_MS, LONGEST_RETRY_MS);
    const status = statusOf(failure) ?? 0;
    if (status === GONE) files.lose(key);
    this.progress.set(key, { parts, delay });
    files.pause(key, FINAL.includes(status) ? NEVER : delay);
    const fail = (held: GroupMessage): GroupMessage | undefined =>
      held.mediaDownload === 'pending' ? { ...held, mediaDownload: 'failed' } : undefined;
    // What it shows is all that is lost.
    await chat.serial(() => changeComing(chat, message, fail)).catch(() => {});
  }

  /** Goes on to the next message when one fails: that is fetched, or tried again when somebody opens it. */
  private async lookOnDevice(): Promise<void> {
    const { chat, sought } = this;
    for (const message of chat.pendingWork().downloads) {
      const { attachment } = message;
      if (!attachment) continue;
      const key = groupMessageKey(message);
      const file = `${key}:${attachment.digest}`;
      if (sought.has(file) || this.files.isFetching(key)) continue;
      sought.add(file);
      try {
        if (await this.openedFiles.locallySavedAttachment(message)) await markLocalAttachmentReady(chat, message);
      } catch {}
    }
  }
}

/** The parts that the sender has uploaded so far. */
function uploadedParts({ attachment }: GroupMessage, { uploaded }: { uploaded?: unknown }): readonly number[] {
  if (uploaded === undefined || !attachment) return [];
  const isSound =
    Array.isArray(uploaded) &&
    uploaded.every(part => isIntegerWithin(part, 0, attachment.parts - 1)) &&
    new Set(uploaded).size === uploaded.length;
  if (!isSound) throw wrongReply();
  return uploaded;
}
