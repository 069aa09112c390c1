import { useState } from 'react';
import { resendLetter } from '@/chat/letters/letter-retries';
import { canWithdrawPendingEnvelope, removeMailboxEnvelope, ValuableLetterError } from '@/chat/letters/remove-letter';
import { useSocialRuntime } from '@/chat/letters/use-social-runtime';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import type { SocialLetter } from '@/model/letters/social-letter';
import { useMessengerSource } from '@/screens/shell/messenger-context';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import { deleteConfirmation, isAskedTwice, mailboxRemovalAction, type RemovalStep } from './removal-rules';

export type EnvelopeActionOptions = {
  /** Its mailbox gives it: without one the rules of a chat hold for a letter that two people open together. */
  onFavorite?: (() => Promise<void>) | undefined;
  onRemoved?: (() => void) | undefined;
  /** A recalled letter lies among the drafts now. */
  onDraftSaved?: (() => void) | undefined;
};

/** The sheet with all that can be done with a letter. */
export function useEnvelopeActions(letter: SocialLetter, options: EnvelopeActionOptions = {}) {
  const { onFavorite, onRemoved, onDraftSaved } = options;
  const messenger = useMessengerSource();
  const isOnline = useSocialRuntime(({ online }) => online);
  const { isBusy, run } = useTask();
  /** The sheet is open while it asks something. */
  const [step, setStep] = useState<RemovalStep>();
  const [error, sayInSheet] = useNotice();
  const [notice, sayBeside] = useNotice();
  const isMailbox = letter.mode === 'support' || onFavorite !== undefined;
  const isRecall = step === 'recall' || step === 'recall-delete';

  const open = (next: RemovalStep = 'menu') => {
    if (isBusy) return;
    sayInSheet('');
    setStep(next);
  };
  const currentHub = (): Messenger => {
    const { hub } = messenger.current();
    if (!hub) throw new Error('Профиль изменился.');
    return hub;
  };
  /** The sheet closes at once: what comes of the removal is said beside the letter. */
  const remove = (asked: RemovalStep) =>
    run(async () => {
      setStep(undefined);
      const isConfirmedTwice = asked === 'valuable';
      const mode = mailboxRemovalAction(asked, isMailbox);
      try {
        await removeMailboxEnvelope(currentHub(), letter, mode, { isConfirmedTwice, onDraftSaved });
      } catch (failure) {
        if (!(failure instanceof ValuableLetterError)) throw failure;
        sayInSheet(failure.message);
        return setStep('valuable');
      }
      onRemoved?.();
    }, sayBeside);
  const runInSheet = (task: () => Promise<void>) =>
    run(async () => {
      await task();
      setStep(undefined);
    }, sayInSheet);

  return {
    step,
    isMailbox,
    canFavorite: onFavorite !== undefined,
    isBusy,
    isOnline,
    /** A removal that can't wait for the connection. */
    isBlocked: !isOnline && ((isMailbox && !isRecall) || !canWithdrawPendingEnvelope(letter)),
    /** To be shown in the sheet, and beside the letter. Both are in Russian. */
    error,
    notice,
    /** Why an own letter has not left yet, in Russian. */
    sendError: messenger.current().hub?.dialogs.get(letter.peer)?.conversation.letters.socialSendError(letter.id),
    open,
    openDelete: () => open(deleteConfirmation(letter, isMailbox)),
    close() {
      if (!isBusy) setStep(undefined);
    },
    /** Goes on from what the sheet asks: to the next question, or to the removal itself. */
    advance() {
      if (!step || step === 'menu') return open(deleteConfirmation(letter, isMailbox));
      if (step === 'delete' && isAskedTwice(letter, isMailbox)) return setStep('valuable');
      void remove(step);
    },
    toggleFavorite: () => onFavorite && runInSheet(onFavorite),
    retry: () => runInSheet(() => resendLetter(currentHub(), letter)),
  };
}
