import { useState } from 'react';
import { t } from '@/core/i18n/language';
import type { AnyMessage } from '@/model/messages/message-records';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import type { MessageWork } from './message-work';

type DeletionOptions = {
  /** What is said after a deletion for all, in Russian. */
  deletedForAll: string;
  onDeleted: () => void;
  onFailure?: (() => void) | undefined;
};

/** What the user deletes from an open chat, once they have said for whom. */
export function useMessageDeletion<Message extends AnyMessage>(work: MessageWork<Message>, options: DeletionOptions) {
  const [chosen, choose] = useState<readonly Message[]>();
  // Nobody is asked about messages that have gone meanwhile.
  const messages = chosen?.some(work.isThere) ? chosen : undefined;
  const end = () => choose(undefined);
  return {
    messages,
    beginDelete: useSteadyHandler((messages: readonly Message[]) => {
      if (!messages.length) return;
      work.clear();
      choose(messages);
    }),
    confirm: (scope: 'me' | 'all') =>
      work.run(async () => {
        if (!messages) return;
        try {
          await work.connected().deleteMessages(messages, scope);
        } catch (failure) {
          options.onFailure?.();
          throw failure;
        }
        end();
        options.onDeleted();
        work.say(t(scope === 'all' ? options.deletedForAll : 'Удалено у меня'));
      }, 'Не удалось удалить сообщения.'),
    end,
  };
}
