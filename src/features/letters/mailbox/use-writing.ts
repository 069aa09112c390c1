import { useState } from 'react';
import type { SocialLetter } from '@/model/letters/social-letter';
import type { Mailbox } from '../drafts/use-mailbox';
import type { useMailboxList } from './list-state';

/** The ways into the writing of a letter, and out of it. `letter` is the one that was open last; `begun` hears of each way in. */
export function useWriting(
  mailbox: Mailbox,
  list: ReturnType<typeof useMailboxList>,
  letter: SocialLetter | undefined,
  begun: () => void = () => {},
) {
  /** The draft is a copy of that letter: whoever drops it is back there. */
  const [isCopy, setCopy] = useState(false);
  const begin = (isFromLetter: boolean) => {
    setCopy(isFromLetter);
    begun();
  };
  const origin = isCopy && letter ? 'letter' : 'list';
  return {
    write(): void {
      begin(false);
      mailbox.go('compose');
    },
    reopen(id: string): void {
      begin(false);
      void mailbox.reopenDraft(id);
    },
    async copy(source: SocialLetter): Promise<void> {
      if (await mailbox.copyToDraft(source)) begin(true);
    },
    /** What was written is kept, or dropped. */
    async finish(save: boolean): Promise<void> {
      // A recording that wasn't added yet belongs to it, too.
      if (save && !(await mailbox.recorder.finish())) return;
      await mailbox.finishDraft(save, () => {
        setCopy(false);
        if (save) list.choose('me');
        return save ? 'list' : origin;
      });
    },
    /** Nothing was written. */
    leave(): void {
      if (mailbox.editingSavedDraft) return void mailbox.finishDraft(false, () => 'list');
      setCopy(false);
      mailbox.go(origin);
    },
    /** The letter is then seen among the own ones. */
    send(): void {
      list.choose('me');
      void mailbox.send();
    },
  };
}
