import { useMemo, useState } from 'react';
import { useSocialRuntime } from '@/chat/letters/use-social-runtime';
import { type MailboxFilter, mailboxLetters } from '@/model/letters/mailbox-list';
import { socialLetterRef } from '@/model/letters/social-letter';
import type { Mailbox } from '../drafts/use-mailbox';
import { filtersOf, type MailboxSide } from './list-controls';
import type { MailboxSelection } from './selection';

/** With fewer opened letters people find one without a search. */
const FEW = 4;

/** What the list of a mailbox shows, and what was asked of it. It begins on the side of the letter that is shown first. */
export function useMailboxList({ mode, savedDrafts, selected }: Mailbox, selection: MailboxSelection) {
  const letters = useSocialRuntime(({ letters }) => letters);
  const [side, setSide] = useState<MailboxSide>(
    () => letters.find(letter => socialLetterRef(letter) === selected)?.from ?? 'peer',
  );
  const [filter, setFilter] = useState<MailboxFilter>(filtersOf[side][0]);
  const [isMenuOpen, setMenuOpen] = useState(false);
  /** Nothing while the field is closed. */
  const [query, setQuery] = useState<string>();
  const found = useMemo(() => mailboxLetters(letters, side, filter, '', mode), [letters, side, filter, mode]);
  const mayDraft = side === 'me' && filter === 'all';

  const show = (nextSide: MailboxSide, nextFilter: MailboxFilter = filtersOf[nextSide][0]) => {
    setSide(nextSide);
    setFilter(nextFilter);
    setMenuOpen(false);
    setQuery(undefined);
  };
  const isSearchable = filter === 'opened' && found.length > FEW;
  return {
    side,
    filter,
    isMenuOpen,
    setMenuOpen,
    /** Of this side and filter. */
    found,
    isSearchable,
    query: isSearchable ? query : undefined,
    setQuery,
    /** Saved drafts stand above the own letters. */
    drafts: mayDraft ? savedDrafts : [],
    /** All letters of this side. */
    sideCount: () => mailboxLetters(letters, side, 'all', '', mode).length,
    count: (each: MailboxFilter) =>
      mailboxLetters(letters, side, each, '', mode).length + (side === 'me' && each === 'all' ? savedDrafts.length : 0),
    /** Without a filter it is the one that the side begins with. What was searched is over. */
    show,
    /** The same for people: letters that were being chosen aren't any more. */
    choose(nextSide: MailboxSide, nextFilter?: MailboxFilter): void {
      selection.reset();
      show(nextSide, nextFilter);
    },
    /** Only the filter; what is chosen and searched stays. */
    setFilter,
  };
}
