/*
 * Applies receipts and reactions that arrive as ordinary packets to messages already in the chat.
 * Both functions check the packet's data, look the target up by author and id, and commit the
 * result. A target that is absent, deleted or secure is passed over, and nothing is kept to be
 * applied later.
 */
import type { PeerPacket } from '@/core/crypto/sealed-packets';
import { findGroupMessage } from '@/model/messages/groups/group-merge';
import { withReaction, withReceipt } from '../activity/archive-controls';
import { GroupProtocolError } from '../conversation/errors';
import type { GroupCore } from '../conversation/group-core';
import { isReactionData, isReceiptData } from './control-data';

/** A receipt from a server that has no archive. */
export async function receiveReceipt(chat: GroupCore, { from, data }: PeerPacket): Promise<void> {
  if (!isReceiptData(data)) throw new GroupProtocolError('Неверное подтверждение общего чата.');
  const { targetAuthor: author, ids, stage, previewIds } = data;
  if (author !== chat.publicKey) return;
  const receipt = { from, time: Date.now(), isRead: stage === 'read', previewIds };
  // Repeated ids count once: ids [a, a, b] with b deleted give one changed message. If none is
  // left, nothing is committed.
  const confirmed = [...new Set(ids)].flatMap(id => {
    const message = findGroupMessage(chat.messages, { author, id });
    return message && !message.deleted && !message.secure ? [withReceipt(message, receipt)] : [];
  });
  if (confirmed.length) await chat.commit(confirmed);
}

/** The same for a reaction. One to a message that isn't here is lost. */
export async function receiveReaction(chat: GroupCore, { from, id, time, data }: PeerPacket): Promise<void> {
  if (!isReactionData(data)) throw new GroupProtocolError('Неверная реакция.');
  const { targetAuthor: author, targetId, emoji } = data;
  const message = findGroupMessage(chat.messages, { author, id: targetId });
  if (!message || message.deleted || message.secure) return;
  await chat.commit([withReaction(message, from, { emoji, time, id })]);
}
