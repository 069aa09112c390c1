/*
 * Walks through a thread's contributions by one index. A photo moves on by a timer that waits for
 * `photoShown`, other steps when the caller reports `ended`; both take the same way, which stops
 * playing after the last step.
 */
import { useEffect, useState } from 'react';
import type { ChallengeThread } from '@/model/activities/challenge/threads';
import { stepKey } from '@/model/activities/chat-steps';
import { useAppVisible } from '@/ui/kit/windows/chat-cover';

const PHOTO_MS = 3500;

/** Shows the steps of a challenge one after the other. */
export function usePlayback(thread: ChallengeThread | undefined) {
  const isVisible = useAppVisible();
  const [place, setPlace] = useState(0);
  const [isPlaying, setPlaying] = useState(false);
  /** The photo that can be seen. */
  const [shown, setShown] = useState<string>();
  const steps = thread?.contributions ?? [];
  // Keeps the index valid when steps vanish: place 5 of 3 steps gives 2. Without steps it is -1,
  // and nothing is selected.
  const clip = Math.min(place, steps.length - 1);
  const selected = steps[clip];
  const key = selected && stepKey(selected);

  const show = (next: number) => {
    if (next < 0 || next >= steps.length) return;
    setPlace(next);
    // The next photo has to report itself before its time starts.
    setShown(undefined);
  };
  const ended = () => {
    if (!isPlaying) return;
    if (clip + 1 < steps.length) show(clip + 1);
    else setPlaying(false);
  };
  // Hiding the app or pausing clears the timer; afterwards the photo gets its full time again.
  const isDue = isPlaying && isVisible && shown !== undefined && shown === key;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the time counts from when the photo is seen
  useEffect(() => {
    if (!isDue) return;
    const timer = setTimeout(ended, PHOTO_MS);
    return () => clearTimeout(timer);
  }, [isDue, key]);
  return {
    clip,
    selected,
    isPlaying,
    setPlaying,
    show,
    ended,
    photoShown: () => setShown(key),
  };
}
