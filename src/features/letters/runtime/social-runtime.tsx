import { useEffect } from 'react';
import { keepLetters } from '@/chat/letters/keep-letters';
import { closeSocial } from '@/chat/letters/social-runtime';
import { arrive } from '@/screens/shell/arrivals';
import { useHub, useMessenger, useMessengerSource } from '@/screens/shell/messenger-context';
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
  // A call that wasn't taken covers them only until it is closed: whoever called from a letter is there again.
  const isCovered = useMessenger(
    ({ hub, chatCovered, togetherCallPeer }) => chatCovered && !togetherCallPeer && hub?.calls.active !== undefined,
  );
  useEffect(() => {
    // What somebody is making there stays below the call.
    if (isCovered && !isCalledHere) return arrive({ kind: 'call', go: closeSocial });
  }, [isCovered, isCalledHere]);
  return null;
}
