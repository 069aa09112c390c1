import { compareTexts } from '@/basics/text-order';
import { fileSize } from '@/core/formats/attachment';
import type { AttachmentKind } from '@/core/formats/attachment-limits';
import { dateWriter } from '@/core/i18n/date-writer';
import { t } from '@/core/i18n/language';
import type { AnyMessage, ChatMessage } from '@/model/messages/message-records';
import { attachmentSize } from '@/model/messages/streaming-video-card';
import { contactFileKey } from '@/screens/actions/files/file-actions';
import { isChatFile } from '@/screens/actions/files/removed-media';

/** A file that was sent in a chat: a photo, a video, a document or a voice message. */
export type ChatFileEntry = {
  /** The message's key in its history. */
  key: string;
  message: AnyMessage;
  kind: AttachmentKind | 'voice';
  name: string;
  bytes: number;
  /** As people read it. */
  size: string;
  /** When it came or was sent. */
  time: number;
};

export type ChatFileFilter = 'all' | 'media' | 'file' | 'voice';

/** So many files are listed at first, and so many more each time. */
export const CHAT_FILE_PAGE_SIZE = 60;

/**
 * What lists the files of a chat, newest first. The entry of a message that hasn't changed stays the same object. Make
 * another one when the language changes: voice messages are named in it.
 */
export function createChatFiles(): (messages: readonly AnyMessage[]) => ChatFileEntry[] {
  const known = new WeakMap<object, ChatFileEntry>();
  return messages => {
    const entries = new Map<string, ChatFileEntry>();
    for (const message of messages) {
      const entry = known.get(message) ?? entryOf(message);
      if (!entry) continue;
      known.set(message, entry);
      entries.set(entry.key, entry);
    }
    return [...entries.values()].sort((one, other) => other.time - one.time || compareTexts(other.key, one.key));
  };
}

function entryOf(message: AnyMessage): ChatFileEntry | undefined {
  if (!isChatFile(message)) return undefined;
  const { attachment, voice } = message;
  const key = contactFileKey(message);
  const time = receptionTime(message) ?? message.time;
  if (attachment) {
    const { kind, name, bytes } = attachment;
    return { key, message, kind, name, bytes, size: attachmentSize(attachment), time };
  }
  if (!voice) return undefined;
  const { mime, bytes } = voice;
  return { key, message, kind: 'voice', name: voiceName(mime), bytes, size: fileSize(bytes), time };
}

function voiceName(mime: string): string {
  const ending = mime === 'audio/mp4' ? 'm4a' : mime === 'audio/ogg' ? 'ogg' : 'webm';
  return t('Голосовое сообщение.') + ending;
}

function receptionTime(message: AnyMessage): number | undefined {
  const { from, receivedAt } = message as ChatMessage;
  return from === 'peer' && receivedAt && Number.isFinite(receivedAt) && receivedAt > 0 ? receivedAt : undefined;
}

/** Says what the time of a file is, translated. */
export function chatFileTimeLabel({ message }: ChatFileEntry): string {
  if (message.from === 'me') return t(message.status === 'pending' ? 'Ожидает отправки' : 'Отправлено');
  return t(receptionTime(message) ? 'Получено' : 'Дата сообщения');
}

export function isVisualFile({ kind }: ChatFileEntry): boolean {
  return kind === 'image' || kind === 'video';
}

export function filterChatFiles(files: readonly ChatFileEntry[], filter: ChatFileFilter): readonly ChatFileEntry[] {
  if (filter === 'all') return files;
  return files.filter(file => (filter === 'media' ? isVisualFile(file) : file.kind === filter));
}

export function sizeOfFiles(files: readonly ChatFileEntry[]): number {
  return files.reduce((sum, { bytes }) => sum + bytes, 0);
}

/** The full date and time of a file. */
export const chatFileDate = dateWriter({
  day: 'numeric',
  month: 'short',
  year: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
});
