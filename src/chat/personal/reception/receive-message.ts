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
import { downloadFile } from '../media/incoming/file-download';
import { pendingAttachmentMeta } from '../media/incoming/incoming-files';
import type { MessageContent } from './packet-content';
import type { ReceptionOptions } from './receive-packet';

/** Stores a text, a recording or a file of the peer, unless it is here already or was deleted, and tells the sender. */
export async function receiveMessage(
  conversation: Conversation,
  packet: PeerPacket,
  { recording, ...content }: MessageContent & { recording?: VoiceMessage },
  { source, skipChatReceipt }: ReceptionOptions,
): Promise<boolean> {
  const { attachment, statusStory, profileCover } = content;
  if (attachment && !statusStory && !profileCover) {
    return conversation.incomingFiles.receive(packet, pendingAttachmentMeta(attachment), content);
  }
  if (await isOutdated(conversation, content)) {
    await discard(conversation, packet.id);
    await conversation.receipts.confirm(packet.id, false, source !== undefined);
    return true;
  }
  if (statusStory) {
    conversation.publications.refuseOldStory();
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
  const isNew = await store(conversation, packet, message, recording);
  if (isNew && !profileCover) bringToFront(conversation);
  if (profileCover) await conversation.publications.purgeExpiredStories();
  if (!skipChatReceipt) await conversation.receipts.confirmShown(packet, source !== undefined);
  return true;
}

/** Whether the user deleted a message, also one that isn't in the history. */
export async function isDeletedHere(conversation: ChatCore, message: HistoryRef): Promise<boolean> {
  const { historyKey, identity } = conversation;
  return (await loadHistoryDeletions(keyValueStore, historyKey, identity, [message])).length > 0;
}

/** A status that has ended or was deleted, or a cover that a newer one has replaced. */
async function isOutdated(
  conversation: Conversation,
  { statusStory, profileCover }: Pick<MessageContent, 'statusStory' | 'profileCover'>,
): Promise<boolean> {
  if (statusStory) {
    return hasStoryEnded(statusStory) || (await conversation.publications.storyDeleted('peer', statusStory.id));
  }
  const held = conversation.pendingWork().latestCover.peer?.profileCover;
  return profileCover !== undefined && held !== undefined && compareProfileCovers(held, profileCover) > 0;
}

function discard(conversation: Conversation, id: string): Promise<void> {
  return conversation.serialize(async () => {
    const { historyKey, identity, peer } = conversation;
    await saveHistoryDeletions(keyValueStore, historyKey, identity, [{ id, from: 'peer' }], randomBytes);
    await conversation.commit([]);
    await removeAttachment(identity, peer, 'peer', id);
  });
}

/** Its media first: a message that is in the history has all that belongs to it. True when it is there now, and is new. */
async function store(
  conversation: Conversation,
  packet: PeerPacket,
  message: ChatMessage,
  recording: VoiceMessage | undefined,
): Promise<boolean> {
  const { attachment } = message;
  const isWanted = async () =>
    !findMessage(conversation.messages, message) && !(await isDeletedHere(conversation, message));
  // Not in the chain: a file takes its time, and the chat goes on.
  if (attachment && (await isWanted())) await downloadFile(conversation, packet, attachment);
  return conversation.serialize(async () => {
    if (findMessage(conversation.messages, message)) return false;
    if (recording && (await isWanted())) await storeRecording(conversation, message.id, recording);
    await conversation.commit([message]);
    return !findMessage(conversation.messages, message)?.deleted;
  });
}

async function storeRecording({ identity, peer }: Conversation, id: string, recording: VoiceMessage): Promise<void> {
  try {
    await saveVoice(identity, peer, 'peer', id, recording);
  } catch (failure) {
    await removeVoice(identity, peer, 'peer', id).catch(() => {});
    throw failure;
  }
}

function bringToFront(conversation: Conversation): void {
  promoteContact(conversation.peer, conversation.identity.publicKey).catch(() => {
    if (conversation.closed) return;
    conversation.hooks.error('Сообщение получено, но порядок контактов не удалось сохранить.');
  });
}
