import { useEffect, useState } from 'react';
import { createKeptRecord, type WatchedRecord } from '@/basics/use-part';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { createChatScrollActivity, type GlassState } from './scroll-activity';

export type ChatGlass = WatchedRecord<GlassState>;

/**
 * What the bars of a chat do while its timeline is scrolled. They watch `state` themselves: to draw the whole chat for it would
 * hold the timeline up.
 */
export function useChatScrollGlass(isEnabled: boolean) {
  const [{ state, activity }] = useState(() => {
    const state = createKeptRecord<GlassState>({ isActive: false, isBottomHidden: false });
    const activity = createChatScrollActivity(next => {
      state.put(next);
      state.notify();
    });
    return { state, activity };
  });
  useEffect(() => {
    if (!isEnabled) activity.reset();
  }, [activity, isEnabled]);
  return {
    state: state as ChatGlass,
    onScroll: activity.scroll,
    onUserScroll: useSteadyHandler((isScrolling: boolean) => activity.userScroll(isScrolling && isEnabled)),
  };
}
