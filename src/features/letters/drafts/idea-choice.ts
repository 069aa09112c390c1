import { createKeptRecord } from '@/basics/use-part';
import type { MailboxDraft } from '@/model/letters/drafts/mailbox-draft';
import { hasRoomFor, type LetterIdea, withIdea } from './draft-ideas';

type Words = Pick<MailboxDraft, 'title' | 'text'>;

type IdeaState = {
  /** Waits until people say what becomes of their own words. */
  readonly idea: LetterIdea | undefined;
  /** The words that an idea has replaced. */
  readonly replaced: Words | undefined;
};

/** Ideas for the letter that is being written. `written` gives its words as long as they may change, `write` changes them. */
export function createIdeaChoice(written: () => Words | undefined, write: (words: Partial<Words>) => void) {
  const { current, watch, put, notify } = createKeptRecord<IdeaState>({ idea: undefined, replaced: undefined });

  const change = (news: Partial<IdeaState>) => {
    put({ ...current(), ...news });
    notify();
  };

  return {
    current,
    watch,

    propose(title: string, text?: string): void {
      const idea = { title, text };
      const words = written();
      if (!words) return;
      if (hasRoomFor(idea, words)) write({ title, ...(text !== undefined && { text }) });
      else change({ idea });
    },

    apply(how: 'append' | 'replace'): void {
      const words = written();
      const { idea } = current();
      const next = words && idea && withIdea(words, idea, how);
      if (!next) return;
      write(next);
      change({ idea: undefined, replaced: { title: words.title, text: words.text } });
    },

    cancel: () => change({ idea: undefined }),

    undo(): void {
      const { replaced } = current();
      if (replaced) write(replaced);
    },

    /** Other words were written since: what an idea has replaced doesn't come back. */
    forgetReplaced: () => change({ replaced: undefined }),

    /** For a new letter. */
    reset: () => change({ idea: undefined, replaced: undefined }),
  };
}
