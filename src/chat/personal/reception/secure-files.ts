import { createSingleFlight } from '@/basics/single-flight';
import { createSlots } from '@/basics/slots';
import { within } from '@/basics/within';
import { encodeMediaBase64 } from '@/core/crypto/codecs';
import type { PeerPacket } from '@/core/crypto/sealed-packets';
import type { Attachment } from '@/core/formats/attachment';
import { parseSecureMedia, type SecureMedia } from '@/core/formats/secure-media';
import { readableStorageError, STORAGE_FULL_NOTICE } from '@/core/i18n/readable-errors';
import { isWrongFile, receiveAttachment } from '@/core/storage/media/attachment-receive';
import { loadAttachment, removeAttachment, saveAttachment } from '@/core/storage/media/attachment-store';
import { isMediaRemoved } from '@/core/storage/media/personal-media-guards';
import { beginMediaReceiveProgress } from '@/core/storage/media/receive-progress';
import { removeSocialLetter } from '@/model/letters/letter-store';
import type { SocialLetter } from '@/model/letters/social-letter';
import { findMessage } from '@/model/messages/history-merge';
import { type ChatMessage, type HistoryRef, historyKey } from '@/model/messages/message-records';
import { isRefusal } from '@/net/api/client/request-errors';
import type { ServerClient } from '@/net/api/client/server-client';
import { downloadSecureChatMedia, secureChatMediaPartReader } from '@/secure/protocol/chat/media-download';
import { SecureChatRejectedError } from '@/secure/protocol/chat/received-message';
import { AwaitedFiles } from '../../awaited-files';
import { envelopeWithdrawalPending } from '../../letters/withdrawal-list';
import { withMediaTransfer } from '../../media/transfer/transfer-slots';
import type { ChatCore } from '../conversation/chat-core';
import { isAwaited } from '../media/incoming/video-card';
import type { DeliveryReceipts } from './delivery-receipts';

const NOT_CONNECTED = 'Сервер не подключён.';
const SHORTEST_RETRY_MS = 15_000;
const LONGEST_RETRY_MS = 600_000;

/** The files of secure messages and letters, which have a way of their own. */
export class SecureFiles {
  /** Two callers share one fetch. */
  private readonly runs = createSingleFlight<void>();
  /** So many stand in the app's line of transfers at once: the files of others needn't wait for all of them. */
  private readonly slots = createSlots(2);
  private readonly files = new AwaitedFiles();
  /** How long the last pause of a file was. */
  private readonly pauses = new Map<string, number>();

  constructor(
    private readonly chat: ChatCore,
    private readonly receipts: DeliveryReceipts,
  ) {}

  /** Brings the file of a stored message to this device, and then tells its sender. */
  async finishSecureAttachment(message: ChatMessage): Promise<void> {
    const { chat } = this;
    const { id, from, attachment, secureMedia } = message;
    if (!attachment || !secureMedia) return;
    // It waits, and goes on when the chat is connected.
    if (!chat.server) throw new Error(NOT_CONNECTED);
    const key = historyKey(message);
    const receive = () => receiveSecureFile(chat, { id, data: { secureMedia } }, attachment, from);
    await this.runs(key, () => this.files.fetch(key, () => this.finish(message, receive)));
  }

  /** The same for a letter. An own one may have been taken back meanwhile. */
  async finishSecureSocialAttachment(letter: SocialLetter): Promise<void> {
    const { chat } = this;
    const { id, from, attachment, secureMedia } = letter;
    if (!attachment || !secureMedia) return;
    await this.runs(`social:${historyKey(letter)}`, async () => {
      const { identity, peer } = chat;
      const isHere = await loadAttachment(identity, peer, from, id, attachment).then(
        () => true,
        () => false,
      );
      if (!isHere) await receiveSecureFile(chat, { id, data: { secureMedia } }, attachment, from);
      if (from === 'peer') await this.receipts.confirm(id, false, true);
      else if (await envelopeWithdrawalPending(identity, peer, id, true)) await removeSocialLetter(identity, letter);
    });
  }

  /** Goes on with the files that the chat still waits for, and whose turn it is: the network of a phone comes and goes. */
  start(): void {
    const { files } = this;
    for (const message of this.chat.pendingWork().secureDownloads) {
      const key = historyKey(message);
      if (!files.isFetching(key) && files.turnOf(key) <= performance.now())
        this.finishSecureAttachment(message).catch(() => {});
    }
  }

  /** The network is back: nothing that it cut off waits for its next turn. */
  goOn(): void {
    this.files.goOn();
    this.start();
  }

