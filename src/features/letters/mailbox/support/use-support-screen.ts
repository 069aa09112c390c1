/*
 * Gathers the state of the support mailbox into one object that its pages, header and footer
 * share. The mailbox comes first, since the selection and the list are built on it, and useWriting
 * needs the list and the open letter as well. The code here adds the open panel, the attachment
 * tools' state and the single back function that decides what one step back means.
 */
import { useState } from 'react';
import { useSocialRuntime } from '@/chat/letters/use-social-runtime';
import { useContacts } from '@/model/contacts/use-account';
import { socialLetterRef } from '@/model/letters/social-letter';
import { useHeld } from '../../../together/frame/activity-host';
import { useMailbox } from '../../drafts/use-mailbox';
import type { MailboxProps } from '../../hub/mailboxes';
import { useEnvelopeAppearance } from '../../look/appearance';
import { useMailboxList } from '../list-state';
import { nameOf } from '../name-of';
import { useMailboxSelection } from '../selection';
import { useWriting } from '../use-writing';

export type SupportScreen = ReturnType<typeof useSupportScreen>;

/** What is open above a page: what is to be known of a draft, who it is for, or whether it is kept. */
type Panel = 'details' | 'recipients' | 'draft';

/** The mailbox of support as it is shown: its list, and where each page leads. */
export function useSupportScreen({ hub, onBack, initialLetter, backRef }: MailboxProps) {
  const mailbox = useMailbox(hub, initialLetter);
  const selection = useMailboxSelection(mailbox);
  const list = useMailboxList(mailbox, selection);
  const { value: contacts } = useContacts();
  const { writing: look } = useEnvelopeAppearance('support');
  const { page, selected, busy, recorder, go } = mailbox;
  // Found anew by its reference in the runtime's letters, so changes to the letter reach the page.
  // It is undefined when nothing is selected or the letter is gone.
  const letter = useSocialRuntime(({ letters }) => letters.find(each => socialLetterRef(each) === selected));
  const [panel, setPanel] = useState<Panel>();
  const [areToolsOpen, setToolsOpen] = useState(false);
  const writing = useWriting(mailbox, list, letter, () => {
    setPanel(undefined);
    setToolsOpen(look.hasOpenTools === true);
  });
  // One panel at a time: asking for the open one closes it, and asking for another replaces it.
  const toggle = (asked: Panel) => setPanel(panel === asked ? undefined : asked);

  // The order matters, as one step closes the innermost thing first. Say a draft is being written
  // with 'recipients' open: the first step closes that panel, the second opens 'draft' to ask
  // about keeping it, and a third closes the question. An open 'details' panel does not use up a
  // step; it closes and the page changes too. The check for 'recipients' still works after
  // setPanel, because panel keeps this render's value.
  const back = () => {
    if (busy || recorder.processing || selection.busy) return;
    if (panel === 'draft') return setPanel(undefined);
    if (selection.confirm) return selection.setConfirm(false);
    if (selection.refs) return selection.reset();
    if (page === 'list' && list.isMenuOpen) return list.setMenuOpen(false);
    setPanel(undefined);
    if (panel === 'recipients') return;
    if (page === 'list') return onBack();
    if (page === 'preview') return go('compose');
    if (page === 'letter') return go('list');
    if (mailbox.hasDraft) return setPanel('draft');
    writing.leave();
  };
  useHeld(backRef, back);

  // The spread comes first so that finish below replaces the one from useWriting. Swiping is also
  // off while the recorder listens, a case in which back itself still works.
  return {
    ...writing,
    mailbox,
    selection,
    list,
    letter,
    panel,
    toggle,
    areToolsOpen,
    setToolsOpen,
    back,
    isSwipeable: !busy && !recorder.processing && !recorder.listening && !selection.busy,
    nameOf: (peer: string) => nameOf(contacts?.find(({ publicKey }) => publicKey === peer)),

    preview(): void {
      setPanel(undefined);
      go('preview');
    },
    // The panel closes after the work is done; if finish rejects, it stays open.
    async finish(save: boolean): Promise<void> {
      await writing.finish(save);
      setPanel(undefined);
    },
    leaveRemoved(): void {
      list.show('peer');
      go('list');
    },
  };
}
