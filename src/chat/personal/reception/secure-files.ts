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
import { envelopeWithdrawalPending } from '../../letters/withdrawal-list';
import { withMediaTransfer } from '../../media/transfer/transfer-slots';
import type { Conversation } from '../conversation/conversation';
import { isAwaited } from '../media/incoming/video-card';

const NOT_CONNECTED = 'Сервер не подключён.';
const SHORTEST_RETRY_MS = 15_000;
const LONGEST_RETRY_MS = 600_000;

/** Fetches and stores the file of a secure message. */
async function receiveSecureFile(
  conversation: Conversation,
  packet: Pick<PeerPacket, 'id' | 'data'>,
  attachment: Attachment,
  from: HistoryRef['from'],
): Promise<void> {
  const media = parseSecureMedia(packet.data.secureMedia);
  if (media.id !== packet.id || media.bytes !== attachment.bytes || media.digest !== attachment.digest) {
    throw new Error('Файл относится к другому сообщению.');
  }
  if (!conversation.server) throw new Error(NOT_CONNECTED);
  await (from === 'me' ? fetchOwnFile : fetchPeerFile)(conversation, conversation.server, media, attachment);
}

/** Brings the file of a stored message to this device, and then tells its sender. Two callers share one fetch. */
export async function finishSecureAttachment(conversation: Conversation, message: ChatMessage): Promise<void> {
  const { id, from, attachment, secureMedia } = message;
  if (!attachment || !secureMedia) return;
  // It waits, and goes on when the chat is connected.
  if (!conversation.server) throw new Error(NOT_CONNECTED);
  await conversation.secureRuns(historyKey(message), async () => {
    const fetch = () => receiveSecureFile(conversation, { id, data: { secureMedia } }, attachment, from);
    try {
      // What the user has removed from this device counts as received.
      if (!(await isMediaRemoved(conversation.identity.publicKey, conversation.peer, message))) {
        await inTurn(conversation, message, fetch);
      }
      if (from === 'peer') {
        // Before the mark goes: an app that is killed in between comes back to the file, and so to the receipt.
        const isRead = findMessage(conversation.messages, message)?.readAt !== undefined;
        await conversation.receivedReceipt(id, isRead, true);
      }
      await markDownload(conversation, message);
    } catch (failure) {
      planRetry(conversation, message);
      if (!conversation.closed) await markDownload(conversation, message, 'failed');
      // Only now has the message a button for that: on a full disk it may go without.
      if (isUpToUser(failure)) conversation.secureRetries.delete(historyKey(message));
      throw failure;
    }
  });
}

async function inTurn(
  conversation: Conversation,
  { id, from, mediaDownload }: ChatMessage,
  fetch: () => Promise<void>,
): Promise<void> {
  const { identity, peer, hooks } = conversation;
  const signal = conversation.historySignal();
  const leave = await conversation.secureFileSlots(signal, 'Загрузка отменена.');
  try {
    await withMediaTransfer('receive', signal, fetch);
  } catch (failure) {
    if (isDiskFull(failure) && !conversation.closed) {
      hooks.error((failure as Error).message);
      // What has come of it takes the room that messages need. A file that was here once may still be.
      if (mediaDownload) await removeAttachment(identity, peer, from, id).catch(() => {});
    }
    throw failure;
  } finally {
    leave();
  }
}

/** Messages that the user deletes have come, though their files never will: nothing else would tell their sender. */
export async function confirmWithoutFiles(conversation: Conversation, messages: readonly ChatMessage[]): Promise<void> {
  for (const message of messages) {
    const { id, from, secureMedia, secureRoom, mediaDownload, readAt } = message;
    if ((from === 'peer' && secureMedia && mediaDownload) || (secureRoom && isAwaited(message))) {
      await conversation.receivedReceipt(id, readAt !== undefined, true);
    }
  }
}

/** The same as `finishSecureAttachment` for an envelope. An own one may have been taken back meanwhile. */
export async function finishSecureSocialAttachment(conversation: Conversation, letter: SocialLetter): Promise<void> {
  const { id, from, attachment, secureMedia } = letter;
  if (!attachment || !secureMedia) return;
  await conversation.secureRuns(`social:${historyKey(letter)}`, async () => {
    const { identity, peer } = conversation;
    const isHere = await loadAttachment(identity, peer, from, id, attachment).then(
      () => true,
      () => false,
    );
    if (!isHere) await receiveSecureFile(conversation, { id, data: { secureMedia } }, attachment, from);
    if (from === 'peer') await conversation.receivedReceipt(id, false, true);
    else if (await envelopeWithdrawalPending(identity, peer, id, true)) await removeSocialLetter(identity, letter);
  });
}

/** Goes on with the files that weren't here yet when the app was left. */
export function resumeSecureAttachments(conversation: Conversation): void {
  for (const message of conversation.pendingWork().secureDownloads) {
    finishSecureAttachment(conversation, message).catch(() => {});
  }
}

/** Fetches again, after a pause, what couldn't be had: the network of a phone comes and goes. */
export function retrySecureAttachments(conversation: Conversation): void {
  const { secureRetries } = conversation;
  if (secureRetries.size === 0) return;
  for (const message of conversation.pendingWork().secureDownloads) {
    const { at } = secureRetries.get(historyKey(message)) ?? { at: Number.POSITIVE_INFINITY };
    if (at <= performance.now()) finishSecureAttachment(conversation, message).catch(() => {});
  }
}

/** Less and less often. */
function planRetry({ secureRetries }: Conversation, message: HistoryRef): void {
  const key = historyKey(message);
  const pause = within(2 * (secureRetries.get(key)?.pause ?? 0), SHORTEST_RETRY_MS, LONGEST_RETRY_MS);
  secureRetries.set(key, { at: performance.now() + pause, pause });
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
  conversation: Conversation,
  server: ServerClient,
  media: SecureMedia,
  attachment: Attachment,
): Promise<void> {
  const { identity, peer } = conversation;
  const { id, bytes, parts } = media;
  const progress = beginMediaReceiveProgress(conversation, { id, from: 'peer' }, bytes, parts);
  const read = secureChatMediaPartReader(server, identity.publicKey, media);
  const readText = async (index: number, signal: AbortSignal) => {
    const part = await read(index, signal);
    try {
      conversation.assertOpen();
      return encodeMediaBase64(part);
    } finally {
      part.fill(0);
    }
  };
  try {
    // The peer may have begun to send it before the chat was secure: then some of it is here.
    const options = { signal: conversation.historySignal(), onPart: progress.part, resume: true };
    await receiveAttachment(identity, peer, id, attachment, readText, options);
    progress.finish();
  } catch (failure) {
    progress.fail();
    throw failure;
  }
}

/** One that another own device has sent. */
async function fetchOwnFile(
  conversation: Conversation,
  server: ServerClient,
  media: SecureMedia,
  attachment: Attachment,
): Promise<void> {
  const { identity, peer } = conversation;
  const file = await downloadSecureChatMedia(server, identity.publicKey, media, conversation.historySignal());
  try {
    conversation.assertOpen();
    await saveAttachment(identity, peer, media.id, attachment, file);
  } finally {
    file.fill(0);
  }
}

/** Without a state the file is here. */
function markDownload(conversation: Conversation, ref: HistoryRef, state?: 'failed'): Promise<void> {
  return conversation.changeMessage(ref, ({ mediaDownload: _, ...complete }) =>
    state ? { ...complete, mediaDownload: state } : complete,
  );
}
