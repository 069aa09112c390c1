/*
 * Keeps a typing session open while the chat is enabled, the app visible and the server online,
 * and gives its peers as state. When one of these ends or the chat changes, the session is closed
 * and the list emptied. `change` and `stop` reach the session through a ref and do nothing without
 * one.
 */
import { useEffect, useRef, useState } from 'react';
import { useHub } from '@/screens/shell/messenger-context';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useAppVisible } from '@/ui/kit/windows/chat-cover';
import { openTyping, type TypingApi, type TypingTarget } from './typing';

const nobody: readonly string[] = [];

/** Who types in the open chat, and what tells them of the typing here. */
export function useChatTyping(api: TypingApi | undefined, target: TypingTarget, isEnabled: boolean) {
  const isVisible = useAppVisible();
  const isOnline = useHub(hub => hub?.server === 'online');
  const typing = useRef<ReturnType<typeof openTyping>>(undefined);
  const [peers, setPeers] = useState(nobody);
  // The same string for a new object of the same chat, so a redraw doesn't reopen the session.
  const key = Object.values(target)[0]!;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for the target
  useEffect(() => {
    if (!api || !isEnabled || !isVisible || !isOnline) return;
    const opened = openTyping(api, target);
    typing.current = opened;
    opened.watch(() => setPeers(opened.peers()));
    return () => {
      opened.close();
      typing.current = undefined;
      setPeers(nobody);
    };
  }, [api, key, isEnabled, isVisible, isOnline]);
  const change = useSteadyHandler((text: string) => typing.current?.change(text));
  const stop = useSteadyHandler(() => typing.current?.stop());
  return { peers, change, stop };
}
