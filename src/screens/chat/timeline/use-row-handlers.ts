import type { OpenChat } from '@/chat/open-chat';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';

type RowActions<Message> = {
  selection: { isOpen: boolean };
  open: (message: Message, preview?: () => void) => void;
  answerMessage: (message: Message) => void;
};

/** What rows do with their messages. The functions stay the same for the life of the chat. */
export function useRowHandlers<Message extends { id: string }>(
  chat: OpenChat | undefined,
  actions: RowActions<Message>,
) {
  // Until a text is stored, nothing can refer to it.
  const isStored = ({ id }: Message) => !chat?.stagedText(id);
  return {
    open: useSteadyHandler((message: Message, preview?: () => void) => {
      if (isStored(message) || !actions.selection.isOpen) actions.open(message, preview);
    }),
    answer: useSteadyHandler((message: Message) => {
      if (isStored(message)) actions.answerMessage(message);
    }),
    retry: useSteadyHandler(async ({ id }: Message) => chat?.retry(id)),
  };
}
