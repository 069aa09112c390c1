import type { OpenChat } from '@/chat/open-chat';
import { saveToolMessage } from '@/model/activities/shared-cards/delivery';
import type { MessageOptions } from '@/model/messages/message-records';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useShown } from '@/ui/kit/hooks/use-shown';

/** Sends a step of an activity. Gives its id once it is stored here: from then on it leaves by itself. */
export type SendStep = (text: string, options?: MessageOptions) => Promise<string>;

/** It sends as long as the window is there in which it is used. */
export function useStepSender(chat: OpenChat): SendStep {
  const isShown = useShown();
  return useSteadyHandler(async (text, options) => {
    if (!isShown.current) throw new Error('Чат изменился. Откройте окно снова.');
    return saveToolMessage(saved => chat.sendText(text, saved, options));
  });
}
