import { useEffect } from 'react';
import type { OpenChat } from '@/chat/open-chat';
import { composerDrafts } from '@/model/messages/unsent/drafts';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';

/**
 * What somebody was writing beside a chat waits in its message field once the place for it closes. Gives what moves it there
 * earlier. `moved` hears of it.
 */
export function useUnsentWords({ publicKey: owner, target }: OpenChat, words: string, moved = () => {}): () => void {
  const leave = useSteadyHandler(() => {
    if (!words.trim()) return;
    composerDrafts.leaveWords({ owner, target }, words.trim());
    moved();
  });
  useEffect(() => leave, [leave]);
  return leave;
}
