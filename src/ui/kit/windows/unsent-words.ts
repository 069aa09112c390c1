import { createContext, useContext, useEffect, useRef } from 'react';
import type { OpenChat } from '@/chat/open-chat';
import { composerDrafts } from '@/model/messages/unsent/drafts';
import { useSteadyHandler } from '../hooks/steady-handler';
import { useAppVisible } from './chat-cover';

/** The chat whose message field takes what somebody was writing beside it, and hasn't sent. */
export const WordsChat = createContext<Pick<OpenChat, 'publicKey' | 'target'> | undefined>(undefined);

/**
 * Words that go with their screen when somebody closes that. If the device ends the app behind another one, they wait in the
 * message field.
 */
export function useBegunWords(text: string): void {
  const { publicKey: owner, target } = useContext(WordsChat) ?? {};
  const isVisible = useAppVisible();
  const words = text.trim();
  useEffect(() => {
    if (!isVisible && words && owner && target) return composerDrafts.holdWords({ owner, target }, words);
  }, [isVisible, words, owner, target]);
}

/** For a field that has a `WordsChat` of its own: once it `isShown`, `take` gets what the last run of the app has left there. */
export function useLeftWords(isShown: boolean, take: (words: string) => void): void {
  const { publicKey: owner, target } = useContext(WordsChat) ?? {};
  const add = useSteadyHandler(take);
  useEffect(() => {
    if (!isShown || !owner || !target) return;
    const address = { owner, target };
    let isHere = true;
    const look = async () => {
      await composerDrafts.load(address);
      const words = isHere ? composerDrafts.takeWords(address) : [];
      if (!words.length) return;
      add(words.join('\n'));
      await composerDrafts.save(address, { v: 1, text: '', stamp: 'taken' });
    };
    look().catch(() => {});
    return () => {
      isHere = false;
    };
  }, [isShown, owner, target, add]);
}

/**
 * Words that wait in the message field also when their screen closes. Gives what moves them there earlier. `moved` hears of
 * it.
 */
export function useUnsentWords(text: string, moved = () => {}): () => void {
  const { publicKey: owner, target } = useContext(WordsChat) ?? {};
  useBegunWords(text);
  const isRemoved = useRef(false);
  useEffect(() => {
    isRemoved.current = false;
    if (!owner || !target) return;
    return composerDrafts.watch({ owner, target }, () => {
      isRemoved.current = true;
    });
  }, [owner, target]);
  const leave = useSteadyHandler(() => {
    const words = text.trim();
    if (!words || !owner || !target || isRemoved.current) return;
    composerDrafts.leaveWords({ owner, target }, words);
    moved();
  });
  useEffect(() => leave, [leave]);
  return leave;
}
