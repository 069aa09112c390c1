import type { ChatMarks } from '@/model/messages/local/chat-marks';
import { type ChatMessage, type HistoryRef, historyKey as nameOf } from '@/model/messages/message-records';

/**
 * Messages that a mark has deleted while the stored history still had them: their content may still be there. It stands
 * among the marks of the history, behind those that delete, and changes nothing.
 */
export class DeletedMessages implements ChatMarks {
  readonly prefixes = [];
  private readonly found = new Map<string, ChatMessage>();

  keysOf(): readonly string[] {
    return [];
  }

  find(): readonly ChatMessage[] {
    return [];
  }

  apply(...[messages, , before]: Parameters<ChatMarks['apply']>): readonly ChatMessage[] {
    for (const [place, message] of messages.entries()) {
      const stored = before[place];
      if (message.deleted && stored && !stored.deleted) this.found.set(nameOf(stored), stored);
    }
    return messages;
  }

  list(): ChatMessage[] {
    return [...this.found.values()];
  }

  forget(messages: readonly HistoryRef[]): void {
    for (const message of messages) this.found.delete(nameOf(message));
  }
}
