import { useEffect } from 'react';
import { watchTogetherChat } from '@/chat/chat-requests';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';

/** Whoever wants to see a chat while it is open wants to see what is new. */
export function useChatRequest(owner: string | undefined, chat: string, showNews: () => void): void {
  const show = useSteadyHandler(showNews);
  useEffect(
    () =>
      watchTogetherChat(request => {
        if (request.owner === owner && request.id === chat) show();
      }),
    [owner, chat, show],
  );
}