  private async finish(message: ChatMessage, receive: () => Promise<void>): Promise<void> {
    const { chat } = this;
    const { id, from } = message;
    try {
      // What the user has removed from this device counts as received.
      if (!(await isMediaRemoved(chat.identity.publicKey, chat.peer, message))) await this.inTurn(message, receive);
      if (from === 'peer') {
        // Before the mark goes: an app that is killed in between comes back to the file, and so to the receipt.
        const isRead = findMessage(chat.messages, message)?.readAt !== undefined;
        await this.receipts.confirm(id, isRead, true);
      }
      await markDownload(chat, message);
    } catch (failure) {
      const key = historyKey(message);
      this.pause(key);
      if (!chat.closed) await markDownload(chat, message, 'failed');
      // Only now has the message a button for that: on a full disk it may go without.
      if (isUpToUser(failure)) {
        this.files.pause(key, Number.POSITIVE_INFINITY);
        // Whoever tries again begins with a short pause.
        this.pauses.delete(key);
      }
      throw failure;
    }
  }

  private async inTurn({ id, from, mediaDownload }: ChatMessage, fetch: () => Promise<void>): Promise<void> {
    const { identity, peer, hooks } = this.chat;
    const signal = this.chat.historySignal();
    const leave = await this.slots(signal, 'Загрузка отменена.');
    try {
      await withMediaTransfer('receive', signal, fetch);
    } catch (failure) {
      if (isDiskFull(failure) && !this.chat.closed) {
        hooks.error((failure as Error).message);
        // What has come of it takes the room that messages need. A file that was here once may still be.
        if (mediaDownload) await removeAttachment(identity, peer, from, id).catch(() => {});
      }
      throw failure;
    } finally {
      leave();
    }
  }

  /** Less and less often. */
  private pause(key: string): void {
    const { files, pauses } = this;
    const pause = within(2 * (pauses.get(key) ?? 0), SHORTEST_RETRY_MS, LONGEST_RETRY_MS);
    pauses.set(key, pause);
    files.pause(key, pause);
  }
}

/** Fetches and stores the file of a secure message. */
async function receiveSecureFile(
  chat: ChatCore,
  packet: Pick<PeerPacket, 'id' | 'data'>,
  attachment: Attachment,
  from: HistoryRef['from'],
): Promise<void> {
  const media = parseSecureMedia(packet.data.secureMedia);
  if (media.id !== packet.id || media.bytes !== attachment.bytes || media.digest !== attachment.digest) {
    throw new Error('Файл относится к другому сообщению.');
  }
  if (!chat.server) throw new Error(NOT_CONNECTED);
  await (from === 'me' ? fetchOwnFile : fetchPeerFile)(chat, chat.server, media, attachment);
}

/** Messages that the user deletes have come, though their files never will: nothing else would tell their sender. */
export async function confirmWithoutFiles(receipts: DeliveryReceipts, messages: readonly ChatMessage[]): Promise<void> {
  for (const message of messages) {
    const { id, from, secureMedia, secureRoom, mediaDownload, readAt } = message;
    if ((from === 'peer' && secureMedia && mediaDownload) || (secureRoom && isAwaited(message))) {
      await receipts.confirm(id, readAt !== undefined, true);
    }
  }
}

/** What the server refuses, what is damaged, and what the disk has no room for isn't tried again by itself. */
function isUpToUser(failure: unknown): boolean {
  const isDamaged = isWrongFile(failure) || failure instanceof SecureChatRejectedError;
  return isDamaged || isRefusal(failure) || isDiskFull(failure);
}

export function isDiskFull(failure: unknown): boolean {
  return failure instanceof Error && readableStorageError(failure.message) === STORAGE_FULL_NOTICE;
}

async function fetchPeerFile(
  chat: ChatCore,
  server: ServerClient,
  media: SecureMedia,
  attachment: Attachment,
): Promise<void> {
  const { identity, peer } = chat;
  const { id, bytes, parts } = media;
  const progress = beginMediaReceiveProgress(chat, { id, from: 'peer' }, bytes, parts);
  const read = secureChatMediaPartReader(server, identity.publicKey, media);
  const readText = async (index: number, signal: AbortSignal) => {
    const part = await read(index, signal);
    try {
      chat.assertOpen();
      return encodeMediaBase64(part);
    } finally {
      part.fill(0);
    }
  };
  try {
    // The peer may have begun to send it before the chat was secure: then some of it is here.
    const options = { signal: chat.historySignal(), onPart: progress.part, resume: true };
    await receiveAttachment(identity, peer, id, attachment, readText, options);
    progress.finish();
  } catch (failure) {
    progress.fail();
    throw failure;
  }
}

/** One that another own device has sent. */
async function fetchOwnFile(
  chat: ChatCore,
  server: ServerClient,
  media: SecureMedia,
  attachment: Attachment,
): Promise<void> {
  const { identity, peer } = chat;
  const file = await downloadSecureChatMedia(server, identity.publicKey, media, chat.historySignal());
  try {
    chat.assertOpen();
    await saveAttachment(identity, peer, media.id, attachment, file);
  } finally {
    file.fill(0);
  }
}

/** Without a state the file is here. */
function markDownload(chat: ChatCore, ref: HistoryRef, state?: 'failed'): Promise<void> {
  return chat.changeMessage(ref, ({ mediaDownload: _, ...complete }) =>
    state ? { ...complete, mediaDownload: state } : complete,
  );
}
