import {
  isExactRecord,
  isHex,
  isIdentifier,
  isIntegerWithin,
  isOneOf,
  isRecord,
  isTextWithin,
  type UnknownRecord,
} from '@/basics/record-checks';
import { compareTexts } from '@/basics/text-order';
import { parseAttachment } from '@/core/formats/attachment';
import { MESSAGE_TEXT_LIMIT } from '@/core/formats/message-limits';
import { MESSAGE_STATUSES } from '@/core/formats/message-status';
import { parseMediaDownload } from '@/core/formats/progressive-preview';
import { parseSecureChatCheckpoint } from '@/core/formats/secure-checkpoint';
import { parseSecureMedia } from '@/core/formats/secure-media';
import { activityDeletionReply } from '../../activities/deletion-replies';
import { parseMessageOptions } from '../message-options';
import { type GroupMessage, type GroupRemoteRef, type MessageOptions, SECURE_FAILURES } from '../message-records';
import { isReaction } from '../reactions';
import { groupId, groupKey } from './group-record';

const DAMAGED = 'История общего чата повреждена.';

/** The order of a group history: the oldest message first. */
export function compareGroupMessages(one: GroupMessage, other: GroupMessage): number {
  return one.time - other.time || compareTexts(one.author, other.author) || compareTexts(one.id, other.id);
}

/** What a group message may carry beside its content. */
export function groupMessageOptions(message: UnknownRecord): MessageOptions {
  const { togetherInvite, frame, location, statusStory, profileCover } = message;
  if ([togetherInvite, frame, location, statusStory, profileCover].some(part => part !== undefined)) {
    throw new Error('Неподдерживаемое сообщение общего чата.');
  }
  return parseMessageOptions(message);
}

/** Checks a stored group history and sorts it. One damaged message fails the whole. */
export function parseGroupMessages(list: unknown, ownKey: string): GroupMessage[] {
  if (!Array.isArray(list)) throw new Error(DAMAGED);
  return list.map(message => parseGroupMessage(message, ownKey)).sort(compareGroupMessages);
}

function parseGroupMessage(value: unknown, ownKey: string): GroupMessage {
  if (
    !isRecord(value) ||
    !groupId(value.id) ||
    !groupKey(value.author) ||
    !groupId(value.senderEpoch) ||
    value.from !== (value.author === ownKey ? 'me' : 'peer') ||
    !Number.isFinite(value.time) ||
    !isTextWithin(value.text, 0, MESSAGE_TEXT_LIMIT) ||
    !isOneOf(value.status, MESSAGE_STATUSES)
  ) {
    throw new Error(DAMAGED);
  }
  const message = { ...value, ...groupMessageOptions(value) } as GroupMessage;
  check(value.authorName === undefined || isTextWithin(value.authorName, 0, 80), 'Неверное имя участника.');
  check(value.authorColorIndex === undefined || isIntegerWithin(value.authorColorIndex, 0), 'Неверный цвет участника.');
  check(!value.remote || isRemoteRef(value.remote), 'Неверная ссылка на историю общего чата.');
  check(
    !value.secure ||
      (isExactRecord(value.secure, ['room', 'senderDevice']) &&
        isIdentifier(value.secure.room, 64) &&
        isHex(value.secure.senderDevice, 32) &&
        !value.remote),
    'Неверная защита сообщения общего чата.',
  );
  if (value.secureCheckpoint) {
    message.secureCheckpoint = parseSecureChatCheckpoint(value.secureCheckpoint);
    check(value.from === 'me', 'Неверная защита черновика общего чата.');
  }
  check(
    value.secureFailure === undefined ||
      (isOneOf(value.secureFailure, SECURE_FAILURES) &&
        value.from === 'me' &&
        Boolean(value.secure) &&
        value.status === 'pending'),
    'Неверный статус неотправленного сообщения.',
  );
  if (value.secureMedia) {
    const media = parseSecureMedia(value.secureMedia);
    check(
      media.id === message.id &&
        media.room === message.secure?.room &&
        media.senderDevice === message.secure.senderDevice &&
        media.bytes === message.attachment?.bytes &&
        media.digest === message.attachment.digest,
      'Неверный защищённый файл общего чата.',
    );
    message.secureMedia = media;
  }
  check(!value.groupReactions || isGroupReactions(value.groupReactions), 'Неверные реакции.');
  for (const receipts of [value.recipients, value.deliveredTo, value.readBy]) {
    check(
      receipts === undefined || (Array.isArray(receipts) && receipts.every(groupKey)),
      'Неверное подтверждение общего чата.',
    );
  }
  check(
    value.recipientEpochs === undefined ||
      (isRecord(value.recipientEpochs) &&
        Object.entries(value.recipientEpochs).every(([key, epoch]) => groupKey(key) && groupId(epoch))),
    'Неверные участники общего чата.',
  );
  for (const mark of [value.retryBlocked, value.serverDeleted, value.serverReadSent]) {
    check(mark === undefined || typeof mark === 'boolean', DAMAGED);
  }
  check(
    value.localSeenAt === undefined || isIntegerWithin(value.localSeenAt, 1),
    'Неверная отметка просмотра сообщения.',
  );
  const attachment = value.attachment === undefined ? undefined : parseAttachment(value.attachment);
  check(!parseMediaDownload(value.mediaDownload) || attachment?.delivery, 'Неверное состояние загрузки вложения.');
  if (attachment) message.attachment = attachment;
  return message;
}

