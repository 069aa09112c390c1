import { useEffect, useState } from 'react';
import { enterLetterRoom, NOBODY_HERE } from '@/chat/letters/letter-room';
import type { SocialLetter } from '@/model/letters/social-letter';
import { useHub } from '@/screens/shell/messenger-context';

/** Keeps this side in the room of a letter while `isEnabled`, and tells where both are. Give the view the letter as its key. */
export function useJointRoomPresence(letter: SocialLetter, isEnabled: boolean) {
  const hub = useHub(hub => (hub?.api ? hub : undefined));
  const [status, setStatus] = useState(NOBODY_HERE);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only the name of the letter counts
  useEffect(() => {
    if (!hub || !isEnabled) return;
    const leave = enterLetterRoom(hub, letter, setStatus);
    return () => {
      leave();
      setStatus(NOBODY_HERE);
    };
  }, [hub, isEnabled]);
  return status;
}
