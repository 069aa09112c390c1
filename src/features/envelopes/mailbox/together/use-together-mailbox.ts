/*
 * Joins the mailbox, its selection and its list into one object for the screen of letters for two.
 * The mailbox holds the page and the draft; this hook adds what surrounds them: whether
 * information is shown, whether leaving is being asked about, and whether the draft is a copy,
 * which decides where going back leads.
 */
import { useState } from 'react';
import { useSocialRuntime } from '@/chat/envelopes/use-social-runtime';
import { mailboxOpened, type SocialLetter, socialLetterRef } from '@/model/envelopes/social-letter';
import { useSteadyHandler } from '@/ui/kit/pages/steady-handler';
import { useSupportMailbox } from '../../drafts/use-support-mailbox';
import type { MailboxProps } from '../../hub/mailboxes';
import { useMailboxList } from '../list-state';
import { useMailboxSelection } from '../selection';

export type JointMailbox = ReturnType<typeof useTogetherMailbox>;

/** The mailbox of letters for two, as it is used: what it lists, and the way through its pages. */
export function useTogetherMailbox({ hub, initialLetter, onBack }: Omit<MailboxProps, 'backRef'>) {
  const mailbox = useSupportMailbox(hub, initialLetter, 'together');
  const selection = useMailboxSelection(mailbox);
  const list = useMailboxList(mailbox, selection);
  /** The page that also shows what there is to know of letters. */
  const [informed, setInformed] = useState<string>();
  const [isLeaving, setLeaving] = useState(false);
  /** The draft is a copy of the letter that was open last. */
  const [isCopy, setCopy] = useState(false);
  const { page, selected, busy, recorder } = mailbox;
  const letter = useSocialRuntime(({ letters }) =>
    letters.find(each => each.mode === 'together' && socialLetterRef(each) === selected),
  );

  const leaveLetter = useSteadyHandler(() => {
    // An opened letter no longer belongs under "closed", so the list moves to "opened" on the same
    // side.
    if (letter && mailboxOpened(letter) && list.filter === 'closed') list.choose(list.side, 'opened');
    mailbox.go('list');
  });
  // Undoes one layer at a time: the confirmation, then the selection, then the page. While
  // something is busy it does nothing. An unsaved draft isn't left but raises the question that
  // `stay` or `finishDraft` answers.
  const back = useSteadyHandler(() => {
    if (busy || recorder.processing || selection.busy) return;
    if (selection.confirm) return selection.setConfirm(false);
    if (selection.refs) return selection.reset();
    setInformed(undefined);
    if (page === 'list') return onBack();
    if (page === 'letter') return leaveLetter();
    if (page === 'preview') return mailbox.go('compose');
    if (mailbox.hasDraft) return setLeaving(true);
    if (mailbox.editingSavedDraft) return void mailbox.finishDraft(false, () => 'list');
    mailbox.go(isCopy && letter ? 'letter' : 'list');
  });
  const write = (begin: () => void) => {
    setCopy(false);
    begin();
  };

  return {
    mailbox,
    selection,
    list,
    /** The open one, as long as it is there. */
    letter,
    leaveLetter,
    back,
    isInformed: informed === page,
    // Remembers the page rather than a yes or no, so information shown on one page doesn't carry
    // over to another.
    toggleInformation: () => setInformed(known => (known === page ? undefined : page)),
    isLeaving,
    stay: () => setLeaving(false),

    compose: () => write(() => mailbox.go('compose')),
    reopenDraft: (id: string) => write(() => void mailbox.reopenDraft(id)),
    async copy(of: SocialLetter): Promise<void> {
      // Set after the copying, and only if it succeeded.
      if (await mailbox.copyToDraft(of)) setCopy(true);
    },
    finishDraft: (save: boolean) =>
      mailbox.finishDraft(save, () => {
        setLeaving(false);
        setCopy(false);
        if (save) list.choose('me', 'all');
        // A discarded copy leads back to its letter if that still exists; a saved draft leads to
        // the list, switched to one's own letters.
        return !save && isCopy && letter ? 'letter' : 'list';
      }),
    send(): void {
      list.choose('me', 'all');
      void mailbox.send();
    },
  };
}
