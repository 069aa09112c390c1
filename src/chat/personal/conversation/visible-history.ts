import { noteSuccessor, sameUpTo } from '@/model/messages/list-successors';
import type { ChatMessage } from '@/model/messages/message-records';
import { visibleMessages } from '@/model/messages/tombstones';

/** What people see of a history: the same list as long as nothing changes. */
export class VisibleHistory {
  private messages: readonly ChatMessage[] = [];
  private visible: readonly ChatMessage[] = [];

  /** What stands before the first change is taken over: a chat may be long, and most changes are at its end. */
  of(messages: readonly ChatMessage[]): readonly ChatMessage[] {
    if (messages !== this.messages) {
      this.visible = this.after(messages);
      this.messages = messages;
    }
    return this.visible;
  }

  private after(messages: readonly ChatMessage[]): readonly ChatMessage[] {
    const { visible } = this;
    const start = sameUpTo(this.messages, messages);
    const kept = visible.length - visibleMessages(this.messages.slice(start)).length;
    const others = visibleMessages(messages.slice(start));
    if (kept + others.length === messages.length) return messages;
    const next = (kept === visible.length ? visible : visible.slice(0, kept)).concat(others);
    noteSuccessor(visible, next, kept);
    return next;
  }
}
