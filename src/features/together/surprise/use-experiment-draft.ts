import { useState } from 'react';
import { EXPERIMENT_MAX_ITEMS, EXPERIMENT_NOTE_LIMIT } from '@/model/activities/experiment/packet';
import type { ExperimentThread } from '@/model/activities/experiment/threads';
import { useBegunWork } from '@/ui/kit/windows/begun-work';
import { useBegunWords } from '@/ui/kit/windows/unsent-words';
import type { TogetherExperiment } from '../tools/catalogue';

/** What somebody writes before it is sent. */
export type ExperimentDraft = {
  title: string;
  note: string;
  items: readonly string[];
  /** They are added to the note. */
  comments: readonly string[];
  comment: string;
};

/** What is being written for something new, and what would be sent of it. `onEdit` is called with each change. */
export function useExperimentDraft(tool: TogetherExperiment, isBusy: boolean, onEdit: () => void) {
  const [draft, setDraft] = useState<ExperimentDraft>(() => emptyDraft(tool));
  const edit = (change: Partial<ExperimentDraft>) => {
    onEdit();
    setDraft(known => ({ ...known, ...change }));
  };
  const words = [draft.title, draft.note, ...draft.comments, draft.comment, ...draft.items].filter(Boolean);
  /** Something stands there, and would be lost. */
  const isWritten = words.length > 0;
  useBegunWork(isWritten);
  useBegunWords(isBusy ? '' : words.join('\n'));

  const title = clean(draft.title);
  const note = noteOf(draft);
  const tasks = draft.items.map(clean).filter(Boolean);
  /** What keeps it from being sent, where that isn't an empty field. */
  const obstacle =
    note.length > EXPERIMENT_NOTE_LIMIT
      ? 'Записка вместе с дополнениями слишком длинная.'
      : areTasks(tasks)
        ? ''
        : 'Два пункта называются одинаково.';
  return {
    draft,
    edit,
    isWritten,
    title,
    note,
    tasks,
    obstacle,
    isComplete: title !== '' && tasks.length > 0 && !obstacle,
    /** Puts them behind those that are written, as far as there is room. */
    addTasks(added: readonly string[]) {
      const own = draft.items.filter(item => item.trim());
      const more = added.filter(task => own.every(item => areTasks([item, task])));
      edit({ items: [...own, ...more.slice(0, Math.max(0, EXPERIMENT_MAX_ITEMS - own.length))] });
    },
    /** Begins with nothing, or with all that `former` had. */
    reset(former?: ExperimentThread) {
      const { title = '', note = '' } = former?.root.packet ?? {};
      const items = former?.steps.map(step => step.title);
      setDraft({ ...emptyDraft(tool), title, note, ...(items && { items }) });
    },
  };
}

const emptyDraft = (tool: TogetherExperiment): ExperimentDraft => ({
  title: '',
  note: '',
  items: tool === 'surprise' ? [''] : ['', ''],
  comments: [],
  comment: '',
});

/** Without line breaks and the like: each text has a line of its own in the message. */
export const clean = (text: string) => text.replace(/[\0-\x1f\x7f]/g, ' ').trim();

export const noteOf = ({ note, comments, comment }: ExperimentDraft) =>
  clean([note, ...comments, comment].filter(part => part.trim()).join(' · '));

/** Whether each has a text of its own. */
export function areTasks(items: readonly string[]): boolean {
  const texts = items.map(item => clean(item).toLowerCase());
  return texts.every(Boolean) && new Set(texts).size === texts.length;
}
