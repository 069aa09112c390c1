import { throwIfAborted } from '@/basics/abort';
import { sharedTime } from '@/basics/shared-time';
import { sameKeys } from '@/core/crypto/identity';
import { MEDIA_REMOVED } from '@/core/storage/media/prepared-media';
import { findGroupMessage } from '@/model/messages/groups/group-merge';
import { type GroupMessage, groupMessageKey } from '@/model/messages/message-records';
import type { GroupCore } from '../conversation/group-core';

/** The file can't be had any more, here or from the server: nobody needs to try again. */
export class MediaGoneError extends Error {
  override name = 'MediaGoneError';
  readonly status = 410;

  constructor() {
    super('Файл больше недоступен.');
  }
}

export function checkMediaCancelled(signal?: AbortSignal): void {
  throwIfAborted(signal, 'Загрузка отменена.');
}

export function assertMessageAvailable(chat: GroupCore, message: GroupMessage): void {
  chat.assertOpen();
  if (chat.removedMediaKeys.has(groupMessageKey(message))) throw new Error(MEDIA_REMOVED);
  if (message.deleted || findGroupMessage(chat.messages, message)?.deleted) throw new Error('Сообщение удалено.');
}

/** Fails for a file that may no longer be fetched. */
export function assertPendingAccess(chat: GroupCore, message: GroupMessage, signal?: AbortSignal): void {
  checkMediaCancelled(signal);
  assertMessageAvailable(chat, message);
  const { hub, epoch, readOnly, mediaIdentity } = chat;
  const { remote } = message;
  const held = findGroupMessage(chat.messages, message);
  const isThere =
    remote &&
    held &&
    !readOnly &&
    !held.serverDeleted &&
    held.remote?.wireId === remote.wireId &&
    held.remote.recipientEpoch === epoch &&
    held.remote.expiresAt > sharedTime() &&
    sameKeys(hub.identity, mediaIdentity);
  if (!isThere) throw new MediaGoneError();
}

/** The stored copy, or the message itself. */
export function resolveMessage(chat: GroupCore, message: GroupMessage): GroupMessage {
  const { id, from, author } = message;
  const held = author
    ? findGroupMessage(chat.messages, message)
    : chat.messages.find(other => other.id === id && other.from === from);
  return held?.from === from ? held : message;
}
