import type { PeerPacket } from '@/core/crypto/sealed-packets';
import { compareProfileCovers, hasStoryEnded } from '@/core/formats/special-content';
import type { VoiceMessage } from '@/core/formats/voice-message';
import { removeAttachment } from '@/core/storage/media/attachment-store';
import { removeVoice, saveVoice } from '@/core/storage/media/voice-store';
import { promoteContact } from '@/model/contacts/contact-order';
import { timeInChat } from '@/model/messages/arrival-time';
import { loadHistoryDeletions, saveHistoryDeletions } from '@/model/messages/deletion-marks';
import { findMessage } from '@/model/messages/history-merge';
import type { ChatMessage, HistoryRef } from '@/model/messages/message-records';
import { keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';
import type { ChatCore } from '../conversation/chat-core';
import type { Conversation } from '../conversation/conversation';
import { receiveFile } from '../media/incoming/file-download';
import { pendingAttachmentMeta } from '../media/incoming/incoming-files';
import type { MessageContent } from './packet-content';
import type { ReceptionOptions } from './receive-packet';

/** Stores a text, a recording or a file of the peer, unless it is here already or was deleted, and tells the sender. */
export async function receiveMessage(
  chat: Conversation,
  packet: PeerPacket,
  { recording, ...content }: MessageContent & { recording?: VoiceMessage },
  { source, skipChatReceipt }: ReceptionOptions,
): Promise<boolean> {
  const { attachment, statusStory, profileCover } = content;
  if (attachment && !statusStory && !profileCover) {
    return chat.incomingFiles.receiveProgressiveAttachment(packet, pendingAttachmentMeta(attachment), content);
  }
  if (await isOutdated(chat, content)) {
    await discard(chat, packet.id);
    await chat.receipts.confirm(packet.id, false, source !== undefined);
    return true;
  }
  if (statusStory) {
    chat.publications.refuseOldStory();
    return false;
  }
  const message: ChatMessage = {
    id: packet.id,
    from: 'peer',
    ...content,
    ...(source && { secureRoom: source.room, secureSender: source.senderDevice }),
    time: timeInChat(packet.time),
    receivedAt: Date.now(),
    status: 'delivered',
  };
  const isNew = await store(chat, packet, message, recording);
  if (isNew && !profileCover) bringToFront(chat);
  if (profileCover) await chat.publications.purgeExpiredStories();
  if (!skipChatReceipt) await chat.receipts.confirmMessage(packet, source !== undefined);
  return true;
}

/** Whether the user deleted a message, also one that isn't in the history. */
export async function isDeletedHere(chat: ChatCore, message: HistoryRef): Promise<boolean> {
  const { historyKey, identity } = chat;
  return (await loadHistoryDeletions(keyValueStore, historyKey, identity, [message])).length > 0;
}

/** A status that has ended or was deleted, or a cover that a newer one has replaced. */
async function isOutdated(
  chat: Conversation,
  { statusStory, profileCover }: Pick<MessageContent, 'statusStory' | 'profileCover'>,
): Promise<boolean> {
  if (statusStory) {
    return hasStoryEnded(statusStory) || (await chat.publications.storyDeleted('peer', statusStory.id));
  }
  const held = chat.pendingWork().latestCover.peer?.profileCover;
  return profileCover !== undefined && held !== undefined && compareProfileCovers(held, profileCover) > 0;
}

function discard(chat: ChatCore, id: string): Promise<void> {
  return chat.serial(async () => {
    const { historyKey, identity, peer } = chat;
    await saveHistoryDeletions(keyValueStore, historyKey, identity, [{ id, from: 'peer' }], randomBytes);
    await chat.commit([]);
    await removeAttachment(identity, peer, 'peer', id);
  });
}

/** Its media first: a message that is in the history has all that belongs to it. True when it is there now, and is new. */
async function store(
  chat: ChatCore,
  packet: PeerPacket,
  message: ChatMessage,
  recording: VoiceMessage | undefined,
): Promise<boolean> {
  const { attachment } = message;
  const isWanted = async () => !findMessage(chat.messages, message) && !(await isDeletedHere(chat, message));
  // Not in the chain: a file takes its time, and the chat goes on.
  if (attachment && (await isWanted())) await receiveFile(chat, packet, attachment);
  return chat.serial(async () => {
    if (findMessage(chat.messages, message)) return false;
    if (recording && (await isWanted())) await storeRecording(chat, message.id, recording);
    await chat.commit([message]);
    return !findMessage(chat.messages, message)?.deleted;
  });
}

async function storeRecording({ identity, peer }: ChatCore, id: string, recording: VoiceMessage): Promise<void> {
  try {
    await saveVoice(identity, peer, 'peer', id, recording);
  } catch (failure) {
    await removeVoice(identity, peer, 'peer', id).catch(() => {});
    throw failure;
  }
}

function bringToFront(chat: ChatCore): void {
  promoteContact(chat.peer, chat.identity.publicKey).catch(() => {
    if (chat.closed) return;
    chat.hooks.error('Сообщение получено, но порядок контактов не удалось сохранить.');
  });
}
