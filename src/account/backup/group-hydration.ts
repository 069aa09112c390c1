import { throwIfAborted } from '@/basics/abort';
import { sharedTime } from '@/basics/shared-time';
import type { GroupConversation } from '@/chat/groups/conversation/group-conversation';
import { pendingFileStatus } from '@/chat/groups/files/file-status';
import { retainedGroupRuntime } from '@/chat/groups/runtime/group-runtime';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal } from '@/core/crypto/local-sealing';
import { groupsKey } from '@/core/crypto/profile/stored-keys';
import { isWrongFile } from '@/core/storage/media/attachment-receive';
import { type GroupMessage, groupMessageKey } from '@/model/messages/message-records';
import { InvalidFilePartFrame, isRefusal } from '@/net/api/client/request-errors';
import { keyValueStore } from '@/platform/key-value-store';
import { type BackupWatch, CANCELLED } from './archive-reader';
import { MOST_FILE_BYTES, tooManyFiles } from './files-fit';

/** The way through what was said: the rest is that through the files. */
const HISTORIES = 0.4;

/**
 * Brings all that the server still has of the group chats onto the device. Gives the groups in which something is missing all
 * the same, one title for each file.
 */
export async function hydrateGroupsForBackup(identity: Identity, { signal, progress }: BackupWatch): Promise<string[]> {
  const stored = await keyValueStore.getItem(groupsKey(identity.publicKey));
  const groups = stored === null ? [] : decryptLocal(stored, identity);
  if (!Array.isArray(groups)) throw new Error('Неверные данные общих чатов.');
  if (!groups.some(group => group?.state === 'active')) return [];
  const hub = retainedGroupRuntime();
  if (!hub) throw new Error('Для полной копии общих чатов подключитесь к серверу.');
  await hub.refresh(true);
  if (hub.error) throw new Error(hub.error);

  const chats = [...hub.conversations.values()];
  const media: [chat: GroupConversation, message: GroupMessage][] = [];
  let bytes = 0;
  for (const [at, chat] of chats.entries()) {
    await loadWhole(chat, signal);
    progress?.((HISTORIES * (at + 1)) / chats.length);
    for (const message of chat.messages) {
      const { deleted, attachment, voice } = message;
      if (deleted || !(attachment ?? voice) || chat.removedMediaKeys.has(groupMessageKey(message))) continue;
      bytes += (attachment ?? voice)!.bytes;
      media.push([chat, message]);
    }
  }
  if (bytes > MOST_FILE_BYTES) throw tooManyFiles(bytes);
  const lost: string[] = [];
  for (const [at, [chat, message]] of media.entries()) {
    throwIfAborted(signal, CANCELLED);
    if (!(await fetchMedia(chat, message))) lost.push(chat.summary.title);
    progress?.(HISTORIES + ((1 - HISTORIES) * (at + 1)) / media.length);
  }
  return lost;
}

async function loadWhole(chat: GroupConversation, signal: AbortSignal | undefined): Promise<void> {
  const { archive } = chat;
  for (let before = -1; archive.hasOlder && archive.cursor?.before !== before; ) {
    throwIfAborted(signal, CANCELLED);
    before = archive.cursor?.before ?? -1;
    await archive.loadOlder();
    if (archive.error) throw new Error(archive.error);
  }
}

/** False for what nobody has any more, or is another file than its message names: it can't hold up all backups to come. */
async function fetchMedia(chat: GroupConversation, message: GroupMessage): Promise<boolean> {
  try {
    if (message.attachment) await chat.attachmentData(message);
    if (message.voice) await chat.voiceData(message);
    return true;
  } catch (failure) {
    const isWrong = isWrongFile(failure) || isWrongPart(failure);
    if (isWrong || isServerWithout(chat, message) || isRefusal(failure)) return false;
    // What its sender still uploads comes later, to another phone as well.
    if (message.mediaDownload && !(await pendingFileStatus(chat, message, false)).ready) return true;
    throw failure;
  }
}

const WRONG_PART = [
  'Проверка подлинности сообщения не пройдена. Сверьте ключи.',
  'Фрагмент относится к другому файлу.',
  'Повреждённый фрагмент файла.',
];

/** Whether a part is as wrong as its sender has sealed it. One that was damaged on its way comes again. */
function isWrongPart(failure: unknown): boolean {
  return failure instanceof Error && WRONG_PART.includes(failure.message) && !(failure instanceof InvalidFilePartFrame);
}

/** The server keeps files for a while only, and those of a membership. */
function isServerWithout({ epoch }: GroupConversation, { remote, secureMedia, serverDeleted }: GroupMessage): boolean {
  if (serverDeleted || !remote) return serverDeleted === true || !secureMedia;
  return remote.expiresAt <= sharedTime() || remote.recipientEpoch !== epoch;
}
