import { useEffect } from 'react';
import { keepLetters } from '@/chat/envelopes/keep-letters';
import { closeSocial } from '@/chat/envelopes/social-runtime';
import { useHub, useMessenger, useMessengerSource } from '@/screens/shell/messenger-context';
import { hasBegunWork } from '@/ui/kit/windows/begun-work';
import { useIncomingTogetherCall } from './use-incoming-together-call';

/** Keeps the letters of the open profile up to date once that has a name. */
export function SocialRuntime({ enabled }: { enabled: boolean }): null {
  const { watch } = useMessengerSource();
  const hub = useHub(hub => hub);
  useEffect(() => {
    if (!enabled || !hub) return;
    const letters = keepLetters(hub);
    const endWatch = watch(letters.update);
    return () => {
      endWatch();
      letters.close();
    };
  }, [enabled, hub, watch]);

  const isCalledHere = useIncomingTogetherCall();
  const isCovered = useMessenger(({ chatCovered, togetherCallPeer }) => chatCovered && !togetherCallPeer);
  useEffect(() => {
    // What would be lost stays below the call.
    if (isCovered && !isCalledHere && !hasBegunWork()) closeSocial();
  }, [isCovered, isCalledHere]);
  return null;
}
