import type { Identity } from '@/core/crypto/identity';
import type { StoredTexts } from '@/core/storage/history/serialized-storage';
import { keyValueStore } from '@/platform/key-value-store';
import { openDeletionMark } from '../deletion-marks';
import { findMessage } from '../history-merge';
import { type ChatMessage, type HistoryRef, historyKey } from '../message-records';
import { deleteLocalMessages } from '../tombstones';

/** Records of one kind that lie beside a history and change what its messages say, whoever writes them and when. */
export type ChatMarks = {
  /** What their keys begin with. */
  readonly prefixes: readonly string[];
  /** The keys of those that could still change this message. */
  keysOf(message: ChatMessage): readonly string[];
  /** The messages of a history that the mark of this key is about. */
  find(key: string, messages: readonly ChatMessage[]): readonly ChatMessage[];
  /**
   * The messages as the stored marks leave them, in the same places; the same object where nothing changes. `before` has
   * the copies that are stored so far, none for a new message.
   */
  apply(
    messages: readonly ChatMessage[],
    marks: StoredTexts,
    before: readonly (ChatMessage | undefined)[],
  ): readonly ChatMessage[];
};

/** Deleted here, or by the own command for both sides. */
export function deletionMarks(historyPath: string, identity: Identity): ChatMarks {
  const [marks, commands] = [`${historyPath}:deleted:`, `${historyPath}:delete-all:me:`];
  return {
    prefixes: [marks, commands],
    keysOf(message) {
      if (message.deleted) return [];
      return [marks + historyKey(message), ...(message.from === 'me' ? [commands + message.id] : [])];
    },
    find(key, messages) {
      const [from, id] = key.startsWith(marks)
        ? key.slice(marks.length).split(':')
        : ['me', key.slice(commands.length)];
      const message = findMessage(messages, { from, id } as HistoryRef);
      return message ? [message] : [];
    },
    apply(messages, stored) {
      const deleted = [...stored].flatMap(([key, text]) =>
        text !== null && (key.startsWith(marks) || key.startsWith(commands))
          ? [openDeletionMark(historyPath, key, text, identity)]
          : [],
      );
      return deleteLocalMessages(messages, deleted);
    },
  };
}

/** Which marks exist beside a history. They are listed once; after that every write tells of its own. */
export class KnownMarks {
  private readonly known = new Set<string>();
  /** Written since they were taken last. */
  private news = new Set<string>();
  private readonly stop: () => void;

  constructor(private readonly kinds: readonly ChatMarks[]) {
    this.stop = keyValueStore.watch(keys => this.add(keys));
  }

  get hasNews(): boolean {
    return this.news.size > 0;
  }

  add(keys: Iterable<string>): void {
    for (const key of keys) {
      if (!this.kindOf(key)) continue;
      this.known.add(key);
      this.news.add(key);
    }
  }

  /** Whoever takes them applies them, or adds them again. */
  takeNews(): ReadonlySet<string> {
    const { news } = this;
    this.news = new Set();
    return news;
  }

  /** The marks that `news` and the `changed` messages call for, and the messages of the history that they are about. */
  concerning(
    messages: readonly ChatMessage[],
    changed: readonly ChatMessage[],
    news: ReadonlySet<string>,
  ): { keys: ReadonlySet<string>; marked: ReadonlySet<ChatMessage> } {
    const keys = new Set<string>();
    const marked = new Set<ChatMessage>();
    for (const key of news) {
      const kind = this.kindOf(key)!;
      for (const message of kind.find(key, messages)) {
        if (!kind.keysOf(message).includes(key)) continue;
        keys.add(key);
        marked.add(message);
      }
    }
    if (this.known.size > 0) {
      for (const message of changed) {
        for (const key of this.kinds.flatMap(kind => kind.keysOf(message))) if (this.known.has(key)) keys.add(key);
      }
    }
    return { keys, marked };
  }

  apply(...[messages, marks, before]: Parameters<ChatMarks['apply']>): readonly ChatMessage[] {
    return marks.size ? this.kinds.reduce((result, kind) => kind.apply(result, marks, before), messages) : messages;
  }

  close(): void {
    this.stop();
  }

  private kindOf(key: string): ChatMarks | undefined {
    return this.kinds.find(({ prefixes }) => prefixes.some(prefix => key.startsWith(prefix)));
  }
}
