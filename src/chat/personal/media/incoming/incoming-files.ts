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
import { AwaitedFiles } from '../../../awaited-files';
import { guardTransfer } from '../../../media/transfer/transfer-guard';
import { withMediaTransfer } from '../../../media/transfer/transfer-slots';
import type { ChatCore } from '../../conversation/chat-core';
import type { DeliveryReceipts } from '../../reception/delivery-receipts';
import { receiveFile } from './file-download';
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

/** The files of the peer. Each is shown at once, and fetched behind its message while its sender may still upload it. */
export class IncomingFiles {
  private readonly files = new AwaitedFiles();

  /** `fetchOther` fetches again what comes in another way than an ordinary file. */
  constructor(
    private readonly chat: ChatCore,
    private readonly receipts: DeliveryReceipts,
    private readonly fetchOther: (card: ChatMessage) => Promise<void> | undefined,
  ) {}

  /** How many are being fetched. */
  get fetching(): number {
    return this.files.fetching;
  }

  /** True when nothing is left to do for the packet of a file. Otherwise that stays at the server until the file is here, or gone. */
  async receiveProgressiveAttachment(
    packet: PeerPacket,
    attachment: Attachment,
    fields: { text: string } & MessageOptions,
  ): Promise<boolean> {
    const { chat } = this;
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
    const isNew = await chat.serial(async () => {
      const held = findMessage(chat.messages, card);
      if (held) {
        assertSameFile(held, { ...card, time: timeInChat(time, held.time) });
        return false;
      }
      await chat.commit([card]);
      return !findMessage(chat.messages, card)?.deleted;
    });
    if (isNew) {
      promoteContact(chat.peer, chat.identity.publicKey).catch(() => {});
      await chat.hooks.processed(id);
    }
    const shown = findMessage(chat.messages, card);
    if (shown && !shown.deleted && shown.mediaDownload) {
      this.startIncomingAttachment(packet, attachment);
      // What nobody can have any more would keep later messages from coming.
      return this.files.isLost(id);
    }
    await this.receipts.confirm(id, shown?.readAt !== undefined, false);
    return true;
  }

  /** Goes on with the files that the chat still waits for. */
  resumePendingAttachments(): void {
    if (!mayReceive(this.chat)) return;
    for (const card of this.chat.pendingWork().downloads) this.startIncomingAttachment(card, card.attachment!);
  }

  /** The network is back: nothing that it cut off waits for its next turn. */
  goOn(): void {
    this.files.goOn();
    this.resumePendingAttachments();
  }

  /** Whether a file that isn't here can't be had any more. */
  isGone({ id, from }: Pick<ChatMessage, 'id' | 'from'>): boolean {
    return from === 'peer' && this.files.isLost(id);
  }

  /** The user wants a file that couldn't be fetched. */
  async retryIncomingAttachment(id: string): Promise<void> {
    const { chat } = this;
    chat.assertOpen();
    const card = findMessage(chat.messages, { id, from: 'peer' });
    const other = card && this.fetchOther(card);
    if (other !== undefined) return other;
    if (!card || !chat.pendingWork().downloads.includes(card)) return;
    this.files.endPause(id);
    await markDownload(chat, id, 'pending');
    this.startIncomingAttachment(card, card.attachment!);
  }

  /** Fetches a file that the chat shows, unless it is being fetched, has to wait, or others are before it. */
  private startIncomingAttachment({ id }: MessageId, attachment: Attachment): void {
    const { files } = this;
    if (!mayReceive(this.chat) || files.isFetching(id) || this.fetching >= MOST_DOWNLOADS) return;
    if (files.turnOf(id) > performance.now()) return;
    void files
      .fetch(id, () => this.finishProgressiveAttachment(id, attachment))
      .then(() => this.resumePendingAttachments());
  }

  /** One attempt to fetch a file. Then its sender and the server hear of it. It never fails: the message shows how it ended. */
  private async finishProgressiveAttachment(id: string, attachment: Attachment): Promise<void> {
    const { chat } = this;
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
      if (!isHere && !isRemoved && !(await this.fetch(server, id, attachment, check))) return;
      await markDownload(chat, id, undefined);
      this.files.endPause(id);
      const card = findMessage(chat.messages, { id, from: 'peer' });
      if (!card || card.deleted || !mayReceive(chat)) return;
      await this.receipts.confirm(id, card.readAt !== undefined, false);
      await chat.hooks.processed(id);
      if (mayReceive(chat)) await server.ack(peer, id);
    } catch (error) {
      if (!chat.closed) await this.noteFailure(id, error).catch(() => {});
    }
  }

  /** False when the file can't be had yet. */
  private async fetch(server: ServerClient, id: string, attachment: Attachment, check: () => void): Promise<boolean> {
    const { chat } = this;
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
        this.files.pause(id, UPLOADING_MS);
        return false;
      }
    }
    if (!hooks.canReceiveMessage()) return false;
    // Of what is gone the server knows no state either: at each start it would be shown as coming, and then as gone again.
    if (status) await markDownload(chat, id, 'pending');
    await withMediaTransfer('receive', signal, async stepAside => {
      check();
      if (!hooks.canReceiveMessage()) throw new Error('Откройте чат для сохранения сообщения.');
      const { ready = false, takesBatches = false } = status ?? {};
      if (!status || ready) return receiveFile(chat, { id }, attachment, { ready, takesBatches });
      await withProgressiveFileRead(signal, status, ask, stepAside, progressive =>
        receiveFile(chat, { id }, attachment, { progressive, takesBatches }),
      );
    });
    check();
    return true;
  }

  /** When it is tried again, and what the message shows until then. */
  private async noteFailure(id: string, error: unknown): Promise<void> {
    const { chat, files } = this;
    const isGone = GONE.includes(statusOf(error) ?? 0);
    const { message } = error as Error;
    const isDiskFull = readableStorageError(message) === STORAGE_FULL_NOTICE;
    // What the server has of a file never changes: all of a wrong one would come again and again.
    const isUpToUser = isGone || statusOf(error) === 403 || isDiskFull || isWrongFile(error);
    files.pause(id, RETRY_MS);
    if (isStalled(error)) return;
    if (isDiskFull) {
      chat.hooks.error(message);
      await removeAttachment(chat.identity, chat.peer, 'peer', id).catch(() => {});
    }
    await markDownload(chat, id, 'failed');
    // Only now has the message a button for that: on a full disk it may go without.
    if (isUpToUser) files.pause(id, Number.POSITIVE_INFINITY);
    if (!isGone) return;
    files.lose(id);
    chat.publishMessages();
  }
}

function mayReceive({ closed, server, hooks }: ChatCore): boolean {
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
function markDownload(chat: ChatCore, id: string, mediaDownload: MediaDownload | undefined): Promise<void> {
  return chat.changeMessage({ id, from: 'peer' }, card => {
    if (!card.mediaDownload || card.mediaDownload === mediaDownload) return undefined;
    const { mediaDownload: _, ...complete } = card;
    return mediaDownload ? { ...card, mediaDownload } : complete;
  });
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
