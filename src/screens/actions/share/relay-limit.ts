/*
 * Counts the messages that carry an attachment or a voice, and refuses more than four of them.
 */
import type { AnyMessage } from '@/model/messages/message-records';

export const MAX_RELAY_FILES = 4;
export const FILE_RELAY_LIMIT_NOTICE = 'Можно переслать или отправить в другое приложение не более 4 файлов за раз.';

type FileMessage = Pick<AnyMessage, 'attachment' | 'voice'>;

/** Texts that go with the files don't count. */
export function canRelayFiles(messages: readonly FileMessage[]): boolean {
  // An empty list gives 0 and passes; a message with both media adds 1.
  return messages.filter(({ attachment, voice }) => attachment || voice).length <= MAX_RELAY_FILES;
}

export function assertFileRelayLimit(messages: readonly FileMessage[]): void {
  if (!canRelayFiles(messages)) throw new Error(FILE_RELAY_LIMIT_NOTICE);
}
