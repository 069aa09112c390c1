import type { PeerPacket } from '@/core/crypto/sealed-packets';
import type { Attachment } from '@/core/formats/attachment';
import type { MediaDownload } from '@/core/formats/progressive-preview';
import { readableStorageError, STORAGE_FULL_NOTICE } from '@/core/i18n/readable-errors';
import { isWrongFile } from '@/core/storage/media/attachment-receive';
import { loadAttachment, removeAttachment } from '@/core/storage/media/attachment-store';
import { isMediaRemoved } from '@/core/storage/media/personal-media-guards';
import { promoteContact } from '@/model/contacts/contact-order';
import { timeInChat } from '@/model/messages/arrival-time';
import { sameRecord } from '@/model/messages/history-lists';
import { findMessage } from '@/model/messages/history-merge';
import type { ChatMessage, MessageOptions } from '@/model/messages/message-records';
import { ServerRequestError, statusOf } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import { guardTransfer } from '../../../media/transfer/transfer-guard';
import { withMediaTransfer } from '../../../media/transfer/transfer-slots';
import type { Conversation } from '../../conversation/conversation';
import { finishSecureAttachment } from '../../reception/secure-files';
import { isStalled, parseFileStatus, withProgressiveFileRead } from './progressive-read';

type MessageId = Pick<ChatMessage, 'id'>;

/** Downloads of one chat at a time. */
const MOST_DOWNLOADS = 2;
const RETRY_MS = 15_000;
/** Until a file whose parts can't be read before is looked for again. */
const UPLOADING_MS = 2000;
/** The server has the file no more: it has expired, or was withdrawn. */
const GONE = [404, 410];

/** A file is shown while it is on its way: its record has room for what is known of that. */
export function pendingAttachmentMeta(attachment: Attachment): Attachment {
  return attachment.delivery ? attachment : { ...attachment, delivery: { v: 1 } };
}

export const incomingFilesOperations = {
  /**
   * Shows a file of the peer at once and fetches it. True when nothing is left to do for its packet. Otherwise that stays at
   * the server until the file is here.
   */
  async receiveProgressiveAttachment(
    this: Conversation,
    packet: PeerPacket,
    attachment: Attachment,
    fields: { text: string } & MessageOptions,
  ): Promise<boolean> {
    const { id, time } = packet;
    const card: ChatMessage = {
      id,
      from: 'peer',
      ...fields,
      attachment,
      mediaDownload: 'pending',
      time: timeInChat(time),
      receivedAt: Date.now(),
      status: 'delivered',
    };
    const isNew = await this.serialize(async () => {
      const held = findMessage(this.messages, card);
      if (held) {
        assertSameFile(held, { ...card, time: timeInChat(time, held.time) });
        return false;
      }
      await this.commit([card]);
      return !findMessage(this.messages, card)?.deleted;
    });
    if (isNew) {
      promoteContact(this.peer, this.identity.publicKey).catch(() => {});
      await this.hooks.processed(id);
    }
    const shown = findMessage(this.messages, card);
    if (shown && !shown.deleted && shown.mediaDownload) {
      startIncomingAttachment(this, packet, attachment);
      return false;
    }
    await this.receivedReceipt(id, shown?.readAt !== undefined, false);
    return true;
  },

  /** Goes on with the files that the chat still waits for. */
  resumePendingAttachments(this: Conversation): void {
    if (!mayReceive(this)) return;
    for (const card of this.pendingWork().downloads) startIncomingAttachment(this, card, card.attachment!);
  },

  /** Whether a file that isn't here can't be had any more. */
  isFileGone(this: Conversation, { id, from }: Pick<ChatMessage, 'id' | 'from'>): boolean {
    return from === 'peer' && this.goneFiles.has(id);
  },

  /** The user wants a file that couldn't be fetched. */
  async retryIncomingAttachment(this: Conversation, id: string): Promise<void> {
    this.assertOpen();
    const card = findMessage(this.messages, { id, from: 'peer' });
    if (card?.secureMedia && !card.deleted) return finishSecureAttachment(this, card);
    if (card?.mediaV2) return this.incomingVideos.retry(id);
    if (!card || !this.pendingWork().downloads.includes(card)) return;
    this.progressiveRetryAt.delete(id);
    await markDownload(this, id, 'pending');
    startIncomingAttachment(this, card, card.attachment!);
  },
};

/** Fetches a file that the chat shows, unless it is being fetched, has to wait, or others are before it. */
function startIncomingAttachment(chat: Conversation, { id }: MessageId, attachment: Attachment): void {
  const { progressiveReceives, progressiveRetryAt } = chat;
  if (!mayReceive(chat) || progressiveReceives.has(id) || progressiveReceives.size >= MOST_DOWNLOADS) return;
  if ((progressiveRetryAt.get(id) ?? 0) > performance.now()) return;
  progressiveReceives.add(id);
  void finishProgressiveAttachment(chat, { id }, attachment).then(() => {
    progressiveReceives.delete(id);
    chat.resumePendingAttachments();
  });
}

