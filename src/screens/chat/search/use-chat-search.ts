import { useEffect, useMemo, useState } from 'react';
import type { AnyMessage } from '@/model/messages/message-records';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useBackRequest } from '@/ui/kit/windows/back-request';
import { CHAT_SEARCH_LIMIT, findChatMessages } from './find-messages';

const JUMP_AFTER_MS = 180;
const closed = { isOpen: false, query: '', selected: '' };

type ChatSearchProps = {
  messages: readonly AnyMessage[];
  /** False while the user does something else in the chat: the search then closes. */
  isEnabled: boolean;
  /** Goes to the selected match. `isAsked`: the user wants to see just that, and isn't still looking. */
  jump: (isAsked: boolean) => void;
};

/** The search in the open chat: it begins at the newest match. Another chat needs another React key. */
export function useChatSearch({ messages, isEnabled, jump }: ChatSearchProps) {
  const [state, setState] = useState(closed);
  const isOpen = isEnabled && state.isOpen;
  const query = isOpen ? state.query : '';
  const matches = useMemo(() => findChatMessages(messages, query), [messages, query]);
  const selected = matches.findIndex(match => match.key === state.selected);
  const index = selected < 0 ? matches.length - 1 : selected;
  const key = matches[index]?.key;

  useEffect(() => {
    if (!isEnabled) setState(closed);
  }, [isEnabled]);
  const close = useSteadyHandler(() => setState(closed));
  useBackRequest(isOpen, close);
  const go = useSteadyHandler((isAsked: boolean) => {
    if (isOpen && key !== undefined) jump(isAsked);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new query goes to its match, be it the same one
  useEffect(() => {
    if (key === undefined) return;
    // From now on the selection stays on this message, whatever arrives.
    setState(old => (old.selected === key ? old : { ...old, selected: key }));
    const timer = setTimeout(() => go(false), JUMP_AFTER_MS);
    return () => clearTimeout(timer);
  }, [key, query, go]);

  return {
    open: isOpen,
    query,
    matches,
    index,
    key,
    show: useSteadyHandler(() => {
      if (isEnabled) setState({ ...closed, isOpen: true });
    }),
    close,
    change: useSteadyHandler((text: string) => {
      if (isOpen) setState({ isOpen, query: text.slice(0, CHAT_SEARCH_LIMIT), selected: '' });
    }),
    move: useSteadyHandler((step: -1 | 1) => {
      const next = matches[index + step];
      if (next) setState(old => ({ ...old, selected: next.key }));
    }),
    submit: () => go(true),
  };
}
