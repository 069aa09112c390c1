/*
 * Holds which opened letters of one mailbox are chosen and runs one action on all of them. `refs`
 * is both the choice and the switch: undefined means letters aren't being chosen, an empty set
 * means choosing has begun with none picked yet. `start` or a first `toggle` turns it on,
 * `setConfirm(true)` has to come before `apply('delete')`, and an `apply` that succeeds ends in
 * `reset`. While an action runs or the removal is being asked about, `toggle` does nothing.
 */
import { useState } from 'react';
import { removeMailboxEnvelope } from '@/chat/letters/remove-letter';
import { socialRuntime } from '@/chat/letters/social-runtime';
import { useSocialRuntime } from '@/chat/letters/use-social-runtime';
import { networkErrorNotice } from '@/core/i18n/readable-errors';
import { setMailboxFavorites } from '@/model/letters/letter-store';
import { mailboxOpened, type SocialLetter, socialLetterRef } from '@/model/letters/social-letter';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import type { Mailbox } from '../drafts/use-mailbox';

export type MailboxSelection = ReturnType<typeof useMailboxSelection>;

/** What is done with several letters of a mailbox at once. Only opened ones can be chosen. */
export function useMailboxSelection({ hub, mode }: Pick<Mailbox, 'hub' | 'mode'>) {
  const letters = useSocialRuntime(({ letters }) => letters);
  const { isBusy: busy, run } = useTask();
  /** By `socialLetterRef`; nothing while letters aren't being chosen. */
  const [refs, setRefs] = useState<ReadonlySet<string>>();
  const [confirm, setConfirm] = useState(false);
  const [error, say] = useNotice();
  const isOpened = (letter: SocialLetter) => letter.mode === mode && mailboxOpened(letter);
  // Worked out from the current letters, so a ref whose letter is gone or doesn't count as opened
  // drops out by itself.
  const selected = refs?.size ? letters.filter(each => isOpened(each) && refs.has(socialLetterRef(each))) : [];

  const flip = (ref: string) =>
    setRefs(chosen => {
      // `new Set(undefined)` is empty, so a flip before `start` also begins choosing, with this
      // one letter.
      const next = new Set(chosen);
      if (!next.delete(ref)) next.add(ref);
      return next;
    });
  const reset = () => {
    setRefs(undefined);
    setConfirm(false);
    say('');
  };

  async function hideSelected(): Promise<void> {
    if (!hub.api || !socialRuntime.current().online) throw new Error(networkErrorNotice);
    // One after another, each unchosen as soon as its removal is done: if the second of three
    // fails, the first is no longer chosen and the other two stay for another try.
    for (const letter of selected) {
      await removeMailboxEnvelope(hub, letter, 'hide');
      flip(socialLetterRef(letter));
    }
  }

  return {
    refs,
    selected,
    /** The removal is being asked about. */
    confirm,
    setConfirm,
    busy,
    /** In Russian. */
    error: error?.text ?? '',
    start: () => setRefs(new Set()),
    toggle(letter: SocialLetter): void {
      if (!busy && !confirm && isOpened(letter)) flip(socialLetterRef(letter));
    },
    async apply(action: 'add' | 'remove' | 'delete'): Promise<void> {
      if (!selected.length || (action === 'delete' && !confirm)) return;
      await run(async () => {
        try {
          if (hub.closed) throw new Error('Профиль изменился.');
          if (action === 'delete') await hideSelected();
          else await setMailboxFavorites(hub.identity!, new Set(selected.map(socialLetterRef)), action === 'add');
          reset();
        } catch (failure) {
          setConfirm(false);
          throw failure;
        }
      }, say);
    },
    reset,
  };
}
