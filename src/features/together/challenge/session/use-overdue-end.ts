import { useEffect } from 'react';
import type { ChallengeThread } from '@/model/activities/challenge/threads';
import { canFinishChallenge } from '@/model/activities/challenge/turns';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';

/** Whoever has answered last ends a challenge. The others only do so when that didn't happen, as when two answer at once. */
const END_AFTER_MS = 5000;

/** Ends the challenge that is open, if that is overdue. */
export function useOverdueEnd(thread: ChallengeThread | undefined, own: string, finish: () => Promise<void>): void {
  const isDue = !!thread?.completed && canFinishChallenge(thread, own);
  const end = useSteadyHandler(finish);
  useEffect(() => {
    if (!isDue) return;
    // The page has a button for what fails.
    const timer = setTimeout(() => end().catch(() => {}), END_AFTER_MS);
    return () => clearTimeout(timer);
  }, [isDue, end]);
}