function check(isSound: unknown, failure: string): void {
  if (!isSound) throw new Error(failure);
}

function isRemoteRef(value: unknown): value is GroupRemoteRef {
  return (
    isRecord(value) &&
    (value.format === 1 || value.format === 2) &&
    isIntegerWithin(value.seq, 1) &&
    groupId(value.groupId) &&
    groupId(value.wireId) &&
    Number.isSafeInteger(value.revision) &&
    groupKey(value.sender) &&
    groupKey(value.recipient) &&
    groupId(value.senderEpoch) &&
    groupId(value.recipientEpoch) &&
    Number.isFinite(value.createdAt) &&
    Number.isFinite(value.expiresAt) &&
    (value.payloadKey === undefined || groupKey(value.payloadKey))
  );
}

function isGroupReactions(value: unknown): boolean {
  return (
    isRecord(value) &&
    Object.entries(value).every(([member, reaction]) => {
      return (
        groupKey(member) &&
        isRecord(reaction) &&
        isReaction(reaction.emoji) &&
        isHex(reaction.id, 32) &&
        Number.isFinite(reaction.time)
      );
    })
  );
}

/** Whether a stored message is part of this membership: a person who left and came back starts anew. */
export function groupMessageBelongsTo(message: GroupMessage, ownKey: string, group: string, epoch: string): boolean {
  if (message.from === 'me' && message.senderEpoch !== epoch) return false;
  const { remote } = message;
  return (
    !remote ||
    (remote.groupId === group &&
      remote.recipient === ownKey &&
      remote.recipientEpoch === epoch &&
      remote.sender === message.author &&
      remote.senderEpoch === message.senderEpoch)
  );
}

const keptOfDeleted = [
  'readAt',
  'readReceiptSent',
  'recipients',
  'deliveredTo',
  'readBy',
  'secure',
  'secureCheckpoint',
  'deliveryReceiptSent',
  'serverDeleted',
  'serverReadSent',
] as const;

/**
 * What stays of a deleted message: where it was, who has it, and what the activities must know of a deleted step. The key
 * of its content goes. When copies were merged, `known` are those that were tombstones already: only they tell the step.
 */
export function deleteGroupMessage(message: GroupMessage, known: readonly GroupMessage[] = [message]): GroupMessage {
  const { id, author, senderEpoch, from, time, status, remote } = message;
  const tombstone: GroupMessage = { id, author, senderEpoch, from, time, text: '', status, deleted: true };
  for (const part of keptOfDeleted) {
    if (message[part] !== undefined) Object.assign(tombstone, { [part]: message[part] });
  }
  if (remote) {
    const { payloadKey, file, voiceDigest, encryptionRecipient, ...place } = remote;
    tombstone.remote = place;
  }
  for (const source of known) tombstone.replyTo ??= activityDeletionReply(source);
  if (!tombstone.replyTo) delete tombstone.replyTo;
  return tombstone;
}
