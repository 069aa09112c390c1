import { useEffect, useState, useSyncExternalStore } from 'react';
import { useSteadyHandler } from '@/ui/kit/pages/steady-handler';
import { useAppVisible } from '@/ui/kit/windows/chat-cover';
import { openTyping, type TypingApi, type TypingTarget } from './typing';

const nobody: readonly string[] = [];
const never = () => () => {};

/** Who types in the open chat, and what tells them of the typing here. */
export function useChatTyping(api: TypingApi | undefined, target: TypingTarget, isEnabled: boolean) {
  const isVisible = useAppVisible();
  const [typing, setTyping] = useState<ReturnType<typeof openTyping>>();
  const key = Object.values(target)[0]!;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for the target
  useEffect(() => {
    if (!api || !isEnabled || !isVisible) return;
    const opened = openTyping(api, target);
    setTyping(opened);
    return () => {
      opened.close();
      setTyping(undefined);
    };
  }, [api, key, isEnabled, isVisible]);
  const peers = useSyncExternalStore(typing?.watch ?? never, typing?.peers ?? (() => nobody), () => nobody);
  const change = useSteadyHandler((text: string) => typing?.change(text));
  const stop = useSteadyHandler(() => typing?.stop());
  return { peers, change, stop };
}
