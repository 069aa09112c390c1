import { useEffect } from 'react';
import { useMessengerSource } from '@/screens/shell/messenger-context';
import { stopMutedSounds } from '@/ui/sounds/alerts';
import { watchSounds } from '@/ui/sounds/ringing';

/** Screens that show where the sound goes hear of each change, and what that has silenced ends. */
export function SoundOutput(): null {
  const { change } = useMessengerSource();
  useEffect(
    () =>
      watchSounds(() => {
        stopMutedSounds();
        change();
      }),
    [change],
  );
  return null;
}
