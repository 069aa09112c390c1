import { useState } from 'react';
import { useSocialRuntime } from '@/chat/envelopes/use-social-runtime';
import type { MailboxFilter } from '@/model/envelopes/mailbox-list';
import { mailboxOpened, type SocialLetter, socialLetterRef } from '@/model/envelopes/social-letter';
import { useSteadyHandler } from '@/ui/kit/pages/steady-handler';
import { useSupportMailbox } from '../../drafts/use-support-mailbox';
import type { MailboxProps } from '../../hub/mailboxes';
import { filtersOf, type MailboxSide } from '../list-controls';
import { useMailboxSelection } from '../selection';

/** So many letters are drawn at first, and more with each press. */
export const PORTION = 30;

export type ListedLetters = {
  readonly side: MailboxSide;
  readonly filter: MailboxFilter;
  /** What is looked for, while the search is open. */
  readonly query: string | undefined;
  readonly shown: number;
};

export type JointMailbox = ReturnType<typeof useTogetherMailbox>;

/** The mailbox of letters for two, as it is used: what it lists, and the way through its pages. */
export function useTogetherMailbox({ hub, initialLetter, onBack }: Omit<MailboxProps, 'backRef'>) {
  const mailbox = useSupportMailbox(hub, initialLetter, 'together');
  const selection = useMailboxSelection(mailbox);
  const [list, setList] = useState<ListedLetters>({
    side: 'peer',
    filter: 'closed',
    query: undefined,
    shown: PORTION,
  });
  const [isFiltering, setFiltering] = useState(false);
  /** The page that also shows what there is to know of letters. */
  const [informed, setInformed] = useState<string>();
  const [isLeaving, setLeaving] = useState(false);
  /** The draft is a copy of the letter that was open last. */
  const [isCopy, setCopy] = useState(false);
  const { page, selected, busy, recorder } = mailbox;
  const letter = useSocialRuntime(({ letters }) =>
    letters.find(each => each.mode === 'together' && socialLetterRef(each) === selected),
  );

  const changeList = (news: Partial<ListedLetters>) => setList(known => ({ ...known, shown: PORTION, ...news }));
  /** Lists other letters. Nothing of what was done with the others goes on. */
  const show = (news: Partial<ListedLetters>) => {
    selection.reset();
    setFiltering(false);
    changeList({ query: undefined, ...news });
  };
  const showOwn = () => show({ side: 'me', filter: 'all' });
  const leaveLetter = useSteadyHandler(() => {
    if (letter && mailboxOpened(letter) && list.filter === 'closed') show({ filter: 'opened' });
    mailbox.go('list');
  });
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
    changeList,
    show,
    /** The letters of one side are others than those of the other. */
    showSide: (side: MailboxSide) => show({ side, filter: filtersOf[side][0] }),
    isFiltering,
    setFiltering,
    /** The open one, as long as it is there. */
    letter,
    leaveLetter,
    back,
    isInformed: informed === page,
    toggleInformation: () => setInformed(known => (known === page ? undefined : page)),
    isLeaving,
    stay: () => setLeaving(false),

    compose: () => write(() => mailbox.go('compose')),
    reopenDraft: (id: string) => write(() => void mailbox.reopenDraft(id)),
    async copy(of: SocialLetter): Promise<void> {
      if (await mailbox.copyToDraft(of)) setCopy(true);
    },
    finishDraft: (save: boolean) =>
      mailbox.finishDraft(save, () => {
        setLeaving(false);
        setCopy(false);
        if (save) showOwn();
        return !save && isCopy && letter ? 'letter' : 'list';
      }),
    send(): void {
      showOwn();
      void mailbox.send();
    },
  };
}
