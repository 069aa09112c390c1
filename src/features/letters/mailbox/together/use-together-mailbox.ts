/*
 * Joins the mailbox, its list, the selection and the writing steps into the one object that the
 * pages share. It adds what depends on several of them: leaving a letter, going back, and asking
 * before a draft is left.
 */
import { useState } from 'react';
import { useSocialRuntime } from '@/chat/letters/use-social-runtime';
import { mailboxOpened, socialLetterRef } from '@/model/letters/social-letter';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useMailbox } from '../../drafts/use-mailbox';
import type { MailboxProps } from '../../hub/mailboxes';
import { useMailboxList } from '../list-state';
import { useMailboxSelection } from '../selection';
import { useWriting } from '../use-writing';

export type JointMailbox = ReturnType<typeof useTogetherMailbox>;

/** The mailbox of letters for two, as it is used: what it lists, and the way through its pages. */
export function useTogetherMailbox({ hub, initialLetter, onBack }: Omit<MailboxProps, 'backRef'>) {
  const mailbox = useMailbox(hub, initialLetter, 'together');
  const selection = useMailboxSelection(mailbox);
  const list = useMailboxList(mailbox, selection);
  /** The page that also shows what there is to know of letters. */
  const [informed, setInformed] = useState<string>();
  const [isLeaving, setLeaving] = useState(false);
  const { page, selected, busy, recorder } = mailbox;
  // The letter is looked up anew from the shared state, so it becomes undefined once it is gone
  // from there.
  const letter = useSocialRuntime(({ letters }) =>
    letters.find(each => each.mode === 'together' && socialLetterRef(each) === selected),
  );

  const writing = useWriting(mailbox, list, letter);

  const leaveLetter = useSteadyHandler(() => {
    // A letter opened during this visit no longer fits 'closed', so the filter moves on to
    // 'opened', where it can be seen.
    if (letter && mailboxOpened(letter) && list.filter === 'closed') list.choose(list.side, 'opened');
    mailbox.go('list');
  });
  const back = useSteadyHandler(() => {
    // Each call undoes just one layer: menu, then confirmation, then selection, then the page.
    if (busy || recorder.processing || selection.busy) return;
    if (list.isMenuOpen) return list.setMenuOpen(false);
    if (selection.confirm) return selection.setConfirm(false);
    if (selection.refs) return selection.reset();
    setInformed(undefined);
    if (page === 'list') return onBack();
    if (page === 'letter') return leaveLetter();
    if (page === 'preview') return mailbox.go('compose');
    // A draft with content brings up the question instead of leaving.
    if (mailbox.hasDraft) return setLeaving(true);
    writing.leave();
  });

  return {
    ...writing,
    mailbox,
    selection,
    list,
    /** The open one, as long as it is there. */
    letter,
    leaveLetter,
    back,
    isInformed: informed === page,
    // Storing the page's name hides the information on other pages.
    toggleInformation: () => setInformed(known => (known === page ? undefined : page)),
    isLeaving,
    stay: () => setLeaving(false),

    async finish(save: boolean): Promise<void> {
      // The menu closes even if saving stopped because the recorder didn't finish.
      await writing.finish(save);
      setLeaving(false);
    },
  };
}
