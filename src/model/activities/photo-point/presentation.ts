import { entryKey, type ToolEntry } from '../packet-text';
import { photoPointEntryQuestion } from './message-roles';
import type { PhotoPointQuestionRecord, PhotoPointThread } from './thread-record';
import { buildPhotoPointIndex, type PhotoPointIndex } from './threads';

/** How a chat shows its threads: one card at each photo, with what belongs to it folded away. All keys are those of messages. */
export type PhotoPointPresentation = {
  index: PhotoPointIndex;
  /** What the timeline leaves out. */
  hidden: Set<string>;
  /** The threads in which something was asked, by their photos. */
  roots: Map<string, PhotoPointThread>;
  /** For every message of these threads the photo that it belongs to. */
  rootOf: Map<string, string>;
};

/** `isRoom`: the chat is there for its threads alone, and has no timeline. */
export function photoPointPresentation(entries: readonly ToolEntry[], isRoom = false): PhotoPointPresentation {
  const index = buildPhotoPointIndex(entries, Date.now(), isRoom);
  const presentation: PhotoPointPresentation = { index, hidden: new Set(), roots: new Map(), rootOf: new Map() };
  const { hidden, roots, rootOf } = presentation;
  for (const [root, thread] of index.threads) {
    if (!thread.initialQuestion) continue;
    roots.set(root, thread);
    rootOf.set(root, root);
    const { comparison } = thread;
    for (const entry of [...(comparison ? [comparison] : []), ...photoPointThreadEntries(thread)]) {
      const key = entryKey(entry);
      rootOf.set(key, root);
      // People see in the timeline what is still on its way.
      const isSending = entry.message.status === 'pending' || entry.message.status === 'queued';
      if (key !== root && !isSending) hidden.add(key);
    }
  }
  return presentation;
}

/** Every question with its responses behind it; those that were taken back come last. */
export function photoPointThreadEntries(thread: PhotoPointThread): ToolEntry[] {
  return [...thread.questions, ...thread.removedQuestions].flatMap(questionEntries);
}

export function photoPointThreadTopic(thread: PhotoPointThread, fallback: string): string {
  const first = thread.initialQuestion ?? thread.questions[0]?.entry;
  return (first && photoPointEntryQuestion(first).topic) ?? fallback;
}

/** What the overview of a thread shows by itself, so that whoever sees it has read these messages. */
export function photoPointOverviewEntries(thread: PhotoPointThread): ToolEntry[] {
  const entries = new Map<string, ToolEntry>();
  const add = (entry: ToolEntry | undefined) => {
    if (entry && !entries.has(entryKey(entry))) entries.set(entryKey(entry), entry);
  };
  add(thread.root);
  add(thread.comparison);
  add(thread.finished?.entry);
  for (const question of thread.removedQuestions) questionEntries(question).forEach(add);
  for (const { responses } of thread.questions) {
    for (const { action, entry } of responses) {
      // An agreement of several lines has a comment, which only the question's own page shows.
      const isSeen =
        action === 'agree' ? !entry.message.text.includes('\n') : action === 'remove' || action === 'withdraw';
      if (isSeen) add(entry);
    }
  }
  return [...entries.values()];
}

/** What people have said there, which the overview doesn't show. */
export function photoPointDiscussion(thread: PhotoPointThread): ToolEntry[] {
  const overview = new Set(photoPointOverviewEntries(thread));
  return photoPointThreadEntries(thread).filter(entry => !overview.has(entry));
}

function questionEntries(question: PhotoPointQuestionRecord): ToolEntry[] {
  return [question.entry, ...question.responses.map(response => response.entry)];
}