/** One attempt to fetch a file. Then its sender and the server hear of it. It never fails: the message shows how it ended. */
async function finishProgressiveAttachment(
  chat: Conversation,
  { id }: MessageId,
  attachment: Attachment,
): Promise<void> {
  const { server, identity, peer } = chat;
  if (!server) return;
  const check = guardTransfer(chat, 'Подключение изменилось.');
  try {
    const isHere = await loadAttachment(identity, peer, 'peer', id, attachment, chat.historySignal()).then(
      () => true,
      () => false,
    );
    check();
    // What the user has removed from this device counts as received.
    const isRemoved = await isMediaRemoved(identity.publicKey, peer, { from: 'peer', id });
    check();
    if (!isHere && !isRemoved && !(await fetchFile(chat, server, id, attachment, check))) return;
    await markDownload(chat, id, undefined);
    chat.progressiveRetryAt.delete(id);
    const card = findMessage(chat.messages, { id, from: 'peer' });
    if (!card || card.deleted || !mayReceive(chat)) return;
    await chat.receivedReceipt(id, card.readAt !== undefined, false);
    await chat.hooks.processed(id);
    if (mayReceive(chat)) await server.ack(peer, id);
  } catch (error) {
    if (!chat.closed) await noteFailure(chat, id, error).catch(() => {});
  }
}

function mayReceive({ closed, server, hooks }: Conversation): boolean {
  return !closed && server !== undefined && hooks.canReceiveMessage();
}

function assertSameFile(held: ChatMessage, card: ChatMessage): void {
  if (held.deleted) return;
  const attachment = held.attachment && pendingAttachmentMeta(held.attachment);
  if (held.time !== card.time || !sameRecord(attachment, card.attachment)) {
    throw new Error('Описание файла не совпадает.');
  }
}

/** Without a value the file is here. */
function markDownload(chat: Conversation, id: string, mediaDownload: MediaDownload | undefined): Promise<void> {
  return chat.changeMessage({ id, from: 'peer' }, card => {
    if (!card.mediaDownload || card.mediaDownload === mediaDownload) return undefined;
    const { mediaDownload: _, ...complete } = card;
    return mediaDownload ? { ...card, mediaDownload } : complete;
  });
}

/** False when the file can't be had yet. */
async function fetchFile(
  chat: Conversation,
  server: ServerClient,
  id: string,
  attachment: Attachment,
  check: () => void,
): Promise<boolean> {
  const { peer, hooks } = chat;
  const signal = chat.historySignal();
  const ask = async (askSignal: AbortSignal) => {
    const reply = await server.fileStatus(peer, id, { signal: askSignal, includeParts: true });
    check();
    return parseFileStatus(reply, attachment.parts);
  };
  const status = await orWhenUnknown(ask(signal));
  if (status?.ready === false) {
    await orWhenUnknown(server.acknowledgeFileHeader(peer, id, signal));
    check();
    if (!status.isProgressive) {
      chat.progressiveRetryAt.set(id, performance.now() + UPLOADING_MS);
      return false;
    }
  }
  if (!hooks.canReceiveMessage()) return false;
  await markDownload(chat, id, 'pending');
  await withMediaTransfer('receive', signal, async stepAside => {
    check();
    if (!hooks.canReceiveMessage()) throw new Error('Откройте чат для сохранения сообщения.');
    const { ready = false, takesBatches = false } = status ?? {};
    if (!status || ready) return chat.receiveFile({ id }, attachment, { ready, takesBatches });
    await withProgressiveFileRead(signal, status, ask, stepAside, progressive =>
      chat.receiveFile({ id }, attachment, { progressive, takesBatches }),
    );
  });
  check();
  return true;
}

/** An older server knows nothing of the state of an upload. */
async function orWhenUnknown<Reply>(request: Promise<Reply>): Promise<Reply | undefined> {
  try {
    return await request;
  } catch (error) {
    if (error instanceof ServerRequestError && error.status === 404) return undefined;
    throw error;
  }
}

/** When it is tried again, and what the message shows until then. */
async function noteFailure(chat: Conversation, id: string, error: unknown): Promise<void> {
  const isGone = GONE.includes(statusOf(error) ?? 0);
  const { message } = error as Error;
  const isDiskFull = readableStorageError(message) === STORAGE_FULL_NOTICE;
  // What the server has of a file never changes: all of a wrong one would come again and again.
  const isUpToUser = isGone || statusOf(error) === 403 || isDiskFull || isWrongFile(error);
  chat.progressiveRetryAt.set(id, performance.now() + RETRY_MS);
  if (isStalled(error)) return;
  if (isDiskFull) {
    chat.hooks.error(message);
    await removeAttachment(chat.identity, chat.peer, 'peer', id).catch(() => {});
  }
  await markDownload(chat, id, 'failed');
  // Only now has the message a button for that: on a full disk it may go without.
  if (isUpToUser) chat.progressiveRetryAt.set(id, Number.POSITIVE_INFINITY);
  if (!isGone) return;
  chat.goneFiles.add(id);
  chat.publishMessages();
}
